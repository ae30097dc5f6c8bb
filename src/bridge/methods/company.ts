// The company, its members and their access, and the contact form of branded builds.

import { ask, copied, fields, type MethodGroup, unchanged } from './row.ts';

export const companyMethods = {
  enterpriseLeadMine: ask('ENTERPRISE_LEAD_MINE'),
  enterpriseLeadSave: ask('ENTERPRISE_LEAD_SAVE', unchanged),
} satisfies MethodGroup;

export const company = {
  overview: ask('COMPANY_OVERVIEW'),
  update: ask('COMPANY_UPDATE', fields('name')),
  members: ask('COMPANY_MEMBERS', fields('q')),
  invite: ask('COMPANY_INVITE', fields('phone')),
  invitationAct: ask('COMPANY_INVITATION_ACT', fields('id', 'action')),
  memberUpdate: ask('COMPANY_MEMBER_UPDATE', copied),
  memberRemove: ask('COMPANY_MEMBER_REMOVE', fields('userId')),
  leave: ask('COMPANY_LEAVE'),
  transfer: ask('COMPANY_TRANSFER', fields('userId')),
  certify: ask('COMPANY_CERTIFY', copied),
  orgAccessMe: ask('ORG_ACCESS_ME', fields('refresh')),
  orgAccessAdmin: ask('ORG_ACCESS_ADMIN', fields('action', 'payload')),
  orgWecomConfig: ask('ORG_WECOM_CONFIG', fields('save')),
  orgWecomSync: ask('ORG_WECOM_SYNC'),
} satisfies MethodGroup;

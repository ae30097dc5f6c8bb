// The company, its members and their access, and the contact form of branded builds.

import { ask, copied, fields, type MethodGroup, planned, unchanged } from './row.ts';

/**
 * Holds the requests for the contact form, the sub-accounts and the company. These two methods
 * stand on the bridge object itself, team and company under their names.
 */
export const companyMethods = {
  enterpriseLeadMine: ask('ENTERPRISE_LEAD_MINE'),
  enterpriseLeadSave: ask('ENTERPRISE_LEAD_SAVE', unchanged),
} satisfies MethodGroup;

/**
 * Uses SUB_ACCOUNT_ messages, so it is separate from the members in company, which have
 * COMPANY_MEMBER messages of their own.
 */
export const team = {
  list: ask('SUB_ACCOUNT_LIST'),
  add: ask('SUB_ACCOUNT_ADD', copied),
  remove: ask('SUB_ACCOUNT_REMOVE', fields('id')),
} satisfies MethodGroup;

/**
 * The first ten rows go through planned, the last four, whose names start with org, through plain
 * ask. memberRemove and transfer identify a person by userId, invite by phone, and invitationAct
 * takes the id of the invitation with an action.
 */
export const company = {
  overview: planned.ask('COMPANY_OVERVIEW'),
  update: planned.ask('COMPANY_UPDATE', fields('name')),
  members: planned.ask('COMPANY_MEMBERS', fields('q')),
  invite: planned.ask('COMPANY_INVITE', fields('phone')),
  invitationAct: planned.ask('COMPANY_INVITATION_ACT', fields('id', 'action')),
  memberUpdate: planned.ask('COMPANY_MEMBER_UPDATE', copied),
  memberRemove: planned.ask('COMPANY_MEMBER_REMOVE', fields('userId')),
  leave: planned.ask('COMPANY_LEAVE'),
  transfer: planned.ask('COMPANY_TRANSFER', fields('userId')),
  certify: planned.ask('COMPANY_CERTIFY', copied),
  orgAccessMe: ask('ORG_ACCESS_ME', fields('refresh')),
  orgAccessAdmin: ask('ORG_ACCESS_ADMIN', fields('action', 'payload')),
  orgWecomConfig: ask('ORG_WECOM_CONFIG', fields('save')),
  orgWecomSync: ask('ORG_WECOM_SYNC'),
} satisfies MethodGroup;

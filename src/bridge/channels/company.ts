// The company: regions, members, certification and access.

export const COMPANY_CHANNELS = {
  BUSINESS_REGIONS_GET: 'business-regions:get',
  BUSINESS_REGIONS_SET: 'business-regions:set',
  REGION_RULES_LIST: 'region-rules:list',
  REGION_RULE_SAVE: 'region-rules:save',
  ENTERPRISE_LEAD_MINE: 'enterprise-lead:mine',
  ENTERPRISE_LEAD_SAVE: 'enterprise-lead:save',
  COMPANY_OVERVIEW: 'company:overview',
  COMPANY_UPDATE: 'company:update',
  COMPANY_MEMBERS: 'company:members',
  COMPANY_INVITE: 'company:invite',
  COMPANY_INVITATION_ACT: 'company:invitation-act',
  COMPANY_MEMBER_UPDATE: 'company:member-update',
  COMPANY_MEMBER_REMOVE: 'company:member-remove',
  COMPANY_LEAVE: 'company:leave',
  COMPANY_TRANSFER: 'company:transfer',
  COMPANY_CERTIFY: 'company:certify',
  ORG_ACCESS_ME: 'org-access:me',
  ORG_ACCESS_ADMIN: 'org-access:admin',
  ORG_WECOM_CONFIG: 'org-access:wecom-config',
  ORG_WECOM_SYNC: 'org-access:wecom-sync',
} as const;

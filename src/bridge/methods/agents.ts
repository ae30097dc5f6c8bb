// AI employees and what runs them: roles, routing, control of a run, jobs handed back to a person.

import { ask, copied, fields, hear, type MethodGroup, paid, planned } from './row.ts';

export const agentMethods = {
  expertList: ask('EXPERT_LIST'),
  expertCreate: planned.ask('EXPERT_CREATE', copied),
  expertUpdate: planned.ask('EXPERT_UPDATE', copied),
  expertDelete: planned.ask('EXPERT_DELETE', fields('roleId')),
  roleSetBrainOverride: planned.ask('ROLE_SET_BRAIN_OVERRIDE', fields('roleId', 'profileId')),
  brainProfileUpdate: planned.ask('BRAIN_PROFILE_UPDATE', fields('profileId', 'updates')),
  maskingTermsSet: ask('MASKING_TERMS_SET', fields('terms')),
  intentRoute: planned.ask('INTENT_ROUTE', copied),
  intentRouteSmart: planned.ask('INTENT_ROUTE_SMART', copied),
  intentRouteOverride: planned.ask('INTENT_ROUTE_OVERRIDE', fields('decisionId', 'changedTo')),
  zedevedRun: paid(ask('ZEDEVED_RUN', copied)),
  zedevedGet: ask('ZEDEVED_GET'),
  zedevedCancel: ask('ZEDEVED_CANCEL'),
  claudeCodeStatus: planned.ask('CLAUDE_CODE_STATUS'),
  onZedevedProgress: hear('ZEDEVED_PROGRESS'),
  onPmSummaryPosted: planned.hear('PM_SUMMARY_POSTED'),
} satisfies MethodGroup;

export const agentService = {
  restart: planned.ask('AGENT_SERVICE_RESTART'),
  activity: ask('AGENT_ACTIVITY_GET'),
  onPhase: planned.hear('AGENT_SERVICE_PHASE'),
  onActivity: hear('AGENT_ACTIVITY_CHANGED'),
} satisfies MethodGroup;

export const control = {
  cancel: ask('CONTROL_CANCEL', copied),
  pause: planned.ask('CONTROL_PAUSE', copied),
  resume: planned.ask('CONTROL_RESUME', copied),
  retry: planned.ask('CONTROL_RETRY', copied),
  fork: planned.ask('CONTROL_FORK', fields('target', 'newRoleId')),
  interject: planned.ask('CONTROL_INTERJECT', fields('target', 'message')),
} satisfies MethodGroup;

export const handback = {
  getSettings: planned.ask('HANDBACK_SETTINGS_GET'),
  setSettings: planned.ask('HANDBACK_SETTINGS_SET', copied),
  list: planned.ask('HANDBACK_LIST'),
  resolve: planned.ask('HANDBACK_RESOLVE', copied),
  onPendingChanged: planned.hear('HANDBACK_PENDING_CHANGED'),
} satisfies MethodGroup;

export const pm = {
  getName: planned.ask('PM_GET_NAME'),
  setName: planned.ask('PM_SET_NAME', fields('displayName')),
  onNameChanged: planned.hear('PM_NAME_CHANGED'),
} satisfies MethodGroup;

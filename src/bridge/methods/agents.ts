// AI employees and what runs them: roles, routing, control of a run, jobs handed back to a person.

import { ask, copied, copiedOrEmpty, fields, hear, type MethodGroup, paid, planned } from './row.ts';

/**
 * Connects the pages to roles, routing and the control of runs. The first group is spread onto the
 * bridge object, so its names must stay unique there; agentService, control, handback and pm are
 * reached by name. Changes made through ask rows have listeners beside them, such as
 * onExpertsChanged next to the expert methods, through which a page can hear of changes it did not
 * make. zedevedRun is the one row here wrapped in paid; reading or cancelling such a run is a
 * plain ask.
 */
export const agentMethods = {
  expertList: ask('EXPERT_LIST'),
  expertCreate: ask('EXPERT_CREATE', copied),
  expertUpdate: ask('EXPERT_UPDATE', copied),
  expertDelete: ask('EXPERT_DELETE', fields('roleId')),
  onExpertsChanged: hear('EXPERTS_CHANGED'),
  roleSetBrainOverride: ask('ROLE_SET_BRAIN_OVERRIDE', fields('roleId', 'profileId')),
  brainProfileUpdate: ask('BRAIN_PROFILE_UPDATE', fields('profileId', 'updates')),
  maskingTermsSet: ask('MASKING_TERMS_SET', fields('terms')),
  intentRoute: ask('INTENT_ROUTE', copied),
  intentRouteSmart: ask('INTENT_ROUTE_SMART', copied),
  intentRouteOverride: ask('INTENT_ROUTE_OVERRIDE', fields('decisionId', 'changedTo')),
  zedevedRun: paid(ask('ZEDEVED_RUN', copied)),
  zedevedGet: ask('ZEDEVED_GET'),
  zedevedCancel: ask('ZEDEVED_CANCEL'),
  claudeCodeStatus: ask('CLAUDE_CODE_STATUS'),
  onZedevedProgress: hear('ZEDEVED_PROGRESS'),
  onPmSummaryPosted: hear('PM_SUMMARY_POSTED'),
} satisfies MethodGroup;

/**
 * The message names do not all follow the group's name: activity and onActivity use
 * AGENT_ACTIVITY_, the other two AGENT_SERVICE_. restart takes copiedOrEmpty where control below
 * takes copied, so the two builders are not to be swapped without checking the calls that pass no
 * argument.
 */
export const agentService = {
  restart: ask('AGENT_SERVICE_RESTART', copiedOrEmpty),
  activity: ask('AGENT_ACTIVITY_GET'),
  onPhase: hear('AGENT_SERVICE_PHASE'),
  onActivity: hear('AGENT_ACTIVITY_CHANGED'),
} satisfies MethodGroup;

/**
 * fork and interject name their request fields, with target first in both; the other four hand on
 * one object through copied. A new field for fork or interject therefore has to be added to its
 * list here.
 */
export const control = {
  cancel: ask('CONTROL_CANCEL', copied),
  pause: ask('CONTROL_PAUSE', copied),
  resume: ask('CONTROL_RESUME', copied),
  retry: ask('CONTROL_RETRY', copied),
  fork: ask('CONTROL_FORK', fields('target', 'newRoleId')),
  interject: ask('CONTROL_INTERJECT', fields('target', 'message')),
} satisfies MethodGroup;

/**
 * Each row goes through planned, the listener included, unlike the plain ask and hear rows in the
 * rest of the file.
 */
export const handback = {
  getSettings: planned.ask('HANDBACK_SETTINGS_GET'),
  setSettings: planned.ask('HANDBACK_SETTINGS_SET', copied),
  list: planned.ask('HANDBACK_LIST'),
  resolve: planned.ask('HANDBACK_RESOLVE', copied),
  onPendingChanged: planned.hear('HANDBACK_PENDING_CHANGED'),
} satisfies MethodGroup;

/**
 * setName sends its value under displayName, not name.
 */
export const pm = {
  getName: ask('PM_GET_NAME'),
  setName: ask('PM_SET_NAME', fields('displayName')),
  onNameChanged: hear('PM_NAME_CHANGED'),
} satisfies MethodGroup;

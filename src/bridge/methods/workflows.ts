// Workflows and what triggers them.

import { ask, copied, fields, hear, type MethodGroup, paid, planned, unchanged, unchangedOrEmpty } from './row.ts';

export const workflowMethods = {
  workflowGenerate: paid(ask('WORKFLOW_GENERATE', copied)),
  workflowGenerateInterject: ask('WORKFLOW_GENERATE_INTERJECT', fields('generationId', 'message')),
  workflowGenerateCancel: ask('WORKFLOW_GENERATE_CANCEL', fields('generationId')),
  workflowPreflight: ask('WORKFLOW_PREFLIGHT', fields('workflow')),
  workflowPmReview: paid(ask('WORKFLOW_PM_REVIEW', copied)),
  workflowList: ask('WORKFLOW_LIST'),
  workflowGet: ask('WORKFLOW_GET', fields('workflowId')),
  workflowSave: ask('WORKFLOW_SAVE', copied),
  workflowRemove: ask('WORKFLOW_REMOVE', fields('workflowId')),
  workflowStart: paid(ask('WORKFLOW_START', copied)),
  workflowRetry: paid(ask('WORKFLOW_RETRY', copied)),
  workflowCancel: ask('WORKFLOW_CANCEL', fields('runId')),
  workflowInterject: ask('WORKFLOW_INTERJECT', fields('runId', 'message')),
  workflowConfirm: ask('WORKFLOW_CONFIRM', copied),
  workflowSideEffectSettle: ask('WORKFLOW_SIDE_EFFECT_SETTLE', copied),
  workflowRunGet: ask('WORKFLOW_RUN_GET', fields('runId')),
  workflowRunList: ask('WORKFLOW_RUN_LIST', copied),
  workflowRunExportDiag: ask('WORKFLOW_RUN_EXPORT_DIAG', fields('runId')),
  onWorkflowEvent: hear('WORKFLOW_EVENT'),
  onWorkflowGenerateProgress: hear('WORKFLOW_GENERATE_PROGRESS'),
  onExpertFlowsUpdated: planned.hear('EXPERT_FLOWS_UPDATED'),
} satisfies MethodGroup;

export const workflowTriggers = {
  save: planned.ask('WORKFLOW_TRIGGERS_SAVE', copied),
  status: planned.ask('WORKFLOW_TRIGGERS_STATUS', unchangedOrEmpty),
  setWebhook: planned.ask('WORKFLOW_TRIGGERS_WEBHOOK_SET', unchanged),
  issueSecret: planned.ask('WORKFLOW_TRIGGERS_ISSUE_SECRET', unchanged),
} satisfies MethodGroup;

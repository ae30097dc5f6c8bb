// Workflows and what triggers them.

import { ask, copied, fields, hear, type MethodGroup, paid, planned, unchanged, unchangedOrEmpty } from './row.ts';

export const workflowMethods = {
  workflowGenerate: paid(ask('WORKFLOW_GENERATE', copied)),
  workflowGenerateInterject: ask('WORKFLOW_GENERATE_INTERJECT', fields('generationId', 'message')),
  workflowGenerateCancel: ask('WORKFLOW_GENERATE_CANCEL', fields('generationId')),
  workflowPreflight: ask('WORKFLOW_PREFLIGHT', fields('workflow')),
  workflowPmReview: planned.ask('WORKFLOW_PM_REVIEW', copied),
  workflowSave: planned.ask('WORKFLOW_SAVE', copied),
  workflowRetry: planned.ask('WORKFLOW_RETRY', copied),
  workflowInterject: planned.ask('WORKFLOW_INTERJECT', fields('runId', 'message')),
  workflowRunExportDiag: planned.ask('WORKFLOW_RUN_EXPORT_DIAG', fields('runId')),
  onWorkflowGenerateProgress: hear('WORKFLOW_GENERATE_PROGRESS'),
  onExpertFlowsUpdated: planned.hear('EXPERT_FLOWS_UPDATED'),
} satisfies MethodGroup;

export const workflowTriggers = {
  save: planned.ask('WORKFLOW_TRIGGERS_SAVE', copied),
  status: planned.ask('WORKFLOW_TRIGGERS_STATUS', unchangedOrEmpty),
  setWebhook: planned.ask('WORKFLOW_TRIGGERS_WEBHOOK_SET', unchanged),
  issueSecret: planned.ask('WORKFLOW_TRIGGERS_ISSUE_SECRET', unchanged),
} satisfies MethodGroup;

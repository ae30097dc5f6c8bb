// Workflows and what triggers them.

import { copied, fields, type MethodGroup, paid, planned, unchanged, unchangedOrEmpty } from './row.ts';

export const workflowMethods = {
  workflowGenerate: paid(planned.ask('WORKFLOW_GENERATE', copied)),
  workflowPmReview: planned.ask('WORKFLOW_PM_REVIEW', copied),
  workflowSave: planned.ask('WORKFLOW_SAVE', copied),
  workflowRetry: planned.ask('WORKFLOW_RETRY', copied),
  workflowInterject: planned.ask('WORKFLOW_INTERJECT', fields('runId', 'message')),
  workflowRunExportDiag: planned.ask('WORKFLOW_RUN_EXPORT_DIAG', fields('runId')),
  onWorkflowGenerateProgress: planned.hear('WORKFLOW_GENERATE_PROGRESS'),
  onExpertFlowsUpdated: planned.hear('EXPERT_FLOWS_UPDATED'),
} satisfies MethodGroup;

export const workflowTriggers = {
  save: planned.ask('WORKFLOW_TRIGGERS_SAVE', copied),
  status: planned.ask('WORKFLOW_TRIGGERS_STATUS', unchangedOrEmpty),
  setWebhook: planned.ask('WORKFLOW_TRIGGERS_WEBHOOK_SET', unchanged),
  issueSecret: planned.ask('WORKFLOW_TRIGGERS_ISSUE_SECRET', unchanged),
} satisfies MethodGroup;

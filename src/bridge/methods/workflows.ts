// Workflows and what triggers them.

import { ask, askPaid, copied, fields, hear, type MethodGroup, unchanged, unchangedOrEmpty } from './row.ts';

export const workflowMethods = {
  workflowGenerate: askPaid('WORKFLOW_GENERATE', copied),
  workflowPmReview: ask('WORKFLOW_PM_REVIEW', copied),
  workflowSave: ask('WORKFLOW_SAVE', copied),
  workflowRetry: ask('WORKFLOW_RETRY', copied),
  workflowInterject: ask('WORKFLOW_INTERJECT', fields('runId', 'message')),
  workflowRunExportDiag: ask('WORKFLOW_RUN_EXPORT_DIAG', fields('runId')),
  onWorkflowGenerateProgress: hear('WORKFLOW_GENERATE_PROGRESS'),
  onExpertFlowsUpdated: hear('EXPERT_FLOWS_UPDATED'),
} satisfies MethodGroup;

export const workflowTriggers = {
  save: ask('WORKFLOW_TRIGGERS_SAVE', copied),
  status: ask('WORKFLOW_TRIGGERS_STATUS', unchangedOrEmpty),
  setWebhook: ask('WORKFLOW_TRIGGERS_WEBHOOK_SET', unchanged),
  issueSecret: ask('WORKFLOW_TRIGGERS_ISSUE_SECRET', unchanged),
} satisfies MethodGroup;

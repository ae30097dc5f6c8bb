// Workflows: writing and running them, what triggers them, and their publisher's signature.

export const WORKFLOW_CHANNELS = {
  WORKFLOW_GENERATE: 'workflow:generate',
  WORKFLOW_GENERATE_INTERJECT: 'workflow:generate-interject',
  WORKFLOW_GENERATE_CANCEL: 'workflow:generate-cancel',
  WORKFLOW_PREFLIGHT: 'workflow:preflight',
  WORKFLOW_PM_REVIEW: 'workflow:pm-review',
  WORKFLOW_SAVE: 'workflow:save',
  WORKFLOW_RETRY: 'workflow:retry',
  WORKFLOW_INTERJECT: 'workflow:interject',
  WORKFLOW_RUN_EXPORT_DIAG: 'workflow:run-export-diag',
  WORKFLOW_TRIGGERS_SAVE: 'workflow-triggers:save',
  WORKFLOW_TRIGGERS_STATUS: 'workflow-triggers:status',
  WORKFLOW_TRIGGERS_WEBHOOK_SET: 'workflow-triggers:webhook-set',
  WORKFLOW_TRIGGERS_ISSUE_SECRET: 'settings:workflow-triggers-issue-secret',
  PUBLISHER_IDENTITY_STATE: 'publisher:identity-state',
  PUBLISHER_KEY_ENSURE: 'publisher:key-ensure',
  PUBLISHER_CERT_REQUEST: 'publisher:cert-request',
  PUBLISHER_CERT_REFRESH: 'publisher:cert-refresh',
  PUBLISHER_SIGN_FLOW: 'publisher:sign-flow',
  PUBLISHER_SIGN_DIR: 'publisher:sign-dir',

  // pushed to pages
  WORKFLOW_GENERATE_PROGRESS: 'workflow:generate-progress',
} as const;

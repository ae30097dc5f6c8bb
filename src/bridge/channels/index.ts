// Every channel between pages and the main process, by name. Both ends take channels only from here.

import { AGENT_CHANNELS } from './agent.ts';
import { APP_CHANNELS } from './app.ts';
import { APPROVAL_CHANNELS } from './approval.ts';
import { AUTH_CHANNELS } from './auth.ts';
import { BILLING_CHANNELS } from './billing.ts';
import { BROWSER_CHANNELS } from './browser.ts';
import { CLUSTER_CHANNELS } from './cluster.ts';
import { COMPANY_CHANNELS } from './company.ts';
import { CONNECTORS_CHANNELS } from './connectors.ts';
import { CONVERSATION_CHANNELS } from './conversation.ts';
import { CRON_CHANNELS } from './cron.ts';
import { DATA_CHANNELS } from './data.ts';
import { DESKTOP_PET_CHANNELS } from './desktopPet.ts';
import { DIGITAL_HUMAN_CHANNELS } from './digitalHuman.ts';
import { IM_CHANNELS } from './im.ts';
import { INTAKE_CHANNELS } from './intake.ts';
import { KNOWLEDGE_CHANNELS } from './knowledge.ts';
import { MODELS_CHANNELS } from './models.ts';
import { PROCESS_CHANNELS } from './process.ts';
import { PROMPT_CHANNELS } from './prompt.ts';
import { PUSH_CHANNELS } from './push.ts';
import { RUNTIME_CHANNELS } from './runtime.ts';
import { SESSION_CHANNELS } from './session.ts';
import { SETTINGS_CHANNELS } from './settings.ts';
import { SOLUTION_CHANNELS } from './solution.ts';
import { VOICE_CHANNELS } from './voice.ts';
import { WORKBENCH_CHANNELS } from './workbench.ts';
import { WORKFLOW_CHANNELS } from './workflow.ts';
import { WORKSPACE_CHANNELS } from './workspace.ts';
import { YELVO_API_CHANNELS } from './yelvoApi.ts';

/**
 * The registry looks a channel up here by its constant's name, so `handle('ACCOUNT_SWITCH', …)`
 * answers on "account:switch". A new table needs both an import and a spread; the test beside this
 * compares the merged names with the tables in the folder and fails when either is forgotten.
 * Names must be unique across tables, because a later spread silently replaces an earlier entry of
 * the same name. Channel strings must be unique too: handlers are kept by channel, so two names
 * with one string would displace each other's answer. Freezing keeps either end from changing the
 * table while the application runs.
 */
export const IPC_CHANNELS = Object.freeze({
  ...PUSH_CHANNELS,
  ...APP_CHANNELS,
  ...SETTINGS_CHANNELS,
  ...SESSION_CHANNELS,
  ...AGENT_CHANNELS,
  ...MODELS_CHANNELS,
  ...AUTH_CHANNELS,
  ...WORKFLOW_CHANNELS,
  ...DATA_CHANNELS,
  ...PROCESS_CHANNELS,
  ...COMPANY_CHANNELS,
  ...SOLUTION_CHANNELS,
  ...WORKSPACE_CHANNELS,
  ...CONNECTORS_CHANNELS,
  ...CONVERSATION_CHANNELS,
  ...RUNTIME_CHANNELS,
  ...YELVO_API_CHANNELS,
  ...IM_CHANNELS,
  ...WORKBENCH_CHANNELS,
  ...CLUSTER_CHANNELS,
  ...INTAKE_CHANNELS,
  ...DIGITAL_HUMAN_CHANNELS,
  ...KNOWLEDGE_CHANNELS,
  ...VOICE_CHANNELS,
  ...PROMPT_CHANNELS,
  ...BILLING_CHANNELS,
  ...APPROVAL_CHANNELS,
  ...BROWSER_CHANNELS,
  ...CRON_CHANNELS,
  ...DESKTOP_PET_CHANNELS,
});

// The object that the main window's pages get, in its order. A named group is reached through its name; the methods of
// the spread ones stand on the object itself. An empty group belongs to a feature that has no methods yet.

import type { BrandIdentity, BrandPublicInfo } from '../../base/brand/identity.ts';
import { assistantImport, authMethods, dataMigration, migration } from './account.ts';
import { agentMethods, agentService, control, handback, pm } from './agents.ts';
import {
  appEvent,
  appMethods,
  appPermissions,
  appUpdate,
  commandPalette,
  locale,
  notifications,
  onboarding,
  ops,
  telemetry,
} from './app.ts';
import { approvalMethods, approvals, governance, hooks } from './approvals.ts';
import { billingMethods } from './billing.ts';
import { browserMethods, browserPolicy, computerUse } from './browser.ts';
import { clusterMethods, legionForeground } from './cluster.ts';
import { company, companyMethods, team } from './company.ts';
import {
  contentTranslate,
  conversation,
  conversationMethods,
  conversationRuntime,
  projectInstructions,
} from './conversations.ts';
import { cronMethods, cronTask } from './cron.ts';
import { companyData, dataAccessAudit, dataResidencyPolicy, dataSourceGrants, dbLoopback } from './dataGovernance.ts';
import { desktopPet } from './desktopPet.ts';
import { digitalHuman } from './digitalHuman.ts';
import { cases, dataPack, intake } from './intake.ts';
import { knowledge, knowledgeMethods } from './knowledge.ts';
import { brandChannel, imMethods, wechatClawbot, wecomTodo, yelvoApi, yelvoApiMethods } from './messaging.ts';
import { mediaFal, mediaModel, modelGatewayAuth, modelsMethods } from './models.ts';
import { processGov, processLibrary } from './processes.ts';
import { promptStudio } from './prompts.ts';
import { local, type MethodGroup } from './row.ts';
import { cerebellum, engineRepair, pyExt, resource, runtimeBoot, runtimeMethods } from './runtime.ts';
import { sessionDigest, sessionMethods, sessionRegistry } from './sessions.ts';
import { settings } from './settings.ts';
import { connectors, connectorsMethods, packageHub, pluginBundles, skillSync } from './skills.ts';
import { solutionRt, solutionStudio } from './solutions.ts';
import { voiceControl, voiceHud, voiceMethods } from './voice.ts';
import { bidDesk, cowrite, globalAdsRun, publishRuns, workbenches, workbenchMethods } from './workbenches.ts';
import { workflowMethods, workflowTriggers } from './workflows.ts';
import { workFolder, workspaceMethods } from './workspaces.ts';

/**
 * Assembles the groups into one object. Where two spread groups share a method name, the later one
 * wins without a compile error, so a new method in a spread group needs a name that is free across
 * the whole object. Moving a group between the two forms changes the path by which pages call it.
 * The first three entries are local rows, typed by hand and without a message name; brand and
 * brandIdentity may be null and bootLocale undefined. Reading a method from an empty group such as
 * dev gives undefined, where a missing group would throw.
 */
export const bridgeMethods = {
  brand: local<BrandPublicInfo | null>('brand'),
  brandIdentity: local<BrandIdentity | null>('brandIdentity'),
  bootLocale: local<string | undefined>('bootLocale'),
  runtimeBoot,
  engineRepair,
  ...companyMethods,
  dev: {},
  packageHub,
  solutionPkg: {},
  solutionRt,
  cerebellum,
  pyExt,
  ...workbenchMethods,
  intake,
  cases,
  dataPack,
  solution: {},
  publishRuns,
  bidDesk,
  ...appMethods,
  ...runtimeMethods,
  telemetry,
  ...sessionMethods,
  ...agentMethods,
  legionForeground,
  workbenches,
  yelvoApi,
  ...yelvoApiMethods,
  ...connectorsMethods,
  wechatClawbot,
  ...authMethods,
  ...billingMethods,
  ...modelsMethods,
  ...voiceMethods,
  workFolder,
  conversation,
  contentTranslate,
  skillSync,
  pm,
  browserTabs: {},
  globalAdsRun,
  ...conversationMethods,
  ...cronMethods,
  wecomTodo,
  ...workspaceMethods,
  dataMigration,
  voiceHud,
  voiceControl,
  handback,
  cowrite,
  digitalHuman,
  ...knowledgeMethods,
  ...approvalMethods,
  ...browserMethods,
  ...workflowMethods,
  dataSourceGrants,
  dbLoopback,
  dataResidencyPolicy,
  dataAccessAudit,
  companyData,
  workflowTriggers,
  processLibrary,
  processGov,
  mediaModel,
  mediaFal,
  feedback: {},
  resource,
  brandChannel,
  appUpdate,
  appPermissions,
  sessionRegistry,
  sessionDigest,
  control,
  appEvent,
  cronTask,
  locale,
  settings,
  modelGatewayAuth,
  ...clusterMethods,
  employeeConfig: {},
  ...imMethods,
  migration,
  assistantImport,
  conversationRuntime,
  notifications,
  commandPalette,
  onboarding,
  agentService,
  modelCapabilities: {},
  approvals,
  governance,
  hooks,
  projectInstructions,
  pluginBundles,
  connectors,
  solutionStudio,
  solutionSources: {},
  solutionLibrary: {},
  company,
  team,
  knowledge,
  browserPolicy,
  ops,
  computerUse,
  promptStudio,
  desktopPet,
} satisfies MethodGroup;

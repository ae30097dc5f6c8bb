// All that pages ask of the main process, and all that it tells them unasked: rows, handlers, pushes and the pages' object
// `quorvane` follow from what is declared here. A file for each domain; it also holds the records that are carried.

import type { AccountPushes, AccountRequests } from './account.ts';
import type { ActivityPushes, ActivityRequests } from './activity.ts';
import type { AgentPushes, AgentRequests } from './agents.ts';
import type { AnnouncementPushes, AnnouncementRequests } from './announcements.ts';
import type { AppPushes, AppRequests } from './app.ts';
import type { ApprovalPushes, ApprovalRequests } from './approvals.ts';
import type { AssistantImportRequests } from './assistantImport.ts';
import type { BillingRequests } from './billing.ts';
import type { ChatCommandRequests } from './chatCommands.ts';
import type { CommandPaletteRequests } from './commandPalette.ts';
import type { CommandRuleRequests } from './commandRules.ts';
import type { CompanyRequests } from './company.ts';
import type { CompanyDataRequests } from './companyData.ts';
import type { ConnectorMarketRequests } from './connectorMarket.ts';
import type { ConnectorPushes, ConnectorRequests } from './connectors.ts';
import type { ConversationPushes, ConversationRequests } from './conversations.ts';
import type { CouncilPushes, CouncilRequests } from './council.ts';
import type { DataMovePushes, DataMoveRequests } from './dataMoves.ts';
import type { EngineProgramPushes, EngineProgramRequests } from './enginePrograms.ts';
import type { EngineRepairPushes, EngineRepairRequests } from './engineRepair.ts';
import type { EngineRequests } from './engines.ts';
import type { GovernanceRequests } from './governance.ts';
import type { GroupPushes, GroupRequests } from './groups.ts';
import type { HookRequests } from './hooks.ts';
import type { IntentRouteRequests } from './intentRoutes.ts';
import type { KeymapRequests } from './keymap.ts';
import type { KnowledgePushes, KnowledgeRequests } from './knowledge.ts';
import type { LocalComponentPushes, LocalComponentRequests } from './localComponents.ts';
import type { LocalModelPushes, LocalModelRequests } from './localModel.ts';
import type { MachineRequests } from './machine.ts';
import type { MemoryPushes, MemoryRequests } from './memory.ts';
import type { MigrationPushes, MigrationRequests } from './migration.ts';
import type { ModelPushes, ModelRequests } from './models.ts';
import type { ModelTierRequests } from './modelTiers.ts';
import type { OnboardingRequests } from './onboarding.ts';
import type { OperationRequests } from './operations.ts';
import type { OwnWorkflowPushes, OwnWorkflowRequests } from './ownWorkflows.ts';
import type { PackagePushes, PackageRequests } from './packages.ts';
import type { PlatformRequests } from './platforms.ts';
import type { PluginRequests } from './plugins.ts';
import type { PromptStudioPushes, PromptStudioRequests } from './promptStudio.ts';
import type { PromptRequests } from './prompts.ts';
import type { QuotaRequests } from './quota.ts';
import type { ResourcePushes, ResourceRequests } from './resources.ts';
import type { RuntimeBootPushes, RuntimeBootRequests } from './runtimeBoot.ts';
import type { RuntimeSettingsPushes, RuntimeSettingsRequests } from './runtimeSettings.ts';
import type { SessionPushes, SessionRequests } from './sessions.ts';
import type { SettingsPushes, SettingsRequests } from './settings.ts';
import type { SharedMemoryPushes } from './sharedMemory.ts';
import type { SkillPushes, SkillRequests } from './skills.ts';
import type { TaskCommandRequests } from './taskCommands.ts';
import type { TaskRequirementRequests } from './taskRequirements.ts';
import type { TaskRunPushes, TaskRunRequests } from './taskRuns.ts';
import type { TaskSettingsRequests } from './taskSettings.ts';
import type { TaskRequests } from './tasks.ts';
import type { TaskTransferRequests } from './taskTransfer.ts';
import type { TelemetryRequests } from './telemetry.ts';
import type { TranslationRequests } from './translations.ts';
import type { UpdatePushes, UpdateRequests } from './updates.ts';
import type { UsagePushes, UsageRequests } from './usage.ts';
import type { WorkFolderPushes, WorkFolderRequests } from './workFolders.ts';
import type { WorkflowPushes, WorkflowRequests } from './workflows.ts';

/** By the constant of the channel: `asks` is what is sent, absent when nothing is; `gets` is the answer. */
export interface Requests
  extends AccountRequests,
    ActivityRequests,
    AgentRequests,
    AnnouncementRequests,
    AppRequests,
    ApprovalRequests,
    AssistantImportRequests,
    BillingRequests,
    ChatCommandRequests,
    CommandPaletteRequests,
    CommandRuleRequests,
    CompanyDataRequests,
    CompanyRequests,
    ConnectorMarketRequests,
    ConnectorRequests,
    ConversationRequests,
    CouncilRequests,
    DataMoveRequests,
    EngineRepairRequests,
    EngineProgramRequests,
    EngineRequests,
    GovernanceRequests,
    GroupRequests,
    HookRequests,
    IntentRouteRequests,
    KeymapRequests,
    KnowledgeRequests,
    LocalComponentRequests,
    LocalModelRequests,
    MachineRequests,
    MemoryRequests,
    MigrationRequests,
    ModelRequests,
    ModelTierRequests,
    OnboardingRequests,
    OperationRequests,
    OwnWorkflowRequests,
    PackageRequests,
    PlatformRequests,
    PluginRequests,
    PromptRequests,
    PromptStudioRequests,
    QuotaRequests,
    RuntimeBootRequests,
    ResourceRequests,
    RuntimeSettingsRequests,
    SessionRequests,
    SettingsRequests,
    SkillRequests,
    TaskCommandRequests,
    TaskRequests,
    TaskRequirementRequests,
    TaskRunRequests,
    TaskSettingsRequests,
    TaskTransferRequests,
    TelemetryRequests,
    TranslationRequests,
    UpdateRequests,
    UsageRequests,
    WorkFolderRequests,
    WorkflowRequests {}

/** By the constant of the channel: what windows get. */
export interface Pushes
  extends AccountPushes,
    ActivityPushes,
    AgentPushes,
    AnnouncementPushes,
    AppPushes,
    ApprovalPushes,
    ConnectorPushes,
    ConversationPushes,
    CouncilPushes,
    DataMovePushes,
    EngineProgramPushes,
    EngineRepairPushes,
    GroupPushes,
    KnowledgePushes,
    LocalComponentPushes,
    LocalModelPushes,
    MemoryPushes,
    MigrationPushes,
    ModelPushes,
    OwnWorkflowPushes,
    PackagePushes,
    PromptStudioPushes,
    RuntimeBootPushes,
    ResourcePushes,
    RuntimeSettingsPushes,
    SessionPushes,
    SettingsPushes,
    SharedMemoryPushes,
    SkillPushes,
    TaskRunPushes,
    UpdatePushes,
    UsagePushes,
    WorkFolderPushes,
    WorkflowPushes {}

/**
 * The union of channel constants for requests, taken from the keys that `Requests` inherits. A
 * request added to one of the domain interfaces appears here by itself, but a new domain interface
 * counts only once it stands in the `extends` list above; until then its constants are refused by
 * `Asks`, `Gets` and `Sent`, which all take a `RequestName`. Two domains that declare the same
 * constant with different types make `Requests` fail to compile, while identical declarations
 * merge without a word, so constants have to be unique across domains.
 */
export type RequestName = keyof Requests;
/**
 * Built like `RequestName`, but from `Pushes`, whose entries have another shape: the value under a
 * constant is the payload itself, without `asks` or `gets`. `KNOWLEDGE_EVENT`, for example, leads
 * straight to `KnowledgeEvent`, so what a push carries is read as `Pushes[C]`, and the two helpers
 * below are of no use for it. A domain without pushes, such as hooks, simply has no interface in
 * that list.
 */
export type PushName = keyof Pushes;

/**
 * The condition is needed because `asks` may be absent, and a plain `Requests[C]['asks']` compiles
 * only if every entry has it. `HOOKS_DELETE` gives `{ readonly id: string }`,
 * `APP_PERMISSIONS_OPEN` gives the bare `PermissionId`, and `HOOKS_LIST`, which has no `asks`,
 * gives `undefined`. An entry that wrote `asks?` would also end as `undefined`, since an optional
 * property doesn't match a required one. Use it with one constant at a time: the test isn't spread
 * over a union, so `'HOOKS_LIST' | 'HOOKS_DELETE'` gives `undefined` as a whole and the id is
 * lost.
 */
export type Asks<C extends RequestName> = Requests[C] extends { readonly asks: infer Asked } ? Asked : undefined;
/**
 * Can index directly because every request has to declare `gets`; an entry without it would stop
 * this line from compiling. That is why a request with nothing to answer still says `gets:
 * undefined`, as `APP_PERMISSIONS_RESTART` does. Unlike `Asks`, it handles a union of constants
 * well: `'HOOKS_LIST' | 'INTENT_ROUTE'` gives `readonly ListedHook[] | IntentRoute`. It is the
 * declared answer as it stands, whereas `Sent` turns what a page sends into unknown values that
 * must be read first. Nothing of it exists at run time, so it checks no answer.
 */
export type Gets<C extends RequestName> = Requests[C]['gets'];

/** What came from a page for this request. */
export type Sent<C extends RequestName> = Unchecked<Asks<C>>;

/** What really came from a page: the names of its fields are known, their values are still to be read. */
export type Unchecked<Asked> = Asked extends readonly unknown[]
  ? unknown
  : Asked extends object
    ? { readonly [Name in keyof Asked]?: unknown }
    : unknown;

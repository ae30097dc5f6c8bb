// What the runtimes are built from: all that stands when the start-up chain comes to them.

import type { BuildRegion } from '../../base/buildManifest.ts';
import type { HandlerRegistry } from '../../bridge/handlers.ts';
import type { AuthState } from '../../core/accounts/accountContext.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { BrandChannel } from '../../core/accounts/brandChannel/brandChannel.ts';
import type { AccountServices } from '../../core/accounts/logout.ts';
import type { SealedFields } from '../../core/accounts/sealedFields.ts';
import type { ServiceAuth } from '../../core/accounts/service/serviceAuth.ts';
import type { ResidencyPolicies } from '../../core/company-data/residency.ts';
import type { OfflineNetwork } from '../../core/engines/agentVariables.ts';
import type { RuntimeInstaller } from '../../core/repair/restore.ts';
import type { AgentLanguage } from '../agentLanguage.ts';
import type { Desktop } from '../desktop.ts';
import type { BackgroundWork } from '../mainWindow/backgroundWork.ts';
import type { MainWindow } from '../mainWindow/mainWindow.ts';
import type { Settings } from '../steps/openSettings.ts';

export interface RuntimeNeeds {
  readonly desktop: Desktop;
  readonly agentLanguage: Pick<AgentLanguage, 'follow'>;
  /** For which part of the world this build was made, if it says so. */
  readonly region?: BuildRegion | undefined;
  /** By which a packaged build knows the vendor's company policies. */
  readonly policyKey?: string | undefined;
  /** In the offline edition: what agents are told of it. */
  readonly offline?: (() => OfflineNetwork) | undefined;
  readonly mainWindow: Pick<MainWindow, 'current' | 'navigate'>;
  readonly backgroundWork: BackgroundWork;
  readonly scope: AccountScope;
  readonly sealedFields: SealedFields;
  /** Which of the company's data may leave it, and where its own models are. */
  readonly residency: ResidencyPolicies;
  readonly settings: Settings;
  readonly account: {
    readonly serviceAuth: ServiceAuth;
    /** In an edition that talks with models through its brand's own channel. */
    readonly brandChannel?: BrandChannel;
    readonly services: AccountServices;
    readonly authState: AuthState;
  };
  /** Installs the agent's runtime anew when it is damaged. */
  readonly runtimeInstaller?: RuntimeInstaller | undefined;
  /** Where each of them registers its commands. */
  readonly handlers: Pick<HandlerRegistry, 'handle' | 'handleGated'>;
}

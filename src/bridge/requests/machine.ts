// The computer that the application runs on: what its system permits, how strong it is, and whether AI employees can operate
// other applications there.

export interface MachineRequests {
  APP_PERMISSIONS_CHECK: { gets: PermissionReport };
  /** Opens the page of the system's settings where people change it. */
  APP_PERMISSIONS_OPEN: { asks: PermissionId; gets: undefined };
  /** May bring up a question of the system. */
  APP_PERMISSIONS_TEST_NETWORK: { gets: LocalNetworkResult };
  APP_PERMISSIONS_REQUEST_MICROPHONE: { gets: MicrophoneAnswer };
  APP_PERMISSIONS_REQUEST_ACCESSIBILITY: { gets: PermissionState };
  /** Some permissions only reach an application that starts anew. */
  APP_PERMISSIONS_RESTART: { gets: undefined };
  SYSTEM_REQUIREMENTS_CHECK: { gets: RequirementReport };
  COMPUTER_USE_STATUS: { gets: ComputerUseStatus };
}

export const PERMISSION_IDS = [
  'accessibility',
  'screen',
  'microphone',
  'input-monitoring',
  'full-disk',
  'app-management',
  'notifications',
  'local-network',
] as const;
export type PermissionId = (typeof PERMISSION_IDS)[number];
export type PermissionState = 'granted' | 'denied' | 'not-determined' | 'unsupported';

export interface PermissionItem {
  readonly id: PermissionId;
  readonly label: string;
  readonly rationale: string;
  readonly optional: boolean;
  readonly state: PermissionState;
  /** Whether `state` can be relied on. */
  readonly detectable: boolean;
  readonly detection: 'direct' | 'probe' | 'manual' | 'unavailable';
  readonly detail?: string;
  readonly openPaneUrl?: string;
}

export interface PermissionReport {
  readonly platform: 'darwin' | 'win32' | 'other';
  readonly items: readonly PermissionItem[];
  readonly allGranted: boolean;
  readonly hasMissingRequired: boolean;
  readonly checkedAt: number;
}

export interface LocalNetworkResult {
  readonly state: PermissionState;
  readonly detail: string;
}

export interface MicrophoneAnswer {
  readonly state: PermissionState;
  readonly before: PermissionState;
  readonly prompted: boolean;
  readonly openedPane: boolean;
  readonly reason: '' | 'already-denied' | 'no-prompt';
}

export interface RequirementIssue {
  readonly id: 'memory' | 'cpu' | 'disk' | 'free-memory';
  readonly level: 'severe' | 'warn' | 'info';
  readonly text: string;
}

export interface RequirementReport {
  readonly issues: readonly RequirementIssue[];
  /** Changes when other advice is due. */
  readonly fingerprint: string;
  readonly summary: { readonly memoryGb: number; readonly cpuCount: number; readonly diskFreeGb?: number };
}

export interface ComputerUseModule {
  readonly name: string;
  readonly isRequired: boolean;
  readonly isFound: boolean;
}

export interface WindowsSession {
  readonly id: number;
  readonly isAdministrator: boolean;
  /** The sign-in screen is up, so nothing can be operated. */
  readonly isLocked: boolean;
}

export interface ComputerUseStatus {
  readonly isReady: boolean;
  readonly backend: string;
  readonly displays?: string;
  readonly runtime: 'frozen' | 'python' | 'none';
  readonly modules: readonly ComputerUseModule[];
  readonly session?: WindowsSession;
}

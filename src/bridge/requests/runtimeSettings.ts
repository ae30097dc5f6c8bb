// What people set for the agent's runtime beside models: connectors by their definition or package, the account that sends
// mails, the Python for drivers. And two jobs that it does for a page.

import type { ConnectorRuntime } from './connectors.ts';

export interface RuntimeSettingsRequests {
  /** Adds a connector or changes the one of this name. It is tried at once. */
  YELVO_API_MCP_UPSERT: { asks: ConnectorPayload; gets: ConnectorRuntime };
  /** By the name of its package, such as "@acme/crm-mcp@1.2". */
  YELVO_API_MCP_INSTALL: { asks: ConnectorPackage; gets: ConnectorRuntime };
  YELVO_API_WECHAT_MCP_CONFIGURE: {
    asks: { readonly enabled: boolean; readonly allowSend: boolean; readonly allowNativeText: boolean };
    gets: ConnectorRuntime;
  };
  YELVO_API_SETTINGS_GET: { gets: RuntimeSettings };
  YELVO_API_EMAIL_CONFIGURE: { asks: SendingAccountInput; gets: Configured };
  /** Whoever asks must prove to be the computer's user. */
  YELVO_API_EMAIL_PASSWORD_REVEAL: { gets: RevealedPassword };
  /** Empty: none is chosen any more. */
  YELVO_API_SIDECAR_CONFIGURE: { asks: { readonly pipPython: string }; gets: Configured };
  /** Makes tables of a folder of pictures and spreadsheets. Another one ends the one that runs. */
  YELVO_API_MATERIAL_TABLE: { asks: MaterialTableOrder; gets: Readonly<Record<string, unknown>> };
  YELVO_API_SPEECH_TTS: { asks: SpeechOrder; gets: SpokenText };
}

export interface RuntimeSettingsPushes {
  YELVO_API_MATERIAL_TABLE_PROGRESS: MaterialTableProgress;
}

/** As assistants write them: a program, or an address. */
export interface ConnectorPayload {
  readonly name?: string;
  /** One that the application knows, in place of a name and a definition. */
  readonly preset?: string;
  readonly server?: {
    readonly url?: string;
    readonly headers?: Readonly<Record<string, string>>;
    readonly command?: string;
    readonly args?: readonly string[];
    readonly env?: Readonly<Record<string, string>>;
  };
  readonly env?: Readonly<Record<string, string>>;
  readonly headers?: Readonly<Record<string, string>>;
  readonly enabled?: boolean;
}

export interface ConnectorPackage {
  readonly spec: string;
  readonly env?: Readonly<Record<string, string>>;
  /** Which registry has it; without it both are asked. */
  readonly runtime?: 'node' | 'python';
}

export interface SendingAccount {
  readonly address: string;
  readonly smtpHost: string;
  readonly smtpPort: string;
  /** Empty: replies aren't read. */
  readonly imapHost: string;
  readonly imapPort: string;
}

export interface SendingAccountInput extends Partial<SendingAccount> {
  readonly address: string;
  readonly smtpHost: string;
  /** Without one the stored one stays. */
  readonly password?: string;
}

export interface RuntimeSettings {
  readonly email: SendingAccount & { readonly hasPassword: boolean };
  readonly pipPython: string;
}

export interface Configured {
  readonly ok: boolean;
  /** The runtime works with it already. */
  readonly restarted: boolean;
  /** For people. */
  readonly message: string;
}

export interface RevealedPassword {
  readonly ok: boolean;
  /** Empty unless it could be shown. */
  readonly password: string;
  readonly reason?: 'IDENTITY_REQUIRED' | 'READ_FAILED' | 'NOT_CONFIGURED';
  readonly message?: string;
}

export const MATERIAL_FILE_TYPES = ['image', 'screenshot', 'chat-screenshot', 'excel', 'csv'] as const;
export type MaterialFileType = (typeof MATERIAL_FILE_TYPES)[number];

export interface MaterialTableOrder {
  readonly folderPath: string;
  /** All, unless given. */
  readonly fileTypes?: readonly MaterialFileType[];
}

export interface MaterialTableProgress {
  readonly done: number;
  readonly total: number;
  readonly phase: string;
}

export interface SpeechOrder {
  /** A speech service of the user's own, "fal", one of the runtime's, or empty for the usual one. */
  readonly backend: string;
  readonly text: string;
  readonly voice?: string;
  readonly format?: string;
  readonly language?: string;
}

export interface SpokenText {
  readonly audioBase64: string;
  readonly mimeType: string;
  readonly format: string;
  readonly bytes: number;
  readonly provider: string;
  readonly degraded: boolean;
  readonly cached: boolean;
}

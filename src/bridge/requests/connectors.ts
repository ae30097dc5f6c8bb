// Connectors: the tools of other programs and services, which AI employees use under their owner's rules.

export interface ConnectorRequests {
  CONNECTORS_LIST: { gets: readonly ConnectorRuntime[] };
  /** What the connector says about its tools, in the language of the window, by its own words; where it is known. */
  CONNECTORS_TOOL_TEXTS: { asks: { readonly id: string }; gets: Readonly<Record<string, string>> };
  /** Adds a connector or changes the one with this id. The secrets are those to which its texts refer. */
  SETTINGS_CONNECTORS_SAVE: { asks: ConnectorInput; gets: readonly ConnectorRuntime[] };
  SETTINGS_CONNECTORS_REMOVE: { asks: { readonly id: string }; gets: readonly ConnectorRuntime[] };
  SETTINGS_CONNECTORS_SWITCH: {
    asks: { readonly id: string; readonly enabled: boolean };
    gets: readonly ConnectorRuntime[];
  };
  SETTINGS_CONNECTORS_APPROVAL: {
    asks: { readonly id: string; readonly approval: ConnectorApproval };
    gets: readonly ConnectorRuntime[];
  };
  /** Null: the connector's own level holds. */
  SETTINGS_CONNECTORS_TOOL_APPROVAL: {
    asks: { readonly id: string; readonly tool: string; readonly approval: ConnectorApproval | null };
    gets: readonly ConnectorRuntime[];
  };
  /** Null: name and description tell. */
  SETTINGS_CONNECTORS_TOOL_ACCESS: {
    asks: { readonly id: string; readonly tool: string; readonly access: ToolAccess | null };
    gets: readonly ConnectorRuntime[];
  };
  /** Starts it once and finds its tools. */
  SETTINGS_CONNECTORS_TEST: { asks: { readonly id: string }; gets: ConnectorRuntime };
  /** Takes as long as somebody signs in on the service's page. */
  SETTINGS_CONNECTORS_SIGN_IN: { asks: { readonly id: string }; gets: SignInAnswer };
  /** Opens that page again. */
  SETTINGS_CONNECTORS_SIGN_IN_PAGE: {
    asks: { readonly id: string };
    gets: SignInAnswer & { readonly pending: boolean };
  };
  SETTINGS_CONNECTORS_SIGN_OUT: {
    asks: { readonly id: string };
    gets: { readonly ok: boolean; readonly message?: string };
  };
}

export interface ConnectorPushes {
  CONNECTORS_STATUS_CHANGED: ConnectorRuntime;
  /** Somebody has used the application from outside, by its own tools. */
  MCP_BRIDGE_ACTIVITY: McpBridgeActivity;
}

export interface McpBridgeActivity {
  readonly tool: string;
  /** For people. */
  readonly summary: string;
  readonly ok: boolean;
  readonly detail?: Readonly<Record<string, unknown>>;
  /** Something was only looked up: no news. */
  readonly quiet?: true;
}

export interface ConnectorInput {
  readonly connector: Partial<ConnectorDef>;
  readonly secrets?: Readonly<Record<string, string>>;
}

export interface SignInAnswer {
  readonly ok: boolean;
  readonly status?: OauthStatus;
  readonly message?: string;
}

/** "ask_write": only calls that change something wait for a person. */
export const CONNECTOR_APPROVALS = ['auto', 'ask', 'ask_write', 'deny'] as const;
export type ConnectorApproval = (typeof CONNECTOR_APPROVALS)[number];
export const TOOL_ACCESSES = ['read', 'write'] as const;
export type ToolAccess = (typeof TOOL_ACCESSES)[number];

/**
 * A program that speaks over its standard input and output, or an address. All texts but the address may hold references:
 * `${secret:name}` to a stored secret, `${NAME}` to a variable of this computer.
 */
export type ConnectorTransport =
  | {
      readonly kind: 'stdio';
      readonly command: string;
      readonly args: readonly string[];
      readonly env?: Readonly<Record<string, string>>;
    }
  | { readonly kind: 'http'; readonly url: string; readonly headers?: Readonly<Record<string, string>> };

export type ConnectorAuth =
  | { readonly kind: 'none' }
  /** The name under which the token is stored. */
  | { readonly kind: 'bearer'; readonly secretRef: string }
  | { readonly kind: 'oauth'; readonly issuer: string };

export interface ConnectorDef {
  readonly id: string;
  readonly name: string;
  readonly transport: ConnectorTransport;
  readonly auth: ConnectorAuth;
  readonly enabled: boolean;
  readonly approval: ConnectorApproval;
  /** By the tool's name as it stands in the agent's names. */
  readonly toolApprovals?: Readonly<Record<string, ConnectorApproval>>;
  /** What a person says that a tool does, by the tool's own name. */
  readonly toolAccess?: Readonly<Record<string, ToolAccess>>;
  readonly startupTimeoutMs: number;
  readonly toolTimeoutMs: number;
}

export interface ConnectorToolState {
  readonly name: string;
  readonly description: string;
  /** The agent isn't offered it, since its name is taken or it says something harmful. */
  readonly collided: boolean;
  /** "invalid-name", "builtin:" and a name, or a connector's id, "/" and its tool. */
  readonly collidedWith?: string;
  readonly poisoned?: true;
  readonly access: ToolAccess;
  /** "user" when a person said so, else it follows from name and description. */
  readonly accessSource: 'user' | 'heuristic';
  readonly approval: ConnectorApproval;
  /** The tool's own level, where it has one. */
  readonly approvalOverride?: ConnectorApproval;
}

export interface OauthStatus {
  readonly state: 'logged_in' | 'expired' | 'logged_out';
  /** Milliseconds since 1970. */
  readonly expiresAt?: number;
  readonly canRefresh: boolean;
}

/** A connector as it stands now: company policy applied, with what its last test found. */
export interface ConnectorRuntime {
  readonly def: ConnectorDef;
  /** Whether it has the credentials that it needs. */
  readonly authorized: boolean;
  readonly status: 'disabled' | 'starting' | 'ready' | 'error' | 'idle';
  readonly tools: readonly ConnectorToolState[];
  readonly lastError?: string;
  readonly oauth?: OauthStatus;
  /** When it was tested, in milliseconds since 1970; 0 without a test of the connector as it is now. */
  readonly updatedAt: number;
}

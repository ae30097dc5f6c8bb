// The company's people: sub-accounts of the main account, who may use which workbench, and the organisation chart that comes
// from WeCom.

export interface CompanyRequests {
  SUB_ACCOUNT_LIST: { gets: TeamAnswer };
  /** Opens an account for this phone number; its owner signs in with a code. */
  SUB_ACCOUNT_ADD: { asks: { readonly phone: string; readonly displayName?: string }; gets: TeamAnswer };
  SUB_ACCOUNT_REMOVE: { asks: { readonly id: string }; gets: TeamAnswer };
  ORG_ACCESS_ME: { asks: { readonly refresh?: boolean }; gets: OrgAccessAnswer };
  /** The service's answer, whose form follows from the action. */
  ORG_ACCESS_ADMIN: {
    asks: { readonly action: OrgAdminAction; readonly payload?: Readonly<Record<string, unknown>> };
    gets: Readonly<Record<string, unknown>>;
  };
  /** Without `save` it only tells. The secret itself is never told. */
  ORG_WECOM_CONFIG: {
    asks: { readonly save?: { readonly corpId?: string; readonly secret?: string } };
    gets: { readonly corpId: string; readonly hasSecret: boolean };
  };
  ORG_WECOM_SYNC: { gets: { readonly read: { readonly depts: number; readonly people: number } } };
}

export interface SubAccount {
  readonly id: string;
  readonly phone: string;
  readonly displayName: string;
}

export type TeamAnswer =
  | { readonly ok: true; readonly members: readonly SubAccount[] }
  | { readonly ok: false; readonly code?: string; readonly message: string };

export const ORG_ADMIN_ACTIONS = ['members', 'setRole', 'simulate', 'dataScopes'] as const;
export type OrgAdminAction = (typeof ORG_ADMIN_ACTIONS)[number];

export interface OrgAccessSnapshot {
  readonly me?: { readonly userId?: string; readonly companyRole?: string };
  readonly issuedAt?: string;
  /** By the workbench's id, for the computer and for the phone. */
  readonly workbenches: Readonly<Record<string, unknown>>;
}

export interface OrgAccessAnswer {
  /** Null where the company rules nothing, or nobody could say yet. */
  readonly snapshot: OrgAccessSnapshot | null;
  /** Whether the service says so now. */
  readonly live: boolean;
}

export interface CompanyMember {
  readonly userId: string;
  readonly name: string;
  readonly phone?: string;
  readonly department?: string;
  readonly companyRole: 'owner' | 'admin' | 'member';
}

// Groups of abilities that a company can close: their tools disappear from every turn, and whatever else leads to them
// refuses.

import { CodedError } from '../../base/codedError.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { Governance } from './governance.ts';
import { recordRefusal } from './locks.ts';
import { ADMIN_GATE_IDS, type AdminGate } from './requirementFields.ts';

export const ADMIN_GATE_CLOSED = 'ADMIN_GATE_CLOSED';

export const EMBEDDED_BROWSER_TOOLS = [
  ...['browser_back', 'browser_cdp', 'browser_click', 'browser_click_coords', 'browser_console', 'browser_dialog'],
  ...['browser_drag_coords', 'browser_extract', 'browser_forward', 'browser_get_images', 'browser_hover'],
  ...['browser_login_cookies', 'browser_navigate', 'browser_patch', 'browser_press', 'browser_reload'],
  ...['browser_role_snapshot', 'browser_scroll', 'browser_select', 'browser_snapshot', 'browser_stealth'],
  ...['browser_switch_tab', 'browser_tabs', 'browser_type', 'browser_upload', 'browser_vault_enter_code'],
  ...['browser_vault_fill', 'browser_vault_list', 'browser_vault_save_login', 'browser_vault_unlock'],
  ...['browser_vision', 'browser_wait', 'rpa_act', 'rpa_capture_requests', 'rpa_configure', 'rpa_handback'],
  ...['rpa_handback_status', 'rpa_journal', 'rpa_locate', 'rpa_page_changed', 'rpa_recall_flow', 'rpa_recall_site'],
  ...['rpa_remember_element', 'rpa_replay_request', 'rpa_status'],
] as const;

export const EXTERNAL_BROWSER_TOOLS = ['native_os_open_url'] as const;

export const LOCAL_AUTOMATION_TOOLS = ['cronjob', 'zuredozuz_schedule', 'social_ops_schedule'] as const;

export const COMPUTER_USE_TOOLS = [
  ...['computer_use', 'computer_use_cua', 'desktop_input', 'desktop_app_control', 'desktop_ui_tree', 'desktop_unlock'],
  ...['send_prompt_to_app', 'open_app', 'screen_capture', 'screen_record', 'screen_watch', 'native_os_mouse_click'],
  ...['native_os_mouse_drag', 'native_os_mouse_move', 'native_os_send_key', 'native_os_activate_window'],
  ...['native_os_close_window', 'native_os_move_window', 'native_os_list_windows', 'native_os_launch_app'],
  ...['native_os_kill_process', 'native_os_set_ime_mode', 'native_os_take_screenshot', 'native_os_clipboard_get'],
  ...['native_os_clipboard_set', 'wechat_desktop_send', 'wechat_desktop_read', 'wechat_desktop_read_open_chat'],
  ...['wechat_desktop_list_unread'],
] as const;

/** What agents lose when a gate closes, and what people then read. */
const gates: Readonly<Record<AdminGate, { readonly tools: readonly string[]; readonly message: string }>> = {
  embeddedBrowser: {
    tools: EMBEDDED_BROWSER_TOOLS,
    message: i18nKey('企业管理员已关闭内置浏览器，请联系管理员开通'),
  },
  externalBrowser: {
    tools: EXTERNAL_BROWSER_TOOLS,
    message: i18nKey('企业管理员已关闭外部浏览器，请联系管理员开通'),
  },
  localAutomation: {
    tools: LOCAL_AUTOMATION_TOOLS,
    message: i18nKey('企业管理员已关闭本机定时任务，请联系管理员开通'),
  },
  computerUse: {
    tools: COMPUTER_USE_TOOLS,
    message: i18nKey('企业管理员已关闭电脑操作，请联系管理员开通'),
  },
  remoteExecution: {
    tools: [],
    message: i18nKey('企业管理员已关闭在其他电脑上执行，请联系管理员开通'),
  },
};

export class AdminGateClosedError extends CodedError {
  readonly gate: AdminGate;

  constructor(gate: AdminGate) {
    super(ADMIN_GATE_CLOSED, t(gates[gate].message));
    this.name = 'AdminGateClosedError';
    this.gate = gate;
  }
}

type Lookup = Pick<Governance, 'getAdminGates'>;

export interface GuardedAction {
  /** For the audit trail, such as "cron-task.save". */
  readonly action: string;
  readonly subject?: string;
  /** By default an agent. */
  readonly actor?: string;
  readonly sessionId?: string;
}

export const adminGateClosed = (governance: Lookup, gate: AdminGate): boolean =>
  governance.getAdminGates()[gate] === false;

/** Gives the error, recorded, for callers that answer instead of failing; nothing while the gate is open. */
export function checkAdminGate(
  governance: Lookup,
  gate: AdminGate,
  { action, subject, actor = 'agent', sessionId }: GuardedAction,
): AdminGateClosedError | undefined {
  if (!adminGateClosed(governance, gate)) return undefined;
  recordRefusal({ actor, action: `admin-gate.${gate}`, subject, reason: action, sessionId });
  return new AdminGateClosedError(gate);
}

export function assertAdminGateOpen(governance: Lookup, gate: AdminGate, guarded: GuardedAction): void {
  const closed = checkAdminGate(governance, gate, guarded);
  if (closed) throw closed;
}

/** The tools of all closed gates, each once. */
export const toolsOfClosedGates = (governance: Lookup): readonly string[] => [
  ...new Set(ADMIN_GATE_IDS.filter((gate) => adminGateClosed(governance, gate)).flatMap((gate) => gates[gate].tools)),
];

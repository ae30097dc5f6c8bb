// What the operating system lets the application do, as people see it in the settings, and the ways to change it.

import { existsSync, statSync } from 'node:fs';
import { open, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type {
  LocalNetworkResult,
  MicrophoneAnswer,
  PermissionId,
  PermissionItem,
  PermissionReport,
  PermissionState,
} from '../../bridge/requests/machine.ts';
import type { SystemAccess } from './systemAccess.ts';

/** So long the last try of the local network counts. */
const NETWORK_RESULT_MS = 60_000;

/**
 * Label and rationale are keys that are translated when an item is built, so they follow the
 * language of that moment.
 */
interface Permission {
  readonly platforms: readonly ('darwin' | 'win32')[];
  readonly label: string;
  readonly rationale: string;
  /** The application works without it. */
  readonly optional: boolean;
  readonly macUrl?: string;
  readonly winUrl?: string;
}

/**
 * Serves the panes of the privacy settings. Notifications have a pane of their own, so META spells
 * that address out.
 */
const macPane = (pane: string) => `x-apple.systempreferences:com.apple.preference.security?${pane}`;

/** In the order in which people see them. */
const META: Readonly<Record<PermissionId, Permission>> = {
  accessibility: {
    platforms: ['darwin'],
    label: i18nKey('辅助功能'),
    rationale: i18nKey('AI 员工替你操作其它应用时，用它点击和输入。'),
    optional: true,
    macUrl: macPane('Privacy_Accessibility'),
  },
  screen: {
    platforms: ['darwin'],
    label: i18nKey('屏幕录制'),
    rationale: i18nKey('AI 员工替你操作其它应用时，用它看屏幕。'),
    optional: true,
    macUrl: macPane('Privacy_ScreenCapture'),
  },
  microphone: {
    platforms: ['darwin', 'win32'],
    label: i18nKey('麦克风'),
    rationale: i18nKey('语音输入和语音唤醒要用。'),
    optional: true,
    macUrl: macPane('Privacy_Microphone'),
    winUrl: 'ms-settings:privacy-microphone',
  },
  'input-monitoring': {
    platforms: ['darwin'],
    label: i18nKey('输入监控'),
    rationale: i18nKey('在其它应用里按快捷键呼出时要用。'),
    optional: true,
    macUrl: macPane('Privacy_ListenEvent'),
  },
  'full-disk': {
    platforms: ['darwin'],
    label: i18nKey('完全磁盘访问'),
    rationale: i18nKey('AI 员工读取邮件等受保护的文件夹时要用。'),
    optional: true,
    macUrl: macPane('Privacy_AllFiles'),
  },
  'app-management': {
    platforms: ['darwin'],
    label: i18nKey('应用管理'),
    rationale: i18nKey('应用更新自己时要用。'),
    optional: true,
    macUrl: macPane('Privacy_AppBundles'),
  },
  notifications: {
    platforms: ['darwin', 'win32'],
    label: i18nKey('通知'),
    rationale: i18nKey('任务完成或需要你确认时提醒你。'),
    optional: true,
    macUrl: 'x-apple.systempreferences:com.apple.preference.notifications',
    winUrl: 'ms-settings:notifications',
  },
  'local-network': {
    platforms: ['darwin'],
    label: i18nKey('本地网络'),
    rationale: i18nKey('连接公司内网的数据库、模型和其它电脑时要用。'),
    optional: true,
    macUrl: macPane('Privacy_LocalNetwork'),
  },
};

/** Only who may read everything may open one of them. */
const protectedPlaces = ['Library/Mail', 'Library/Safari', 'Library/Cookies/Cookies.binarycookies'];

export interface PermissionNeeds {
  readonly access: SystemAccess;
  readonly openAddress: (address: string) => Promise<boolean>;
  readonly tryLocalNetwork: () => Promise<LocalNetworkResult>;
  readonly platform?: NodeJS.Platform;
  readonly home?: string;
  readonly now?: () => number;
}

/**
 * Builds each report from META and asks the system anew each time. #state finds the state,
 * #detectionOf tells how far it can be known, and #item joins both with the texts. Only the local
 * network is remembered between reports, because check may not try it.
 */
export class AppPermissions {
  readonly #needs: PermissionNeeds;
  readonly #platform: NodeJS.Platform;
  readonly #now: () => number;
  /**
   * The last completed try and when it ended. A try that throws leaves it as it was.
   */
  #network: { readonly result: LocalNetworkResult; readonly at: number } | undefined;
  /**
   * The try that is under way, shared by everyone who asks in the meantime.
   */
  #networkTry: Promise<LocalNetworkResult> | undefined;

  constructor(needs: PermissionNeeds) {
    this.#needs = needs;
    this.#platform = needs.platform ?? process.platform;
    this.#now = needs.now ?? Date.now;
  }

  /** Never tries the local network: that may bring up a question of the system. */
  async check(): Promise<PermissionReport> {
    // Has to come before the items are built, since their state and detail both read #network. At
    // exactly 60,000 ms a result still counts.
    if (this.#network && this.#now() - this.#network.at > NETWORK_RESULT_MS) this.#network = undefined;
    const ids = Object.keys(META) as PermissionId[];
    // Promise.all keeps the order of META. A question that fails ends as 'unsupported' in #state
    // and doesn't reject the whole report.
    const items = await Promise.all(ids.filter((id) => this.#isShown(id)).map((id) => this.#item(id)));
    return {
      platform: this.#platform === 'darwin' || this.#platform === 'win32' ? this.#platform : 'other',
      items,
      allGranted: items.every(({ detectable, state }) => !detectable || state === 'granted'),
      hasMissingRequired: items.some(({ optional, state }) => !optional && state !== 'granted'),
      checkedAt: this.#now(),
    };
  }

  /** One try at a time. */
  testLocalNetwork(): Promise<LocalNetworkResult> {
    if (this.#platform !== 'darwin') {
      return Promise.resolve({ state: 'unsupported', detail: t('这台电脑的系统不需要做局域网授权测试。') });
    }
    // A second call during a try gets the same promise, so the system isn't asked twice. Clearing
    // the field at the end lets the next call start afresh.
    this.#networkTry ??= this.#tryNetwork().finally(() => {
      this.#networkTry = undefined;
    });
    return this.#networkTry;
  }

  async openSystemPreference(id: PermissionId): Promise<void> {
    const url = this.#settingsOf(id);
    // Does nothing where the platform has no pane for it, and a pane that fails to open is no
    // error for the caller.
    if (url) await this.#needs.openAddress(url).catch(() => false);
  }

  async requestMicrophone(): Promise<MicrophoneAnswer> {
    // Where the system's permissions aren't known there is nobody to ask, so the microphone counts
    // as granted.
    if (!this.#isShown('microphone') || !this.#knowsPermissions()) return granted('granted');
    const before = await this.#state('microphone');
    if (before === 'granted') return granted(before);
    if (before === 'denied') {
      // The system asks only once.
      await this.openSystemPreference('microphone');
      return { state: 'denied', before, prompted: false, openedPane: true, reason: 'already-denied' };
    }
    try {
      if (await this.#needs.access.askForMicrophone()) return { ...granted(before), prompted: true };
    } catch {
      // Takes only the defaults of granted and replaces its state: a question that fails is
      // 'unsupported', with no prompt and no pane.
      return { ...granted(before), state: 'unsupported' };
    }
    // The question was answered with no. If the state is still 'not-determined', no prompt came up
    // and the settings are opened instead; any other state is taken as a refusal by people, who
    // then aren't sent to the settings at once.
    if ((await this.#state('microphone')) !== 'not-determined') {
      return { state: 'denied', before, prompted: true, openedPane: false, reason: '' };
    }
    await this.openSystemPreference('microphone');
    return { state: 'denied', before, prompted: false, openedPane: true, reason: 'no-prompt' };
  }

  /** Puts the application into the system's list, where people can switch it on. */
  async requestAccessibility(): Promise<PermissionState> {
    if (this.#platform !== 'darwin') return 'granted';
    // Passes true to ask for the entry, where #state passes false for a mere look.
    return this.#needs.access.accessibility(true).catch(() => 'unsupported' as const);
  }

  #knowsPermissions = () => this.#platform === 'darwin' || this.#platform === 'win32';

  #isShown(id: PermissionId): boolean {
    const { platforms } = META[id];
    // Windows shows just microphone and notifications. A system that is neither Windows nor a Mac
    // shows them all, and #state calls them granted.
    return !this.#knowsPermissions() || platforms.some((one) => one === this.#platform);
  }

  #settingsOf(id: PermissionId): string | undefined {
    const { macUrl, winUrl } = META[id] ?? {};
    // Gives undefined for another platform, and also for a permission that has no address on this
    // one, such as accessibility on Windows.
    return { darwin: macUrl, win32: winUrl }[this.#platform as string];
  }

  async #item(id: PermissionId): Promise<PermissionItem> {
    const { label, rationale, optional } = META[id];
    const state = await this.#state(id);
    // Needs the state, since 'unsupported' turns a direct item into an unavailable one. An untried
    // local network is a probe without an answer, so it isn't detectable and doesn't count against
    // allGranted.
    const detection = this.#detectionOf(id, state);
    const settings = this.#settingsOf(id);
    return {
      id,
      label: t(label),
      rationale: t(rationale),
      optional,
      state,
      detectable: detection === 'direct' || (detection === 'probe' && (state === 'granted' || state === 'denied')),
      detection,
      ...(detection !== 'direct' && { detail: this.#detailOf(detection) }),
      ...(settings && { openPaneUrl: settings }),
    };
  }

  #detectionOf(id: PermissionId, state: PermissionState): PermissionItem['detection'] {
    // These two are settled before the state is looked at: their 'not-determined' would otherwise
    // pass for a direct answer of the system.
    if (this.#platform === 'darwin' && id === 'app-management') return 'manual';
    if (this.#platform === 'darwin' && id === 'local-network') return 'probe';
    return state === 'unsupported' ? 'unavailable' : 'direct';
  }

  #detailOf(detection: 'probe' | 'manual' | 'unavailable'): string {
    if (detection === 'manual') return t('系统不告诉应用这一项开没开，请到系统设置里看一眼。');
    if (detection === 'unavailable') return t('本次未能读取系统权限状态，请更新应用或到系统设置确认。');
    // While a result counts, its own words are shown; before a try and after it has expired,
    // people are invited to make one.
    return (
      this.#network?.result.detail ??
      t(
        '点「测试访问」试试能不能连上同一网络里的其它电脑，可能会弹出系统授权提示；连不上也可能是网络问题，不一定是没授权。',
      )
    );
  }

  /** A question that fails is one that can't be answered. */
  async #state(id: PermissionId): Promise<PermissionState> {
    const { access } = this.#needs;
    const isMac = this.#platform === 'darwin';
    // The awaits in the returns matter: a promise returned bare would reject outside this try and
    // get past the catch.
    try {
      // Must stand before the next line, which calls everything granted off the Mac. The
      // microphone is the one permission that Windows is really asked about.
      if (id === 'microphone' && this.#knowsPermissions()) return await access.microphone();
      if (!isMac) return 'granted';
      if (id === 'accessibility') return await access.accessibility(false);
      if (id === 'screen') return await access.screen();
      if (id === 'input-monitoring') return await access.inputMonitoring();
      if (id === 'full-disk') return await this.#fullDisk();
      if (id === 'notifications') return 'unsupported';
      // The network's state is that of the last try. What remains after it is app-management,
      // which stays 'not-determined'.
      return id === 'local-network' ? (this.#network?.result.state ?? 'not-determined') : 'not-determined';
    } catch {
      return 'unsupported';
    }
  }

  async #fullDisk(): Promise<PermissionState> {
    const home = this.#needs.home ?? homedir();
    // A place that doesn't exist would fail to open too, and would look like a refusal.
    const places = protectedPlaces.map((place) => join(home, place)).filter((place) => existsSync(place));
    // One place that opens is proof enough, so the loop ends there; a failure only leads to the
    // next.
    for (const place of places) {
      try {
        if (statSync(place).isDirectory()) await readdir(place);
        else await (await open(place)).close();
        return 'granted';
      } catch {
        // perhaps another one
      }
    }
    // Places that exist but don't open mean 'denied'. With none of them there, as in an empty
    // home, nothing was tested.
    return places.length > 0 ? 'denied' : 'not-determined';
  }

  async #tryNetwork(): Promise<LocalNetworkResult> {
    try {
      const result = await this.#needs.tryLocalNetwork();
      // The time is taken after the try, so a slow one still counts for its full minute.
      this.#network = { result, at: this.#now() };
      return result;
    } catch {
      return { state: 'unsupported', detail: t('局域网测试组件暂时不可用，请更新应用或到系统设置确认。') };
    }
  }
}

/**
 * The defaults of an answer without prompt or pane; requestMicrophone spreads them and overrides
 * what differs.
 */
const granted = (before: PermissionState): MicrophoneAnswer => ({
  state: 'granted',
  before,
  prompted: false,
  openedPane: false,
  reason: '',
});

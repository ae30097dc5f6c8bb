// The application itself: its language, its log and its windows.

import type { LogEntry } from '../../base/log/log.ts';
import type { UiLocale } from '../../base/texts/uiLocale.ts';

export interface AppRequests {
  /** For every window, and remembered. */
  LOCALE_SET: {
    asks: UiLocale;
    gets: { readonly ok: true; readonly locale: UiLocale; readonly agentLocale: AgentLocaleResult | null };
  };
  /** Approvals first, the oldest of each kind before others. */
  NOTIFICATION_PENDING_LIST: { gets: readonly PendingItem[] };
  /** At this point of the page. */
  APP_MENU_SHOW: { asks: { readonly x: number; readonly y: number }; gets: undefined };
  /** Whether this page wants the log's lines as they come. */
  LOGS_SET_SUBSCRIBED: { asks: boolean; gets: undefined };
}

export interface AppPushes {
  LOCALE_CHANGED: UiLocale;
  LOGS_PUSH: LogEntry;
  APP_EVENT: AppEvent;
  WINDOW_FULLSCREEN_CHANGED: boolean;
  /** The computer woke from sleep: what a page shows may be old. Milliseconds since 1970. */
  SYSTEM_RESUMED: { readonly at: number };
  NOTIFICATION_PENDING_CHANGED: readonly PendingItem[];
  /** The address of a place where the user wants to be, after a click outside of the window. */
  NOTIFICATION_NAVIGATE: string;
  /** The chats of messaging platforms that ask to be joined with the application. */
  PAIRING_PENDING_CHANGED: readonly unknown[];
  /** How far the runtime service has come with its workers. */
  YELVO_API_WARMUP: PoolWarmupEvent;
}

/** Something that waits for people, without its words: those stand where it waits. */
export interface PendingItem {
  readonly kind: 'approval' | 'question';
  readonly id: string;
  readonly conversationId?: string;
  /** Where it waits, and the name of that, when it isn't a conversation. */
  readonly address?: string;
  readonly name?: string;
}

/** What came of telling the agent runtime a language. */
export interface AgentLocaleResult {
  readonly ok: boolean;
  /** What it was told, and whether people chose it or their system. */
  readonly requestedLocale: UiLocale;
  readonly requestedSource: 'user' | 'os';
  /** People's own choice holds there. */
  readonly pinned: boolean;
  /** What it took; another one when it lacks the language. */
  readonly locale?: string;
  /** Which of the two choices holds. */
  readonly layer?: string;
  readonly effectiveLocale?: string;
  readonly restartDispatched: boolean;
  /** Its own pages, which may lack the language. */
  readonly systemPage: { readonly uiLocale?: string; readonly uiFallback?: string };
}

/** Something that happened to a session or a run. */
export interface AppEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}

export interface PoolWarmupEvent {
  readonly warm: boolean;
  readonly readyWorkers: number;
  readonly totalWorkers: number;
  /** For people. */
  readonly phase: string;
}

// Turns whatever a handler threw into the error that a page gets: one sentence in the language that the page shows, with
// the source text, code, channel and detail beside it. Raw technical messages never become the shown text.

import { dropErrorCodeSuffix, parseErrorCodePrefix } from '../../base/errors/codePrefix.ts';
import { IPC_META_SENTINEL } from '../../base/errors/ipcMeta.ts';
import { replaceQuotedNames, withoutQuotedNames } from '../../base/errors/quotedNames.ts';
import { looksTechnical } from '../../base/errors/technicalText.ts';
import { record, text } from '../../base/loose.ts';
import { isolated } from '../../base/texts/direction.ts';
import { containsHanText } from '../../base/texts/hanText.ts';
import { tIn } from '../../base/texts/translate.ts';
import type { UiLocale } from '../../base/texts/uiLocale.ts';
import { errorKindOf, TEXT } from './errorKinds.ts';

const MOST_LAYERS = 8;
/** Nobody reads further, and patterns take long for a text made of line breaks or quotes. */
const MAX_EXAMINED = 4000;

/** What the road from the handler to the page may have put before the message. */
const ENVELOPE_PATTERNS = [
  /^Error invoking remote method\s+(?:'[^']*'|"[^"]*"):\s*/i,
  /^Error occurred in handler for\s+(?:'[^']*'|"[^"]*"):\s*/i,
  /^Uncaught(?:\s+\(in promise\))?\s+/i,
  /^(?:Error|TypeError|RangeError|ReferenceError|AggregateError):\s*/i,
  /^(?:AuthHttpError|YelvoApiError|IpcError|RemoteError|AxiosError|FetchError|TRPCClientError):\s*/i,
];
/** Errors whose text the main process wrote for the user. */
const PRE_HUMANIZED_RE = /^(?:CustomMediaError|ConnectorParkedError):\s*(\S[\s\S]*)$/;
const STACK_LINE = /\r?\n\s*at\s/i;
const ONLY_A_CODE = /^\[[A-Z][A-Z0-9_]+\]|^[A-Z][A-Z0-9_]{2,}$/;
const ARABIC = /[\u0600-\u06FF]/;
const LATIN = /[A-Za-z]/;

interface IpcErrorMeta {
  readonly code?: string;
  readonly channel: string;
  readonly sourceMessage: string;
}

export class LocalizedIpcError extends Error implements IpcErrorMeta {
  readonly sourceMessage: string;
  readonly code?: string;
  readonly channel: string;
  readonly detail?: unknown;

  constructor(message: string, { code, channel, sourceMessage }: IpcErrorMeta, detail?: unknown) {
    super(message);
    this.name = 'LocalizedIpcError';
    this.sourceMessage = sourceMessage;
    this.channel = channel;
    if (code !== undefined) this.code = code;
    if (detail !== undefined) this.detail = detail;
  }
}

export function safeIpcError(error: unknown, channel: string, locale: UiLocale): LocalizedIpcError {
  const sourceMessage = stripIpcErrorEnvelope(error);
  const code = codeOf(error) ?? parseErrorCodePrefix(sourceMessage);
  const meta = { ...(code !== undefined && { code }), channel, sourceMessage };
  const shown = localizeIpcErrorForLocale(error, locale);
  const hidesSource = locale !== 'zh-CN' && sourceMessage !== '' && sourceMessage !== shown;
  return new LocalizedIpcError(hidesSource ? shown + encodeIpcErrorMeta(meta) : shown, meta, record(error).detail);
}

/** The text to show for an error, or for the message of one. */
export function localizeIpcErrorForLocale(raw: unknown, locale: UiLocale): string {
  const message = dropErrorCodeSuffix(stripIpcErrorEnvelope(raw));
  const generic = tIn(locale, TEXT.generic);
  const readable = (sentence: string) =>
    scriptMismatches(sentence, locale) ? generic : replaceQuotedNames(sentence, (name) => isolated(name, locale));

  const written = PRE_HUMANIZED_RE.exec(message)?.[1];
  if (written !== undefined) return readable(written);
  const withoutNames = withoutQuotedNames(message);
  const kind = errorKindOf(withoutNames, codeOf(raw));
  if (kind) return tIn(locale, TEXT[kind]);
  if (message === '' || looksTechnical(withoutNames) || ONLY_A_CODE.test(message)) return generic;
  return readable(message);
}

/** The handler's own message, without what the road to the page added and without a stack. */
export function stripIpcErrorEnvelope(raw: unknown): string {
  const [beforeMeta = ''] = rawMessage(raw).split(IPC_META_SENTINEL, 1);
  let message = beforeMeta.trim().slice(0, MAX_EXAMINED);
  for (let layer = 0; layer < MOST_LAYERS; layer++) {
    const inner = ENVELOPE_PATTERNS.reduce((rest, pattern) => rest.replace(pattern, '').trim(), message);
    if (inner === message) break;
    message = inner;
  }
  return message.split(STACK_LINE, 1)[0]?.trim() ?? '';
}

/** What follows the shown text; empty when there is nothing to tell. */
export function encodeIpcErrorMeta({ code, channel, sourceMessage }: Partial<IpcErrorMeta>): string {
  const json = JSON.stringify({ code, channel, sourceMessage });
  return json === '{}' ? '' : `\n${IPC_META_SENTINEL}${json}`;
}

export const rawMessage = (error: unknown): string => text(record(error).message, String(error ?? ''));

const codeOf = (error: unknown): string | undefined => text(record(error).code) || undefined;

/** Whether a reader of this language could not read the text. */
function scriptMismatches(sentence: string, locale: UiLocale): boolean {
  const words = withoutQuotedNames(sentence);
  const [han, arabic, latin] = [containsHanText(words), ARABIC.test(words), LATIN.test(words)];
  if (locale === 'zh-CN') return arabic || (latin && !han);
  if (locale === 'ar') return han || (latin && !arabic);
  return han || arabic;
}

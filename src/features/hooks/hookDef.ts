// What a hook is, and the limits of a valid one. Whatever comes from outside passes `normalizeHookDef`.

import { randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { finiteNumber, isRecord, type Loose, list, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { CHAT_HOOK_EVENTS, type HookDef, type HookEvent, WORK_HOOK_EVENTS } from '../../bridge/requests/hooks.ts';
import { relativeScriptToken } from './hookRunner.ts';

export const MAX_HOOKS = 200;
export const DEFAULT_HOOK_TIMEOUT_MS = 30_000;
const MIN_TIMEOUT_MS = 1000;
/**
 * Below the runner's usual 280 s for all hooks together, so a single hook can use its whole time.
 */
const MAX_TIMEOUT_MS = 270_000;

const HOOK_ID = /^[\w.-]{1,64}$/;
const MAX_NAME = 100;
const MAX_COMMAND = 4096;
const MAX_ARGS = 64;
const MAX_ARG = 8192;
const MAX_PATTERNS = 32;
const MAX_PATTERN = 128;
const MAX_STARS = 4;
const CONTROL = /[\0-\x1f\x7f]/;

const events: readonly HookEvent[] = [...WORK_HOOK_EVENTS, ...CHAT_HOOK_EVENTS];
const ofTools: readonly HookEvent[] = ['pre-tool-use', 'post-tool-use', 'permission-request'];

export const isWorkEvent = (event: HookEvent): boolean => (WORK_HOOK_EVENTS as readonly HookEvent[]).includes(event);

export const invalidHook = (message: string) => new CodedError('INVALID_HOOK', message);

/** Fails with a sentence for people. */
export function normalizeHookDef(input: unknown, source: HookDef['source']): HookDef {
  if (!isRecord(input)) throw invalidHook(t('钩子定义无效'));
  // A missing or blank ID gets a random one of 17 characters, which passes the check below.
  const id = text(input.id).trim() || `hook_${randomBytes(6).toString('hex')}`;
  if (!HOOK_ID.test(id)) throw invalidHook(t('钩子 ID 只能包含字母、数字、点、下划线和连字符（最多 64 个字符）'));
  const event = events.find((known) => known === input.event);
  if (!event) throw invalidHook(t('不支持的钩子事件：{p0}', { p0: String(input.event ?? '').slice(0, MAX_NAME) }));
  const command = text(input.command).trim();
  if (command === '') throw invalidHook(t('钩子命令不能为空'));
  if (command.length > MAX_COMMAND || CONTROL.test(command)) throw invalidHook(t('钩子命令包含不允许的字符或过长'));
  const args = argsOf(input);
  // For other events patterns are ignored without being checked.
  const toolMatcher = ofTools.includes(event) ? matcherOf(input) : [];
  // The hash of a confirmed hook covers the content of files named by whole paths only. With the
  // command `sh` and the argument `./guard.sh` this returns `./guard.sh`, and the hook is refused.
  const script = relativeScriptToken({ command, args });
  if (script !== '') {
    const values = { p0: script.slice(0, MAX_NAME) };
    throw invalidHook(t('钩子引用了相对路径脚本「{p0}」，其内容随工作目录变化无法确认，请改用绝对路径', values));
  }
  // Built anew from known fields, so others in the input are dropped. Without a name,
  // `C:\tools\guard.exe` is called `guard.exe`; the backslashes are replaced because basename
  // splits only at slashes outside Windows.
  return {
    id,
    name:
      text(input.name).slice(0, MAX_NAME).trim() || basename(command.replaceAll('\\', '/')).slice(0, MAX_NAME) || id,
    event,
    command,
    ...(args.length > 0 && { args }),
    ...(toolMatcher.length > 0 && { toolMatcher }),
    timeoutMs: timeoutOf(input.timeoutMs),
    onFailure: input.onFailure === 'abort' ? 'abort' : 'continue',
    enabled: input.enabled !== false,
    source,
  };
}

function argsOf({ args = [] }: Loose): readonly string[] {
  // Node refuses to start a process with a NUL in its arguments, so this fails here already.
  const isValid = (arg: unknown) => typeof arg === 'string' && arg.length <= MAX_ARG && !arg.includes('\0');
  if (!Array.isArray(args) || args.length > MAX_ARGS || !args.every(isValid)) {
    throw invalidHook(t('钩子参数必须是字符串列表（最多 64 个）'));
  }
  return args;
}

function matcherOf({ toolMatcher = [] }: Loose): readonly string[] {
  // What isn't text becomes `\0`, which CONTROL refuses, so a wrong entry fails the whole list
  // instead of vanishing. Blank patterns are dropped before they are counted.
  const patterns = list(toolMatcher).map((pattern) => (typeof pattern === 'string' ? pattern.trim() : '\0'));
  const given = patterns.filter((pattern) => pattern !== '');
  const isValid = (pattern: string) =>
    pattern.length <= MAX_PATTERN && !CONTROL.test(pattern) && pattern.split('*').length - 1 <= MAX_STARS;
  if (!Array.isArray(toolMatcher) || given.length > MAX_PATTERNS || !given.every(isValid)) {
    throw invalidHook(t('工具匹配规则无效：最多 32 条，每条不超过 128 个字符、最多 4 个 *'));
  }
  return given;
}

function timeoutOf(given: unknown): number {
  // Anything below 1, or no number, gives the default of 30,000; 500 becomes 1000, 1500.7 becomes
  // 1500, and 400,000 becomes 270,000.
  const wanted = Math.floor(finiteNumber(given) ?? 0);
  return wanted > 0 ? Math.min(MAX_TIMEOUT_MS, Math.max(MIN_TIMEOUT_MS, wanted)) : DEFAULT_HOOK_TIMEOUT_MS;
}

// Connectors that the agent has given up on for a while, and why, in words for people.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { CONNECTOR_FILES } from '../../../../agent/contract.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { readText } from '../../../base/files/sharedFile.ts';
import { finiteNumber, jsonIn, type Loose, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

export interface ParkedServer {
  readonly kind: string;
  readonly reason: string;
  readonly errorType: string;
  readonly count: number;
  /** Milliseconds since 1970. */
  readonly until: number;
}

const MAX_REASON = 500;
/**
 * This cut comes after the search for a cause, which works on up to 500 characters. In a reason of
 * 450 characters a telling phrase at position 400 still counts, though people see the first 300.
 */
const MAX_SHOWN_REASON = 300;

const parkedFile = (home: string) => join(home, CONNECTOR_FILES.parked);

function serversIn(home: string): Loose {
  try {
    // Whatever throws while the file is read or parsed ends as an empty record, so callers treat
    // it as nothing parked.
    return record(record(jsonIn(readText(parkedFile(home)))).servers);
  } catch {
    return {};
  }
}

/** Nothing once the time is over. */
export function readAgentParked(home: string, id: string, now: number = Date.now()): ParkedServer | undefined {
  const servers = serversIn(home);
  // A plain lookup would also find inherited names such as "constructor".
  if (!Object.hasOwn(servers, id)) return undefined;
  const parked = record(servers[id]);
  // The file counts in seconds: 1.5 becomes 1500. Without a usable time the result is 0, which is
  // long over.
  const until = Math.round((finiteNumber(parked.until) ?? 0) * 1000);
  if (until <= now) return undefined;
  return {
    kind: text(parked.kind),
    reason: text(parked.reason).slice(0, MAX_REASON),
    errorType: text(parked.error_type),
    count: number(parked.count) || 1,
    until,
  };
}

/** The agent tries them again at once. True when one of them was parked. */
export function clearAgentParked(home: string, ids: readonly string[]): boolean {
  const parked = Object.entries(serversIn(home));
  const kept = parked.filter(([id]) => !ids.includes(id));
  // Nothing was removed, so the file stays untouched.
  if (kept.length === parked.length) return false;
  try {
    const path = parkedFile(home);
    const content = JSON.stringify({ version: 1, servers: Object.fromEntries(kept) }, undefined, 1);
    // With the last entry gone the whole file goes; `force` accepts that it may have vanished
    // meanwhile.
    if (kept.length === 0) rmSync(path, { force: true });
    else writeFileAtomicSync(path, content, { tmpPath: `${path}.${process.pid}.app.tmp` });
    return true;
  } catch {
    // A failed write gives the same answer as an id that wasn't parked.
    return false;
  }
}

export function describeAgentParked(parked: ParkedServer): string {
  const until = new Date(parked.until);
  const time = [until.getHours(), until.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
  // Line breaks become single spaces, so that "command\nnot found" still matches the patterns in
  // `causeOf`.
  const reason = parked.reason.replace(/\s+/g, ' ').trim();
  return t('{p0}已暂停自动重连，{p1} 后再试；改配置、重新登录或测试连接成功会立刻恢复。（原因：{p2}）', {
    p0: causeOf(parked, reason),
    p1: time,
    p2: reason.slice(0, MAX_SHOWN_REASON),
  });
}

/**
 * The first match wins, so the order runs from specific causes to general ones.
 */
function causeOf({ kind, errorType }: ParkedServer, reason: string): string {
  if (
    errorType === 'MCPOAuthClientRegistrationRequired' ||
    /dynamic client registration|Registration failed/i.test(reason)
  ) {
    return t(
      '这个服务不允许自动注册登录应用。要先到服务方申请一个 OAuth 应用，把 client_id（和 client_secret）填进这个连接器的配置，再点「登录」。',
    );
  }
  // For `An executable named "foo" is not provided by package "bar"` this gives program foo and
  // owner bar. Without a match both are undefined.
  const [, program, owner] =
    /An executable named ["'`]?([^\s"'`]+)["'`]? is not provided by package ["'`]?([^\s"'`]+)/i.exec(reason) ?? [];
  if (program && owner) {
    return t('启动命令写错了：包 {p0} 里没有叫 {p1} 的程序。把这个连接器删掉，再从连接器市场重新添加即可。', {
      p0: owner,
      p1: program,
    });
  }
  if (/command not found|ENOENT|No such file or directory|not recognized as/i.test(reason)) {
    return t('启动命令在这台电脑上找不到。请检查连接器配置里的命令，或先装好它需要的程序。');
  }
  // The word boundaries keep longer numbers such as 4013 from counting as 401.
  if (/\b40[13]\b|unauthori[sz]ed|forbidden/i.test(reason)) {
    return t('服务方拒绝了连接（账号或密钥无效 / 没有权限）。请检查凭据后重新登录或测试连接。');
  }
  // The kind decides only after the text has told nothing.
  return kind === 'exhausted'
    ? t('这个连接器一启动就退出了，多半是配置或版本不对。请检查配置，或删掉后从连接器市场重新添加。')
    : t('连不上这个连接器。');
}

// Recognises that the agent engine could not start, and why. Such failures set off the engine's repair, and people read
// that it is being repaired, or what keeps the system from starting it.

import { i18nKey, t } from '../texts/translate.ts';
import { classifyError, type ErrorKind } from './classify.ts';
import { splitIpcMessage } from './ipcMeta.ts';
import { messageOf } from './messageOf.ts';

export type StartFailureCause = 'blocked' | 'missing_files' | 'crash' | 'disk' | 'permission' | 'conflict';
/** What blocked the engine: a policy of Windows or of the company, a virus scanner, or something that doesn't say. */
export type BlockKind = 'app_control' | 'antivirus' | 'unknown';

export interface EngineStartFailure {
  readonly cause: StartFailureCause;
  /** The system's code, "UNKNOWN" when there is none. */
  readonly sysCode: string;
  readonly blockKind?: BlockKind;
  /** What people read instead of the general sentence. */
  readonly guidance?: string;
  readonly detail: string;
}

const REPAIRING = i18nKey('智能引擎启动失败，正在自动修复…');
/** Whoever says this asks for a repair without knowing more. */
export const ENGINE_NOT_STARTED = i18nKey('智能引擎没有启动成功。请重试；若反复出现，请重启应用或重新安装');
/** The engine runs, but lacks files that it needs for what people want. */
export const ENGINE_FILES_DAMAGED = i18nKey('智能引擎有文件缺失或损坏，正在自动修复，稍后请重试');
let isRepaired = false;

/** Whether somebody repairs the engine when it doesn't start. */
export function announceEngineRepairs(isThere: boolean): void {
  isRepaired = isThere;
}

/** What people read about such a failure. */
export const engineStartAdvice = ({ guidance }: EngineStartFailure): string =>
  guidance ?? t(isRepaired ? REPAIRING : ENGINE_NOT_STARTED);

const smartAppControlGuidance = i18nKey(
  '智能引擎被 Windows 的「智能应用控制」阻止，无法启动。请在「Windows 安全中心 → 应用和浏览器控制」里关闭智能应用控制，再重启应用。',
);
const guidances: Readonly<Record<BlockKind, string>> = {
  app_control: i18nKey(
    '智能引擎被这台电脑的应用控制策略阻止，无法启动。请联系管理员放行 {folder} 里的程序，然后重试。',
  ),
  antivirus: i18nKey(
    '智能引擎的程序文件被杀毒软件拦截或隔离，无法启动。请把 {folder} 加入杀毒软件的信任区，恢复被隔离的文件，然后重试。',
  ),
  unknown: i18nKey('系统或安全软件阻止了智能引擎启动。请把 {folder} 加入安全软件的信任区，然后重试。'),
};

/** What people should do when the system refuses to start the engine. `folder` is where its program files lie. */
export function blockedStartGuidance(kind: BlockKind, folder?: string, smartAppControl?: string): string {
  if (kind === 'app_control' && smartAppControl === 'on') return t(smartAppControlGuidance);
  return t(guidances[kind], { folder: folder ?? t('Quorvane 的安装文件夹') });
}

const guidanceKinds: readonly (readonly [text: string, kind: BlockKind])[] = [
  [smartAppControlGuidance, 'app_control'],
  ...(Object.keys(guidances) as BlockKind[]).map((kind) => [guidances[kind], kind] as const),
];

/** The engine layer writes these when the engine dies at its start. */
const crashMarkers = [
  i18nKey('quorvane-agent 启动失败 (退出码 {code}{p0})'),
  i18nKey('quorvane-agent 启动即退出（无错误码，可能是 stdin/stdout 协议不匹配）'),
  i18nKey('Quorvane 运行时启动失败，请重试；若反复出现，请重启应用'),
  i18nKey('Quorvane 运行时启动即退出，请重试；若反复出现，请重启应用'),
  i18nKey('Quorvane 运行时进程启动失败，请重试；若反复出现，请重启应用'),
];
const missingMarkers = [
  i18nKey('Quorvane Agent 运行时缺失，当前安装无法启动单聊。'),
  i18nKey('Quorvane 运行时缺失，当前安装无法启动单聊。'),
  i18nKey('Quorvane 运行时不可用，请重启应用或检查完整性后重试。'),
  i18nKey('Quorvane 运行时文件缺失或不可用，请重试或重启应用'),
  i18nKey('quorvane 可执行文件不可用。请重新安装应用，或运行 `pip install quorvane`。'),
];
const missingText = /PyInstaller.{0,40}win32.{0,80}not found|PyInstaller 发行版未构建/i;

const failedSpawn =
  /\bspawn(?:Sync)?(?:[ \t]+(?!(?:E[A-Z0-9]+|UNKNOWN)\b)(\S.{0,400}?))?[ \t]+(E[A-Z0-9]{2,}|UNKNOWN)\b/;
const engineProgram = /(?:^|[\\/])(?:quorvane(?:-agent)?|yelvo-api)(?:\.(?:exe|cmd|bat))?["']?$/i;
const engineWrapped = /quorvane-agent|Quorvane (?:Agent )?运行时|智能引擎/i;
const causesByCode: Readonly<Record<string, StartFailureCause>> = {
  UNKNOWN: 'blocked',
  ENOENT: 'missing_files',
  ENOTDIR: 'missing_files',
  EACCES: 'permission',
  EPERM: 'permission',
  ENOSPC: 'disk',
  EBUSY: 'conflict',
  ETXTBSY: 'conflict',
};

const blockTexts: readonly (readonly [sign: RegExp, kind: BlockKind])[] = [
  [
    /Device Guard|Application Control|应用控制|blocked by your organization|blocked by group policy|被组策略阻止|WinError (?:4551|1260)\b/i,
    'app_control',
  ],
  [/contains a virus|potentially unwanted software|包含病毒|潜在的垃圾软件|WinError 22[56]\b/i, 'antivirus'],
];

/** In this order; a function, since the kind of a block has its own table. */
const causeTexts: readonly (readonly [sign: (text: string) => boolean, cause: StartFailureCause])[] = [
  [says(/\bENOSPC\b|no space left|not enough (?:disk )?space|disk (?:is )?full|磁盘.{0,8}(?:空间不足|已满)/i), 'disk'],
  [(text) => blockKindIn(text) !== undefined, 'blocked'],
  [
    says(
      /\bspawn\b.*\bENOENT\b|command not found|is not recognized as an internal|不是内部或外部命令|cannot find the file specified|系统找不到指定的文件|error while loading shared libraries|No module named/i,
    ),
    'missing_files',
  ],
  [
    says(/(?:was|been|is) (?:blocked|quarantined)|security software|安全软件|杀毒软件|被.{0,12}(?:拦截|隔离)/i),
    'blocked',
  ],
  [
    says(
      /already (?:running|in use)|\b(?:EADDRINUSE|EBUSY|ETXTBSY)\b|used by another process|另一个?(?:程序|进程)正在使用|已在运行|端口.{0,8}占用/i,
    ),
    'conflict',
  ],
  [says(/\b(?:EACCES|EPERM)\b|access is denied|permission denied|拒绝访问|权限不足/i), 'permission'],
];

/** The engine did start, or would have: something else went wrong. */
const otherFailures: ReadonlySet<ErrorKind> = new Set<ErrorKind>([
  'quota',
  'auth',
  'model',
  'missing',
  'credential_reentry',
  'token_expired',
  'login_required',
  'rate_limited',
  'forbidden',
  'blocked',
  'server',
]);

function says(pattern: RegExp): (text: string) => boolean {
  return (text) => pattern.test(text);
}

/** Which kind of block a system's message speaks of. */
export function blockKindIn(text: string): BlockKind | undefined {
  return blockTexts.find(([sign]) => sign.test(text))?.[1];
}

/** Nothing when the failure is no failed start of the engine. Never throws. */
export function classifyEngineStartFailure(raw: unknown): EngineStartFailure | undefined {
  const message = messageOf(raw);
  if (message.trim() === '') return undefined;
  const { visible, source } = splitIpcMessage(message);
  const text = source === '' ? visible : `${visible}\n${source}`;
  const lowerCase = text.toLowerCase();
  const detail = visible.trim() === '' ? text : visible;
  const failure = (cause: StartFailureCause, sysCode = 'UNKNOWN'): EngineStartFailure => {
    const blockKind = cause === 'blocked' ? blockKindIn(text) : undefined;
    return { cause, sysCode, ...(blockKind && { blockKind }), detail };
  };

  const guidance = guidanceKinds.find(([marker]) => holdsLongestFragment(lowerCase, marker));
  if (guidance) return { ...failure('blocked'), blockKind: guidance[1], guidance: visible };

  if (holdsLongestFragment(lowerCase, ENGINE_FILES_DAMAGED)) return { ...failure('missing_files'), guidance: visible };

  const [, target = '', code] = failedSpawn.exec(text) ?? [];
  if (code && (target === '' || engineProgram.test(target) || engineWrapped.test(text))) {
    const cause = causesByCode[code] ?? 'crash';
    return failure(cause === 'crash' || code === 'UNKNOWN' ? refine(text, cause) : cause, code);
  }
  if (missingText.test(text) || missingMarkers.some((marker) => holdsMarker(lowerCase, marker))) {
    return failure('missing_files');
  }
  if ([REPAIRING, ENGINE_NOT_STARTED].some((said) => holdsLongestFragment(lowerCase, said))) return failure('crash');
  if (!crashMarkers.some((marker) => holdsMarker(lowerCase, marker))) return undefined;
  return otherFailures.has(classifyError(text).kind) ? undefined : failure(refine(text, 'crash'));
}

function refine(text: string, cause: StartFailureCause): StartFailureCause {
  return causeTexts.find(([sign]) => sign(text))?.[1] ?? cause;
}

/** The marker as written and as people see it, each as its fixed parts between placeholders. */
function fragments(marker: string): string[][] {
  return [marker, t(marker)].map((form) => form.toLowerCase().split(/\{\w+\}/));
}

function holdsMarker(lowerCase: string, marker: string): boolean {
  return fragments(marker).some((parts) => parts.every((part) => lowerCase.includes(part)));
}

/** Fragments under six characters could stand anywhere. */
function holdsLongestFragment(lowerCase: string, marker: string): boolean {
  return fragments(marker).some((parts) => {
    const longest = parts.reduce((best, part) => (part.length > best.length ? part : best));
    return longest.length >= 6 && lowerCase.includes(longest);
  });
}

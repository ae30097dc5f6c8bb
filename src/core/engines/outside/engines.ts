// The engines of others that the application can use. Nothing is started to make them: each is looked for when somebody
// wants to know how it is.

import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { promisify } from 'node:util';
import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { neutralFolder } from '../../../base/processes/neutralFolder.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ResolvedBrain } from '../../models/settings/brain.ts';
import { installedProgram } from '../installedProgram.ts';
import type { EngineProcessOptions } from '../session.ts';
import { ClaudeCodeEngineSession } from './claudeCodeSession.ts';
import { type HermesConfig, HermesEngineSession, pythonOf } from './hermesSession.ts';
import { requireAnthropic } from './messagesStream.ts';
import { OutsideEngine } from './outsideEngine.ts';
import { type RuzuRidaProgram, RuzuRidaSession } from './ruzuridaSession.ts';

const LOOK_UP_MS = 5000;
const run = promisify(execFile);
/** Ends well when the module is installed; nothing of it is run. */
const FIND_HERMES = 'import importlib.util, sys; sys.exit(importlib.util.find_spec("hermes_agent") is None)';

/** Stands for a command line that packaging left out. */
export const RUZURIDA_EXCLUDED_EXEC_PATH = '<excluded by packaging>';
/** The command of that name, wherever the system finds it. */
export const RUZURIDA_COMMAND = 'claude';

/** A tool that the application itself carries out. */
export interface HostTool {
  readonly name: string;
  handler(input: Loose): unknown;
}

/** Whoever has no model of their own talks with this one. */
type UsualBrain = () => Partial<ResolvedBrain>;

export interface RuzuRidaAdapterOptions extends Omit<RuzuRidaProgram, 'executable'> {
  /** "subprocess" is the only mode that works. */
  readonly mode?: 'subprocess' | 'sdk';
  /** Asked at every turn, since a download changes it. */
  readonly executablePath: () => string;
  readonly usualBrain: UsualBrain;
}

/** Its creation fails with this when the wanted mode doesn't exist. */
export class RuzuRidaUnavailableError extends CodedError {}

export class RuzuRidaAdapter extends OutsideEngine {
  readonly engineId = 'ruzurida';
  readonly displayName = 'RuzuRida';
  readonly capabilities = { tools: true };
  readonly #options: RuzuRidaAdapterOptions;
  #tools: readonly HostTool[] = [];
  /** Where the system finds the command; looked up when somebody first needs it, and at each look at the engine. */
  #command: Promise<string | undefined> | undefined;

  constructor(options: RuzuRidaAdapterOptions) {
    super();
    this.#options = options;
    if (options.mode !== 'sdk') return;
    const message = t('RuzuRida SDK 模式尚未实现。请使用 mode: "subprocess"；CLI 不可用时会自动走 HTTP 直连兜底。');
    throw new RuzuRidaUnavailableError('ENGINE_SDK_NOT_IMPLEMENTED', message);
  }

  /** It serves conversations all the same, without tools. */
  isExcludedByPackaging(): boolean {
    return this.#options.executablePath() === RUZURIDA_EXCLUDED_EXEC_PATH;
  }

  registerTool(tool: HostTool): void {
    this.#tools = [...this.#tools, tool];
  }

  getRegisteredTools(): readonly HostTool[] {
    return this.#tools;
  }

  override async shutdown(): Promise<void> {
    this.#tools = [];
    await super.shutdown();
  }

  protected open(options: EngineProcessOptions): RuzuRidaSession {
    return new RuzuRidaSession(options, { ...this.#options, executable: () => this.#executable() });
  }

  protected async lookUp(): Promise<string> {
    requireAnthropic(this.#options.usualBrain());
    this.#command = undefined;
    return (await this.#executable()) ? t('已就绪') : t('这台电脑上没有它的程序：可以对话，但不能用工具');
  }

  /** Nothing when it isn't there. */
  async #executable(): Promise<string | undefined> {
    if (this.isExcludedByPackaging()) return undefined;
    const path = this.#options.executablePath();
    if (path !== RUZURIDA_COMMAND) return existsSync(path) ? path : undefined;
    this.#command ??= installedProgram(path);
    return (await this.#command) && path;
  }
}

export class HermesEngine extends OutsideEngine {
  readonly engineId = 'hermes';
  readonly displayName = 'Hermes';
  readonly capabilities = { tools: false };
  readonly #config: HermesConfig;
  readonly #log: Log;

  constructor(config: HermesConfig, log: Log) {
    super();
    this.#config = config;
    this.#log = log;
  }

  protected open(options: EngineProcessOptions): HermesEngineSession {
    return new HermesEngineSession(options, this.#config, this.#log);
  }

  protected async lookUp(): Promise<string> {
    const { serverMode, endpoint } = this.#config;
    if (serverMode === 'remote' && endpoint) return t('使用远程服务器');
    const options = { timeout: LOOK_UP_MS, windowsHide: true, cwd: neutralFolder };
    await run(pythonOf(this.#config), ['-c', FIND_HERMES], options).catch(() => {
      throw new CodedError('ENGINE_MISSING', t('这台电脑上没有安装它'));
    });
    return t('已就绪');
  }
}

export class ClaudeCodeEngine extends OutsideEngine {
  readonly engineId = 'claude-code';
  readonly displayName = 'Claude Code';
  readonly capabilities = { tools: false };
  readonly #usualBrain: UsualBrain;
  readonly #log: Log;

  constructor(usualBrain: UsualBrain, log: Log) {
    super();
    this.#usualBrain = usualBrain;
    this.#log = log;
  }

  protected open(options: EngineProcessOptions): ClaudeCodeEngineSession {
    return new ClaudeCodeEngineSession(options, this.#log);
  }

  protected lookUp(): string {
    requireAnthropic(this.#usualBrain());
    return t('直接和 Anthropic 的模型对话，不能用工具');
  }
}

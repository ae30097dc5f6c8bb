// Runs one model at a time on this computer and offers it to chats. Who chose it there finds it running: after a restart of
// the computer, the next message starts it again.

import type { LocalModelOption } from '../../../agent/contract.ts';
import { CodedError } from '../../base/codedError.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { list, number, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { type OneAtATime, workQueue } from '../../base/workQueue.ts';
import type { LocalModelProgress } from '../../bridge/requests/localModel.ts';
import { type AgentCommandLine, type CliAnswer, failed, runCli } from './commandLine.ts';
import { answersAt, ensureLlamaRuntime, type HostRuntime, startLlamaServer } from './engine.ts';

export interface OfferedModel {
  readonly model: string;
  readonly baseUrl: string;
}

export interface LocalModelNeeds {
  readonly agent: AgentCommandLine;
  readonly agentHome: () => string;
  /** Nothing when this computer has no Python. */
  readonly findHost: () => Promise<HostRuntime | undefined>;
  /** The model as chats know it; nothing when none was ever started. */
  readonly offered: () => OfferedModel | undefined;
  readonly offer: (model: OfferedModel) => Promise<unknown>;
  readonly withdraw: () => Promise<unknown>;
}

type OnProgress = (progress: LocalModelProgress) => void;

const START_MS = 5 * 60_000;
const CHANGE_MS = 2 * 60_000;
/** Models have many gigabytes. */
const DOWNLOAD_MS = 12 * 3_600_000;

export class LocalModel {
  readonly #needs: LocalModelNeeds;
  readonly #oneAtATime: OneAtATime = workQueue();
  readonly #downloads = new Map<string, Promise<CliAnswer>>();
  /** Of the server that was started in this run. Later its port may be anybody's, who would read the chats. */
  #baseUrl = '';

  constructor(needs: LocalModelNeeds) {
    this.#needs = needs;
  }

  /** What is new is written down: never while a version changes. */
  look(what: '--status' | '--models', refresh: boolean): Promise<CliAnswer> {
    return refresh ? this.#oneAtATime(() => this.#run([what, '--refresh'], CHANGE_MS)) : this.#run([what], CHANGE_MS);
  }

  upgrade(version: string): Promise<CliAnswer> {
    return this.#oneAtATime(() => this.#run(version ? ['--upgrade', version] : ['--upgrade'], CHANGE_MS));
  }

  rollback(): Promise<CliAnswer> {
    return this.#oneAtATime(() => this.#run(['--rollback'], CHANGE_MS));
  }

  /** Chats that used the model get the one that was chosen before. */
  uninstall(): Promise<CliAnswer> {
    return this.#oneAtATime(async () => {
      const answer = await this.#run(['--uninstall'], CHANGE_MS);
      if (answer.ok && this.#needs.offered()) await this.#needs.withdraw();
      return answer;
    });
  }

  /** Who asks for the same model again waits for the same download. */
  download(id: string, onProgress: OnProgress): Promise<CliAnswer> {
    const running = this.#downloads.get(id);
    if (running) return running;
    const download = runCli(this.#needs.agent, ['--download', id], {
      timeoutMs: DOWNLOAD_MS,
      onProgress: ({ done, total }) => onProgress({ id, done: number(done), total: number(total) }),
    }).finally(() => this.#downloads.delete(id));
    this.#downloads.set(id, download);
    return download;
  }

  start(id: string, onProgress?: OnProgress): Promise<CliAnswer> {
    return this.#oneAtATime(() => this.#start(id, onProgress));
  }

  stop(): Promise<CliAnswer> {
    return this.#oneAtATime(() => {
      this.#baseUrl = '';
      return this.#run(['--stop'], CHANGE_MS);
    });
  }

  /** Before a turn with this model. Fails with a sentence for people. */
  async readyForTurn(): Promise<void> {
    if (await this.#answers()) return;
    const { error, ok } = await this.#oneAtATime(async () => {
      // Another chat may have started it meanwhile: a second start would end that one's answer.
      if (await this.#answers()) return { ok: true };
      return this.#start(this.#needs.offered()?.model ?? '');
    });
    if (ok) return;
    const reason = userFacingError(error, t('智脑操作失败'));
    throw new CodedError('LOCAL_MODEL_DOWN', t('本机模型没有启动：{reason}', { reason }));
  }

  async #answers(): Promise<boolean> {
    return this.#baseUrl !== '' && this.#needs.offered()?.baseUrl === this.#baseUrl && answersAt(this.#baseUrl);
  }

  async #start(id: string, onProgress?: OnProgress): Promise<CliAnswer> {
    const answer = await this.#startServer(id, onProgress);
    const baseUrl = text(answer.base_url);
    if (!answer.ok || !baseUrl) return answer;
    await this.#needs.offer({ model: id, baseUrl });
    this.#baseUrl = baseUrl;
    return answer;
  }

  async #startServer(id: string, onProgress?: OnProgress): Promise<CliAnswer> {
    const { agentHome, findHost } = this.#needs;
    const answer = await this.#run(['--start', id], START_MS);
    if (answer.ok || answer.code !== 'engine_missing') return answer;
    const host = await findHost();
    const engine = await ensureLlamaRuntime(host, (line) => onProgress?.({ id, line }));
    if (!host || !engine.ok) return engine;

    const { models } = await this.#run(['--models'], CHANGE_MS);
    const model = list(models)
      .map(record)
      .find((one) => one.id === id);
    if (!text(model?.path) || model?.downloaded !== true) return failed(t('模型 {id} 还没下载', { id }));
    // A second server would keep its memory, out of everybody's reach.
    const stopped = await this.#run(['--stop'], CHANGE_MS);
    if (!stopped.ok) return stopped;
    const { context_size, path } = model;
    return startLlamaServer(agentHome(), host, { id, path: text(path), contextSize: number(context_size) });
  }

  #run(args: readonly [LocalModelOption, ...string[]], timeoutMs: number): Promise<CliAnswer> {
    return runCli(this.#needs.agent, args, { timeoutMs });
  }
}

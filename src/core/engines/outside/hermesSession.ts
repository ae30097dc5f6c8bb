// Sessions with the Hermes agent, a Python program: text goes in, text comes out. With a remote server the same turn is sent
// there instead.

import { CodedError } from '../../../base/codedError.ts';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import { t } from '../../../base/texts/translate.ts';
import { isLocalOrPrivateHost } from '../../models/catalog/addresses.ts';
import { humanizeStreamError } from '../errorTexts.ts';
import type { EngineProcessOptions } from '../session.ts';
import { humanizeClaudeFetchError } from './messagesStream.ts';
import { OutsideSession, type OutsideTurn } from './outsideSession.ts';
import { runTurnProgram } from './turnProcess.ts';

/** What people set for the engine; the model settings of the application stand in for what is absent. */
export interface HermesConfig {
  readonly serverMode?: string;
  /** Of a remote server. */
  readonly endpoint?: string;
  readonly pythonPath?: string;
  readonly model?: string;
  readonly apiKey?: string;
}

/**
 * An empty path counts as absent too, so clearing the setting brings the default name back.
 */
export const pythonOf = ({ pythonPath }: HermesConfig, platform: NodeJS.Platform = process.platform): string =>
  pythonPath || (platform === 'win32' ? 'python' : 'python3');

export class HermesEngineSession extends OutsideSession {
  readonly engineId = 'hermes';
  readonly #config: HermesConfig;

  constructor(options: EngineProcessOptions, config: HermesConfig, log: Log) {
    super(options, log);
    this.#config = config;
  }

  protected async answer(content: string, turn: OutsideTurn): Promise<void> {
    const { serverMode, endpoint } = this.#config;
    // Remote mode without an endpoint falls back to the program. In other modes an endpoint still
    // counts: the program gets it as HERMES_ENDPOINT.
    if (serverMode === 'remote' && endpoint) await this.#askServer(endpoint, content, turn);
    else await this.#runProgram(content, turn);
    // Trimmed only when the answer is whole, since a space at the end of one piece may stand
    // between two words. Tokens already emitted keep theirs.
    turn.reply = turn.reply.trim();
  }

  async #runProgram(content: string, turn: OutsideTurn): Promise<void> {
    const { endpoint } = this.#config;
    const { model, apiKey, system } = this.#request;
    const decode = createChunkDecoder();
    const { code, signal, errorOutput } = await runTurnProgram({
      command: pythonOf(this.#config),
      args: [
        ...['-m', 'hermes_agent', '--model', model, '--prompt', content, '--output-format', 'json'],
        ...(system ? ['--system', system] : []),
      ],
      env: {
        ...(apiKey && { HERMES_API_KEY: apiKey }),
        ...(endpoint && { HERMES_ENDPOINT: endpoint }),
        PYTHONUTF8: '1',
        PYTHONIOENCODING: 'utf-8',
      },
      cwd: this.options.workingDirectory,
      signal: turn.signal,
      onOutput: (chunk) => this.say(turn, decode(chunk)),
    }).catch((error) => {
      if (error instanceof CodedError) throw error;
      // The whole message travels as one argument, and systems limit the length of those, so one
      // that is too long fails before the program starts.
      const message =
        record(error).code === 'E2BIG' || record(error).code === 'ENAMETOOLONG'
          ? t('这段对话太长，hermes-agent 收不下，请新开一个对话')
          : t('无法启动 hermes-agent: {p0}', { p0: messageOf(error) });
      // OutsideSession counts SPAWN_ERROR among its lasting codes, so the error event calls it not
      // recoverable.
      throw new CodedError('SPAWN_ERROR', message, { cause: error });
    });
    const complaint = errorOutput.trim();
    // A code of 0 is not enough: if the program printed no reply but did complain, the turn fails.
    // When both are empty it succeeds with an empty reply, and warnings beside a real reply are
    // ignored.
    if (code === 0 && (turn.reply.trim() || !complaint)) return;
    // A killed process has a signal instead of an exit code, so the signal is looked at first.
    const ending = signal
      ? t('hermes-agent 被信号终止: {signal}', { signal })
      : t('hermes-agent 退出码: {code}', { code });
    throw new CodedError('PROCESS_EXIT', complaint || ending);
  }

  /** The server answers with text, as it comes, or with a record that has the whole. */
  async #askServer(endpoint: string, content: string, turn: OutsideTurn): Promise<void> {
    const { model, apiKey, system } = this.#request;
    const address = URL.parse(endpoint);
    // An address that can't be parsed is null here and is refused as well. Plain http passes just
    // for local or private hosts, as the key and the text would travel unencrypted.
    if (address?.protocol !== 'https:' && !(address?.protocol === 'http:' && isLocalOrPrivateHost(address.hostname))) {
      throw new CodedError('BAD_ADDRESS', t('Hermes 服务器的地址必须以 https 开头'));
    }
    const response = await systemFetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
      body: JSON.stringify({ model, prompt: content, ...(system && { system }) }),
      // A key must not follow to another address.
      redirect: 'manual',
      signal: turn.signal,
    }).catch(connectionLost);
    // A redirect ends here too: it is not followed, and its 3xx status is not ok.
    if (!response.ok) {
      const detail = (await response.text().catch(connectionLost)).slice(0, 300);
      throw new CodedError('SERVER_REFUSED', humanizeStreamError(`HTTP ${response.status}: ${detail}`));
    }
    if (response.headers.get('content-type')?.includes('application/json')) {
      const answer = record(await response.json().catch(connectionLost));
      const reply = replyIn(answer);
      // A reply wins over an error in the same record. With `{ error: 'No credits' }` there is no
      // reply, so the turn fails with that text.
      if (!reply && answer.error) throw new CodedError('SERVER_REFUSED', humanizeStreamError(messageOf(answer.error)));
      this.say(turn, reply);
      return;
    }
    const decoder = new TextDecoder();
    try {
      // The decoder holds back an unfinished character: when the three bytes of 你 arrive as two
      // and one, the first call gives an empty string, which `say` ignores, and the second gives
      // the character.
      for await (const chunk of response.body ?? []) this.say(turn, decoder.decode(chunk, { stream: true }));
    } catch (error) {
      // A stop by the user lands here as well; sendMessage then throws TURN_STOPPED in place of
      // this error.
      connectionLost(error);
    }
  }

  /**
   * Worked out anew for each turn. An empty setting counts as absent, hence `||` and not `??`.
   */
  get #request() {
    const { brain = {} } = this.options;
    return {
      model: this.#config.model || brain.model || '',
      apiKey: this.#config.apiKey || brain.apiKey,
      system: this.systemPrompt,
    };
  }
}

function connectionLost(error: unknown): never {
  throw new CodedError('SERVER_UNREACHABLE', humanizeClaudeFetchError(error), { cause: error });
}

/**
 * The first field with text wins: an empty `output` beside a `text` of 'Hello' gives 'Hello'.
 */
const replyIn = ({ output, text: said, message }: Loose): string => text(output) || text(said) || text(message);

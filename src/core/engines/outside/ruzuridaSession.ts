// A conversation with the RuzuRida engine: each turn runs a coding agent's command line, which prints JSON lines. When that
// can't run or breaks down, the turn goes straight to the model, and the later turns of the session with it.

import type { Writable } from 'node:stream';
import { inProductWords } from '../../../base/brand/engineWords.ts';
import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { finiteNumber, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { humanizeExit, humanizeStreamError } from '../errorTexts.ts';
import type { Frame } from '../protocol/frames.ts';
import { FrameReader, frameLine } from '../protocol/lines.ts';
import { mapPermissionRequestPayload } from '../protocol/permissionRequest.ts';
import { mapToolResultPayload, mapToolUsePayload } from '../protocol/toolCalls.ts';
import type { EngineProcessOptions } from '../session.ts';
import { requireAnthropic, streamMessages, tokenCounts } from './messagesStream.ts';
import { OutsideSession, type OutsideTurn } from './outsideSession.ts';
import { buildEmptyStderrDiag, isSandboxBridgeFailure, stripInspectorNoise } from './ruzuridaFailures.ts';
import { type Command, ruzuridaCommand, ruzuridaTurn, ruzuridaVariables } from './ruzuridaLaunch.ts';
import { runTurnProgram, type TurnProgramEnd } from './turnProcess.ts';

const MAX_MIRROR = 16_384;
const LINGER_MS = 10_000;

export interface RuzuRidaProgram {
  /** Nothing when there is none that may run: then every turn goes to the model. */
  readonly executable: () => Promise<string | undefined>;
  /** The Node that runs it when it is a script. */
  readonly scriptRuntime: () => Promise<string | undefined>;
  /** Its questions about tools are answered; otherwise it does only what needs no permission. */
  readonly answersQuestions: boolean;
  /** It may stay this long when it has given its result; then it is ended, and the result counts. */
  readonly lingerMs?: number;
  readonly log: Log;
}

/** What the program of one turn has said. */
interface Heard {
  readonly started: Command;
  /** The beginning of its output. */
  mirror: string;
  sawResult: boolean;
  /** It reported an error; the turn goes on until it ends. */
  error: string;
  input: Writable | undefined;
  /** Ends it. */
  readonly stop: AbortController;
}

export class RuzuRidaSession extends OutsideSession {
  readonly engineId = 'ruzurida';
  readonly #program: RuzuRidaProgram;
  readonly #questions = new Map<string, (approved: boolean) => void>();
  #goesDirectly = false;

  constructor(options: EngineProcessOptions, program: RuzuRidaProgram) {
    super(options, program.log);
    this.#program = program;
  }

  protected override stoppedMessage(): string {
    return t('请求已停止（用户取消本回合）');
  }

  override respondToPermission(requestId: string, approved: boolean): boolean {
    const answer = this.#questions.get(requestId);
    if (!answer) return false;
    this.#questions.delete(requestId);
    answer(approved);
    return true;
  }

  override cancel(): void {
    this.#questions.clear();
    super.cancel();
  }

  protected async answer(content: string, turn: OutsideTurn): Promise<void> {
    const executable = this.#goesDirectly ? undefined : await this.#program.executable();
    if (!executable) return this.#speakDirectly(content, turn);
    requireAnthropic(this.options.brain ?? {});
    const { heard, end } = await this.#runProgram(executable, content, turn);
    if (turn.signal.aborted) return;
    const fallback = this.#judge(heard, end, turn);
    if (!fallback) return;
    this.emit('warning', fallback);
    this.#goesDirectly = true;
    // What was said before the breakdown stays on the screen.
    if (turn.reply) this.say(turn, '\n\n');
    await this.#speakDirectly(content, turn);
  }

  async #runProgram(executable: string, content: string, turn: OutsideTurn) {
    const { answersQuestions } = this.#program;
    try {
      return await this.#runOnce(executable, content, turn, answersQuestions);
    } catch (error) {
      if (error instanceof CodedError || turn.signal.aborted) throw error;
      const { code } = record(error);
      if (answersQuestions && (code === 'ENOENT' || code === 'EACCES')) {
        const message = t('AI 运行时标准模式不可用，已自动切换为兼容模式。');
        this.emit('warning', { code: 'SUBPROCESS_BIDIRECTIONAL_SPAWN_FAILED_FALLBACK', message });
        return await this.#runOnce(executable, content, turn, false).catch(startFailed);
      }
      return startFailed(error);
    }
  }

  async #runOnce(executable: string, content: string, turn: OutsideTurn, answersQuestions: boolean) {
    const { brain = {}, workingDirectory } = this.options;
    const { args, input } = ruzuridaTurn(content, this.systemPrompt, brain.model, answersQuestions);
    const started = ruzuridaCommand(executable, args, await this.#program.scriptRuntime());
    const heard: Heard = {
      started,
      mirror: '',
      sawResult: false,
      error: '',
      input: undefined,
      stop: new AbortController(),
    };
    const reader = new FrameReader((line) => this.#hear(line, heard, turn), this.log);
    const end = await runTurnProgram({
      ...started,
      env: ruzuridaVariables(brain),
      cwd: workingDirectory,
      signal: AbortSignal.any([turn.signal, heard.stop.signal]),
      onOutput: (chunk) => {
        if (heard.mirror.length < MAX_MIRROR) heard.mirror += chunk.toString();
        reader.read(chunk);
      },
      onStart: (stream) => {
        if (!answersQuestions) return void stream.end(input);
        // It stays open for answers until the result is there.
        heard.input = stream;
        stream.write(input);
      },
    }).finally(() => {
      // A stopped turn has none left, and the next one may have asked already.
      if (!turn.signal.aborted) this.#questions.clear();
    });
    // The last line may have no end.
    reader.read(Buffer.from('\n'));
    return { heard, end: heard.stop.signal.aborted ? { ...end, code: 0 } : end };
  }

  #hear(line: Frame, heard: Heard, turn: OutsideTurn): void {
    if (turn.signal.aborted) return;
    if (line.type === 'assistant' || line.type === 'user') {
      for (const part of list(record(line.message).content)) this.#hearPart(record(part), turn);
    } else if (line.type === 'control_request') {
      this.#ask(line, heard, turn);
    } else if (line.type === 'error') {
      heard.error ||= text(record(line.error).message) || text(line.error) || text(line.message);
    } else if (line.type === 'result') {
      this.#hearResult(line, heard, turn);
    }
  }

  /** The parts of messages are those of the Messages API. */
  #hearPart(part: Loose, turn: OutsideTurn): void {
    if (part.type === 'text') {
      this.say(turn, inProductWords(text(part.text)));
    } else if (part.type === 'tool_use') {
      const call = mapToolUsePayload({ tool_use_id: part.id, tool_name: part.name, tool_input: part.input });
      if (!turn.toolsUsed.includes(call.toolName)) turn.toolsUsed.push(call.toolName);
      this.during(turn, 'calling_tool');
      this.emit('toolUse', call);
    } else if (part.type === 'tool_result') {
      const { tool_use_id, content: output, is_error } = part;
      this.emit('toolResult', mapToolResultPayload({ tool_use_id, output, is_error }));
      this.during(turn, 'thinking');
    }
  }

  #hearResult(line: Loose, heard: Heard, turn: OutsideTurn): void {
    const { result, is_error: isError, duration_ms: durationMs, usage } = line;
    if (isError === true) heard.error ||= text(result) || t('AI 运行时处理出错，请重试；若反复出现，请重启应用');
    // Nothing was said on the way.
    else if (!turn.reply) this.say(turn, inProductWords(text(result)));
    Object.assign(turn, tokenCounts(usage));
    turn.durationMs = finiteNumber(durationMs);
    if (heard.sawResult) return;
    heard.sawResult = true;
    heard.input?.end();
    setTimeout(() => heard.stop.abort(), this.#program.lingerMs ?? LINGER_MS).unref();
  }

  #ask(line: Loose, heard: Heard, turn: OutsideTurn): void {
    const requestId = text(line.request_id);
    const { tool_name, input = {}, description } = record(line.request);
    if (!requestId || !heard.input) return;
    this.#questions.set(requestId, (approved) => {
      this.during(turn, 'thinking');
      if (!heard.input?.writable) return;
      const refusal = t('用户或审批策略拒绝执行该工具调用');
      const response = approved ? { behavior: 'allow', updatedInput: input } : { behavior: 'deny', message: refusal };
      const answer = { request_id: requestId, subtype: 'success', response };
      heard.input.write(frameLine({ type: 'control_response', response: answer }));
    });
    this.during(turn, 'waiting_for_permission');
    const request = { request_id: requestId, tool_name, tool_input: input, reason: description };
    this.emit('permissionRequest', mapPermissionRequestPayload(request));
  }

  /** Gives the warning with which the turn goes on without the program; fails when that would not help. */
  #judge(heard: Heard, { code, errorOutput }: TurnProgramEnd, turn: OutsideTurn) {
    if (code === null) throw new CodedError('PROCESS_SIGNALLED', t('AI 运行时意外中断，请重试'));
    const complaint = stripInspectorNoise(errorOutput);
    if (code === 0) {
      if (heard.error && !turn.reply) throw new CodedError('CLI_STREAM_ERROR', humanizeStreamError(heard.error));
      return undefined;
    }
    const isSandbox = heard.error
      ? isSandboxBridgeFailure(heard.error)
      : isSandboxBridgeFailure(complaint) || isSandboxBridgeFailure(heard.mirror);
    if (isSandbox) {
      const broken = t('AI 运行时沙盒环境无法启动或已失联。');
      const later = t('已自动切换为直连模式保住本轮对话；本会话后续消息也将走直连模式，重启应用可恢复。');
      return { code: 'CLI_SANDBOX_BRIDGE_FALLBACK_HTTP', message: broken + later };
    }
    // Its key or its limit would be the same without the program.
    if (heard.error) throw new CodedError('CLI_STREAM_ERROR', humanizeStreamError(heard.error));
    if (!complaint && !heard.mirror.trim() && !heard.sawResult) {
      const message = t('AI 运行时异常退出，已自动切换为直连模式。');
      return { code: 'CLI_SILENT_EXIT_FALLBACK_HTTP', message };
    }
    const detail = complaint || buildEmptyStderrDiag(code, heard.mirror, heard.started);
    this.log.warn(this.engineId, 'The command line failed', { code, detail: detail.slice(-2000) });
    throw new CodedError('PROCESS_EXIT', humanizeExit(detail, t('AI 运行时意外中断，请重试')));
  }

  #speakDirectly(content: string, turn: OutsideTurn): Promise<void> {
    const { brain = {} } = this.options;
    return streamMessages(
      { brain, system: this.systemPrompt, messages: [{ role: 'user', content }], signal: turn.signal },
      {
        onText: (said) => this.say(turn, inProductWords(said)),
        onTokens: (counts) => Object.assign(turn, counts),
      },
    );
  }
}

function startFailed(error: unknown): never {
  if (error instanceof CodedError) throw error;
  throw new CodedError('SPAWN_ERROR', t('AI 运行时启动失败，请检查模型配置或重启应用'), { cause: error });
}

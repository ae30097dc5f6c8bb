// An employee may hand in its work while a command that it started still writes the files. It is then asked to wait for that, a
// few times at most; what still runs in the end is said with the work.

import { t } from '../../../base/texts/translate.ts';
import { isShellTool } from '../../../core/approvals/toolNames.ts';
import type { ToolCallRecord } from '../../conversations/transcripts/utterance.ts';

const MAX_NUDGES = 3;

/** Commands that the session has started since then, in milliseconds since 1970, and that still run. */
export type RunningCommands = (sessionId: string, since: number) => readonly string[];

export class NodeBackgroundWait {
  readonly #running: () => readonly string[];
  #nudges = 0;
  /** How many calls there were at the last nudge. */
  #callsThen = 0;
  /** Follows the work as it is: it brings its own empty line. */
  note = '';

  constructor(running: () => readonly string[]) {
    this.#running = running;
  }

  /** What the employee is told to go on with. Nothing when its work can be taken. */
  nudge(calls: readonly Pick<ToolCallRecord, 'toolName'>[]): string | undefined {
    const running = this.#running();
    const values = { list: running.map((command) => `\`${command}\``).join(t('、')) };
    const hasWaited =
      this.#nudges === 0 ||
      calls.slice(this.#callsThen).some(({ toolName }) => toolName === 'process' || isShellTool(toolName));
    if (running.length > 0 && hasWaited && this.#nudges < MAX_NUDGES) {
      this.#nudges += 1;
      this.#callsThen = calls.length;
      return t(
        '这一步放到后台的进程还在运行：{list}。它们的产物可能还没生成完。先等它们结束、确认结果，再给出这一步的完整交付；如果它本来就是要一直开着的服务、不需要等，直接交付并说明。',
        values,
      );
    }
    this.note =
      running.length > 0 ? `\n\n${t('（这一步结束时后台进程仍在运行，相关产物可能还没生成完：{list}）', values)}` : '';
    return undefined;
  }
}

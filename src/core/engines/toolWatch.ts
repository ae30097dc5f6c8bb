// Watches the tools of one user's turn for two things that the user should know: the agent goes round in circles, or a
// tool waits for an approval that nobody was asked for.

import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { detectApprovalRequiredText, toolInputDigest, toolLoopFingerprint } from './protocol/toolCalls.ts';
import type { SessionEmitter } from './sessionEvents.ts';

/** Paging and polling stay below it. */
const SAME_RESULTS = 8;

/** Watches until the returned function is called. Turns that the agent starts by itself are passed over. */
export function watchTools(session: SessionEmitter, log: Log): () => void {
  const calls = new Map<string, { readonly name: string; readonly inputDigest: string }>();
  let repeated = { fingerprint: '', count: 0 };
  let wasAsked = false;
  let wasHinted = false;

  const watches = [
    session.on('toolUse', ({ toolUseId, toolName, toolInput, autonomous }) => {
      if (!autonomous) calls.set(toolUseId, { name: toolName, inputDigest: toolInputDigest(toolInput) });
    }),
    session.on('permissionRequest', ({ autonomous }) => {
      wasAsked ||= !autonomous;
    }),
    session.on('toolResult', ({ autonomous, ...result }) => {
      if (autonomous) return;
      const call = calls.get(result.toolUseId);
      if (call) {
        const fingerprint = `${call.name}:${toolLoopFingerprint(call.inputDigest, result)}`;
        repeated = { fingerprint, count: repeated.fingerprint === fingerprint ? repeated.count + 1 : 1 };
        if (repeated.count === SAME_RESULTS) warnOfLoop(call.name);
      }
      if (wasAsked || wasHinted || !detectApprovalRequiredText(result.output)) return;
      wasHinted = true;
      const { toolUseId } = result;
      session.emit('runtimeEvent', present({ kind: 'approval-required-hint', toolUseId, toolName: call?.name }));
    }),
  ];

  function warnOfLoop(tool: string): void {
    log.warn(session.engineId, `[${session.engineId}] 工具空转`, { tool, count: SAME_RESULTS });
    session.emit('warning', {
      code: 'TOOL_LOOP_SUSPECTED',
      message: t('AI 已经连续 {p0} 次用「{p1}」拿到相同结果，多半卡住了 —— 可以点停止，换种说法再让它试。', {
        p0: SAME_RESULTS,
        p1: tool,
      }),
    });
  }

  return () => {
    for (const end of watches) end();
  };
}

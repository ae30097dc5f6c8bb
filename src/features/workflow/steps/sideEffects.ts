// Writes to outside systems happen once, whatever is tried again. Each is noted before it begins: what was begun and has no
// end may have been written or not, and only a person can find out.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { CodedError } from '../../../base/codedError.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { nameOf } from '../document/definition.ts';
import { VAR_REF } from '../document/variables.ts';
import type { SideEffectLedger, SideEffectRecord } from '../engine/executors.ts';
import { valueText } from './interpolate.ts';
import { executeNode } from './kinds.ts';
import type { Step } from './stepContext.ts';

const MAX_ERROR_CHARS = 2000;

/** Ends with the process, for hosts that have no shared memory. */
export class MemorySideEffectLedger implements SideEffectLedger {
  readonly #records = new Map<string, SideEffectRecord>();

  get(effectKey: string): SideEffectRecord | undefined {
    return this.#records.get(effectKey);
  }

  put(record: SideEffectRecord): void {
    this.#records.set(record.effectKey, { ...record });
  }
}

/** The same write in two runs at once: the second waits to learn what became of the first. */
const underWay = new Map<string, Promise<unknown>>();

export async function executeNodeOnce(step: Step): Promise<unknown> {
  const { live, node } = step;
  const ledger = live.home.configuration.sideEffectLedger;
  const template = node.config?.sideEffect?.businessKey;
  if (!template || !ledger) return await executeNode(step);
  const businessKey = businessKeyOf(step, String(template));
  const scope = live.workflow.authority?.processId ?? live.workflow.id;
  const effectKey = sha256Hex(canonicalJson([scope, node.id, businessKey]));
  for (let before = underWay.get(effectKey); before; before = underWay.get(effectKey)) {
    await untilAborted(before, live.signal);
  }
  const write = writeOnce({ ...step, idempotencyKey: effectKey }, ledger, { effectKey, scope, businessKey });
  const ended = write.catch(() => {});
  underWay.set(effectKey, ended);
  try {
    return await write;
  } finally {
    underWay.delete(effectKey);
  }
}

/** A key with a gap, or one that was cut, would be the same for every order. */
function businessKeyOf({ live, node }: Step, template: string): string {
  let hasGap = false;
  const whole = (name: string) => {
    const value = valueText(live.variables, name, Number.POSITIVE_INFINITY) ?? '';
    hasGap ||= value.trim() === '';
    return value;
  };
  const key = template.replace(VAR_REF, (_, name: string) => whole(name)).trim();
  if (!hasGap && key !== '') return key;
  throw new CodedError(
    'BUSINESS_KEY_INCOMPLETE',
    t('「{p0}」没有执行：写入标识「{p1}」里的变量还没有值，无法防止重复写入', { p0: nameOf(node), p1: template }),
  );
}

async function writeOnce(
  step: Step,
  ledger: SideEffectLedger,
  { effectKey, scope, businessKey }: { effectKey: string; scope: string; businessKey: string },
): Promise<unknown> {
  const { live, node } = step;
  const tell = (action: 'executed' | 'reused' | 'unknown') =>
    live.emit('node:side_effect', { node, effectKey, businessKey, action });
  const known = await ledger.get(effectKey);
  if (known?.status === 'succeeded') {
    tell('reused');
    return known.receipt;
  }
  if (known?.status === 'started') {
    tell('unknown');
    throw new CodedError(
      'SIDE_EFFECT_UNKNOWN',
      t(
        '「{p0}」上次对外写操作（{p1}）执行到一半就中断了，结果未知。请到对方系统核对是否已经写入，确认后再继续，避免重复写。',
        { p0: nameOf(node), p1: businessKey },
      ),
    );
  }
  const entry = { effectKey, workflowId: scope, nodeId: node.id, businessKey, runId: live.run.id };
  const note = (more: Pick<SideEffectRecord, 'status' | 'receipt' | 'error'>) =>
    ledger.put({ ...entry, ...more, updatedAt: Date.now() });
  await note({ status: 'started' });
  let receipt: unknown;
  try {
    receipt = await executeNode(step);
  } catch (error) {
    // Stopped in the middle: nobody knows whether it was written.
    if (!live.signal.aborted) await note({ status: 'failed', error: messageOf(error).slice(0, MAX_ERROR_CHARS) });
    throw error;
  }
  await note({ status: 'succeeded', receipt });
  tell('executed');
  return receipt;
}

// Undoes what a step has just done to the files of its run, before it is done anew, and says so in the run's transcript.

import { type I18nMsg, i18nMsg } from '../../../base/texts/messages.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import type { NodeAttempt } from './attempt.ts';
import { type Restored, restoreManifest } from './restore.ts';
import type { RunGovernance } from './runGovernance.ts';

/**
 * Caps each list of paths on its own, and a cut list shows no sign of it. The number of restored
 * files is not capped.
 */
const NAMED_FILES = 10;

/** The attempt is over then. */
export async function takeBackAttempt(governance: RunGovernance, attempt: NodeAttempt): Promise<void> {
  // Finishing gives the manifest that the restore works from. Without one, no file is touched and
  // nothing is said.
  const manifest = await governance.finish(attempt);
  if (!manifest) return;
  // The restore runs while the arguments are evaluated, so the files have been dealt with before
  // the transcript speaks of them.
  const lines = restoredLines(attempt.node, await restoreManifest(manifest, governance.needs.runDir()));
  if (lines.length > 0) governance.say(attempt.node.id, ...lines);
}

function restoredLines(node: WorkflowNode, { restored, unattributed, unrestorable }: Restored): I18nMsg[] {
  const outside = unrestorable.filter(({ reason }) => reason === 'outside_root');
  const tooLarge = unrestorable.filter(({ reason }) => reason !== 'outside_root');
  // Only when all three lists are empty is there nothing to say. With 0 restored and 2
  // unattributed files, the first line still appears and reports 0.
  if (restored.length + unattributed.length + unrestorable.length === 0) return [];
  const named = (paths: readonly string[]) => ({ files: paths.slice(0, NAMED_FILES).join('、') });
  const pathsOf = (entries: Restored['unrestorable']) => named(entries.map(({ path }) => path));
  return [
    i18nMsg('已撤回「{node}」上一次的 {n} 处文件改动', { node: nameOf(node), n: restored.length }),
    ...(unattributed.length > 0 ? [i18nMsg('分不清是不是这一步写的、没动：{files}', named(unattributed))] : []),
    ...(outside.length > 0 ? [i18nMsg('写在运行目录外、没法撤回：{files}', pathsOf(outside))] : []),
    ...(tooLarge.length > 0 ? [i18nMsg('文件太大或超过快照总量、没法撤回：{files}', pathsOf(tooLarge))] : []),
  ];
}

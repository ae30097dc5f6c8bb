// What the replies of a chat have written, as far as they have been read; the last changed first.

import type { FileChange, ToolCall, Utterance } from '../bridge.ts';
import { changeOf } from './toolWords.ts';

export interface ChangedFile {
  readonly path: string;
  readonly changes: readonly FileChange[];
}

export function changedFilesIn(utterances: readonly Utterance[]): readonly ChangedFile[] {
  const changes = utterances.flatMap(({ toolCalls = [] }) =>
    toolCalls.filter(({ denied, isError }) => !denied && !isError).flatMap(changesOf),
  );
  const byPath = Map.groupBy(changes.reverse(), ({ path }) => path);
  return [...byPath].map(([path, ofFile]) => ({ path, changes: ofFile.reverse() }));
}

function changesOf(call: ToolCall): readonly FileChange[] {
  const { fileChanges, toolInput: { path } = {} } = call;
  const diff = changeOf(call);
  return fileChanges ?? (typeof path === 'string' && diff ? [{ path, diff }] : []);
}

// What a tool call is about: the commands, paths and other values found in its arguments.

import type { CommandAnalysis } from '../command/analyze.ts';

export type SubjectCategory = 'command' | 'path' | 'sql' | 'other';

export interface ToolSubject {
  readonly category: SubjectCategory;
  readonly text: string;
  /** Of commands only. */
  readonly analysis?: CommandAnalysis;
}

export function extractSubjects(_toolName: string, _toolInput: unknown): ToolSubject[] {
  return [];
}

/** The line that approval cards and the audit trail show. */
export function describeToolInput(_toolName: string, toolInput: unknown): string {
  return JSON.stringify(toolInput ?? {});
}

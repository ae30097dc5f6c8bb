// A document in YAML that says how several employees work together:
//
//     mode: parallel        one after the other ("sequential") when it says nothing
//     steps:
//       - goal: Look for prices
//         name: Prices      the rest is optional
//         role: A buyer
//         model: provider/model
//         toolsets: [file]

import { parse } from 'yaml';
import { isRecord, list, record, text } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import type { Task } from './task.ts';

export interface Team {
  readonly mode: 'sequential' | 'parallel';
  readonly tasks: readonly Task[];
}

const NOT_YAML = i18nKey('协作文档不是有效的 YAML，请检查缩进和引号');
const NO_STEPS = i18nKey('协作文档里没有步骤，请在 steps 下面写至少一步');
const NO_GOAL = i18nKey('协作文档里有一步没有写目标（goal）');
const BAD_MODE = i18nKey('协作方式（mode）只能是 sequential 或 parallel');

/** Or what is wrong with it: source texts. */
export function readTeam(document: string): Team | { readonly errors: readonly string[] } {
  let content: unknown;
  try {
    content = parse(document, { logLevel: 'error' });
  } catch {
    return { errors: [NOT_YAML] };
  }
  if (!isRecord(content)) return { errors: [NOT_YAML] };
  const mode = content.mode ?? 'sequential';
  const tasks = list(content.steps).map((step, index) => taskOf(step, index));
  const errors = [
    ...(mode === 'sequential' || mode === 'parallel' ? [] : [BAD_MODE]),
    ...(tasks.length === 0 ? [NO_STEPS] : []),
    ...(tasks.some(({ goal }) => goal === '') ? [NO_GOAL] : []),
  ];
  return errors.length > 0 ? { errors } : { mode: mode === 'parallel' ? mode : 'sequential', tasks };
}

function taskOf(step: unknown, index: number): Task {
  const { goal, name, role, model, toolsets } = record(step);
  return {
    goal: text(goal).trim(),
    name: text(name) || `${index + 1}`,
    role: text(role),
    model: text(model),
    toolsets: Array.isArray(toolsets) ? toolsets.map((toolset) => text(toolset)) : undefined,
  };
}

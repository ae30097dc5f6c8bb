// Steps that wait: for a person's decision, or for a moment to come.

import { setTimeout as wait } from 'node:timers/promises';
import { list, present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { nameOf } from '../document/definition.ts';
import type { HumanDecision } from '../engine/executors.ts';
import { extractBrainstormOptions } from '../engine/offeredOptions.ts';
import { RERUN_MAX, rerunForHumanRevision } from '../engine/revisions.ts';
import { nodeVariable } from '../engine/run.ts';
import { interpolate, interpolateObject } from './interpolate.ts';
import { askPerson, wordsOf } from './questions.ts';
import type { Step } from './stepContext.ts';

const BETWEEN_LOOKS_MS = 60_000;

/** A person sent the run back: the step isn't done, and comes again once the steps before it are. */
export class SentBack extends Error {}

export async function runConfirmNode(step: Step): Promise<HumanDecision> {
  const { live, node } = step;
  const { variables } = live;
  const { question, requireComment, approveLabel, rejectLabel, approveEffect, rejectEffect } = node.config ?? {};
  const asked = interpolate(text(question), variables, live.home.warn) || defaultQuestion(step);
  const labels = { approveLabel, rejectLabel, approveEffect, rejectEffect };
  const judged = live.completedNodes;
  const decision = await askPerson(step, asked, {
    ...labels,
    ...present({ requireComment, options: optionsOf(step) }),
  });
  if (!decision.approved) {
    const { feedback, attempt } = await rerunForHumanRevision(step, decision, judged);
    if (attempt < RERUN_MAX) throw new SentBack(feedback);
    throw new Error(t('「{p0}」已经退回 {p1} 次，先停在这里；请检查要求后再重试', { p0: nameOf(node), p1: attempt }));
  }
  const choice = nodeVariable(node, 'choice');
  variables[choice] = wordsOf(decision) || undefined;
  return decision;
}

const defaultQuestion = ({ node }: Step) => t('请确认「{p0}」，确认后继续', { p0: nameOf(node) });

/** The step's own options, or those that an earlier step offered. */
function optionsOf({ live: { variables }, node }: Step): readonly string[] | undefined {
  const { options, optionsFrom } = node.config ?? {};
  const offered = variables[text(optionsFrom)];
  const found = list(options ?? offered).filter((option) => typeof option === 'string');
  return found.length > 0 ? found : extractBrainstormOptions(offered);
}

/** Looks at once, then each minute. Where nobody can look, a person says when to go on. */
export async function runWaitNode(step: Step): Promise<void> {
  const { live, node } = step;
  const { checkWaitCondition } = live.executors;
  if (!checkWaitCondition) {
    await runConfirmNode(step);
    return;
  }
  const config = interpolateObject(node.config ?? {}, live.variables);
  while (!(await checkWaitCondition(config))) await wait(BETWEEN_LOOKS_MS, undefined, { signal: live.signal });
}

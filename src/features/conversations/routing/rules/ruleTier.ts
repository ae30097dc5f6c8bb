// What is plain from the wording. The first rule that is sure decides; when in doubt none is, and what comes after them looks
// at the sentence.

import { i18nKey, t } from '../../../../base/texts/translate.ts';
import type { IntentRoute } from '../../../../bridge/requests/intentRoutes.ts';
import { SUPER_TASKS_PLACE } from '../../../../bridge/vocabulary/places.ts';
import { GENERAL_ASSISTANT } from '../../conversation.ts';
import type { LoadedRole } from '../../roles/catalogue.ts';
import type { RouteGate } from '../gate.ts';
import { groupRoute, scoreTaskLikelihood, singleRoute, TASK_SCORE_THRESHOLD } from '../heuristicRoute.ts';
import { MAX_MEMBERS } from '../members.ts';
import { asWritten, FACT_QUESTION, HAN, HOW_TO, QUESTION, REPLY_FORMAT, SMALL_TALK } from './matchWords.ts';
import { namedExperts } from './namedExperts.ts';
import { namedPlaceRule } from './namedPlace.ts';
import { asksToRepeat } from './schedule.ts';
import { asksForSuperTask } from './superTask.ts';
import { textWorkRule } from './textWork.ts';

const SCHEDULE_PLACE = { path: '/scheduled', name: i18nKey('定时任务') };
const MAX_FORMAT_WISH = 60;
const SHORT = { han: 12, other: 40 };
const QUESTION_LENGTH = { han: 60, other: 200 };
/** It says too little to send anybody elsewhere. */
const ONE_WORD = /^(?:\p{Script=Han}{1,2}|(?!\p{Script=Han})[\p{L}\p{M}]+)[.!?。！？؟]*$/u;
const SUM = /^[\d\s+\-*/×÷().,%=]+[?？]?$/;

export interface RuleHit {
  readonly route: IntentRoute;
  readonly evidence: string;
}

/** A jump to a place that the examples find counts more. */
export const SIMPLE = 'simple';

const isShorter = (text: string, { han, other }: typeof SHORT) => text.length <= (HAN.test(text) ? han : other);

export function isObviouslySimple(input: string): boolean {
  const text = asWritten(input);
  return SUM.test(text) || ONE_WORD.test(text) || (SMALL_TALK.test(text) && isShorter(text, SHORT));
}

/** Something that somebody wants to know, not to have done. */
export function isPlainQuestion(input: string): boolean {
  const text = asWritten(input);
  if (text.includes('\n') || !isShorter(text, QUESTION_LENGTH)) return false;
  if (HOW_TO.test(text)) return true;
  return (QUESTION.test(text) || FACT_QUESTION.ask.test(text)) && !FACT_QUESTION.work.test(text);
}

export function ruleTier(
  input: string,
  roles: readonly LoadedRole[],
  byScore: IntentRoute,
  gate: RouteGate,
): RuleHit | undefined {
  const named = namedPlaceRule(input, gate);
  if (named) return named;
  if (asksForSuperTask(input)) return { route: withSuperTasks(byScore, gate), evidence: 'super_task' };
  const isAboutFormat = input.length <= MAX_FORMAT_WISH && REPLY_FORMAT.test(asWritten(input));
  if (isObviouslySimple(input) || isAboutFormat) {
    return { route: { ...byScore, reason: t('简单问题，直接交给通用助手') }, evidence: SIMPLE };
  }
  const experts = namedExperts(input, roles);
  if (experts.length > 1 && gate.classes.has('task')) {
    return { route: groupRoute(input, experts.slice(0, MAX_MEMBERS)), evidence: 'named_experts' };
  }
  const work = textWorkRule(input, roles);
  // A text of many lines looks like much work, but a single thing is to be done about it.
  if (!work && scoreTaskLikelihood(input) >= TASK_SCORE_THRESHOLD) return undefined;
  const repeats = asksToRepeat(input);
  const hits = [
    ...(repeats ? [{ roleId: GENERAL_ASSISTANT, evidence: 'schedule' }] : []),
    ...(work ? [{ roleId: work.roleId, evidence: `text_work:${work.kind}` }] : []),
    ...(experts.length === 1 ? [{ roleId: experts[0], evidence: 'named_expert' }] : []),
  ];
  if (new Set(hits.map(({ roleId }) => roleId)).size !== 1 || experts.length > 1) return undefined;
  const route = singleRoute(hits[0]?.roleId);
  return {
    route: repeats ? { ...route, target: { ...SCHEDULE_PLACE, name: t(SCHEDULE_PLACE.name) } } : route,
    evidence: hits.map(({ evidence }) => evidence).join('+'),
  };
}

/** A task that a workflow does is made where such tasks are, if the window can go there. */
function withSuperTasks(route: IntentRoute, { places }: RouteGate): IntentRoute {
  const place = places.find(({ path }) => path === SUPER_TASKS_PLACE);
  return place ? { ...route, target: { path: place.path, name: t(place.name) } } : route;
}

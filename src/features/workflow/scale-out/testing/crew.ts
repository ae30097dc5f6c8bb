// Helpers for tests: they answer at once, and planners say what a test lets them say.

import { NO_TOOLS } from '../../../../../agent/contract.ts';
import type { WorkflowExecutors } from '../../engine/executors.ts';
import type { DynamicRunRequest } from '../dynamicRun.ts';

type Shard = DynamicRunRequest['vars']['shards'][number];

export interface Crew {
  /** What a helper gives for its shard; throw to fail. */
  work?(shard: Shard, request: DynamicRunRequest): unknown;
  /** Sub-tasks, as the planner's JSON says them. */
  readonly plan?: unknown;
  /** Each answer once, in turn; then there is nothing to say. Of one that is `undefined` the planner fails. */
  readonly reviews?: readonly unknown[];
  readonly issues?: readonly unknown[];
  /** What the lead says to its helpers whenever it looks. */
  readonly instruction?: string;
}

const PLANNERS_COST = { tokensIn: 10, tokensOut: 1 };
const HELPERS_COST = { tokensIn: 100, tokensOut: 10 };

export function crew({ work = ({ label }) => `${label} done`, plan, reviews = [], issues = [], instruction }: Crew) {
  const [reviewsLeft, issuesLeft] = [[...reviews], [...issues]];
  const answerPlanner = (question: string): unknown => {
    if (question.includes('"needs"')) return plan ?? [];
    if (question.includes('"followups"')) return reviewsLeft.length > 0 ? reviewsLeft.shift() : {};
    if (question.includes('"issues"')) return { issues: issuesLeft.shift() ?? [] };
    return { instruction };
  };
  const outcome = async (shard: Shard, request: DynamicRunRequest) => {
    try {
      return { ok: true, output: await work(shard, request) };
    } catch (error) {
      return { ok: false, error: String(error) };
    }
  };
  const dynamicRun: NonNullable<WorkflowExecutors['dynamicRun']> = async (request) => {
    const { ast, vars } = request;
    const [question] = vars.shards;
    if (ast.stages[0]?.toolsets.includes(NO_TOOLS)) {
      return {
        __usage: PLANNERS_COST,
        vars: { shard_results: [JSON.stringify(answerPlanner(String(question?.data)))] },
      };
    }
    const results = await Promise.all(vars.shards.map((shard) => outcome(shard, request)));
    return { __usage: HELPERS_COST, vars: { shard_results: results } };
  };
  return dynamicRun;
}

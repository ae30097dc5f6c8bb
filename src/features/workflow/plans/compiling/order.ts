// What waits for what among the tasks and jobs of a plan, by their places.

import type { PlanJob } from '../reading/jobs.ts';
import type { ExplicitPlan } from '../reading/plan.ts';

type Tasks = Pick<ExplicitPlan, 'tasks'>;

/** For each task the places of those before it. Where the plan says nothing of it, each follows the one before. */
export function planTaskPrerequisites(plan: Tasks): readonly (readonly number[])[] {
  const { tasks } = plan;
  if (!tasks.some(({ dependsOn = [] }) => dependsOn.length > 0)) return tasks.map((_, at) => (at > 0 ? [at - 1] : []));
  return tasks.map(({ dependsOn }, place) => placesOf(plan, dependsOn).filter((at) => at !== place));
}

export const planJobPrerequisites = (plan: Tasks, { after }: Pick<PlanJob, 'after'>): readonly number[] =>
  placesOf(plan, after);

const placesOf = ({ tasks }: Tasks, ids: readonly string[] = []): readonly number[] =>
  ids.map((id) => tasks.findIndex((task) => task.id === id)).filter((at) => at >= 0);

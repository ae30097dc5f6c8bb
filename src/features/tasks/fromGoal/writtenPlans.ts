// Makes tasks of a plan that somebody wrote: its steps, people, milestones and checklist as they stand there.

import { t } from '../../../base/texts/translate.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import { buildRoleCatalog } from '../../conversations/roles/relevantRoles.ts';
import type { PlannedJob } from '../../workflow/plans/chain.ts';
import { planTaskBrief } from '../../workflow/plans/compiling/brief.ts';
import { planChecklistItems } from '../../workflow/plans/compiling/checklist.ts';
import { compilePlanTask } from '../../workflow/plans/compiling/compileTask.ts';
import { planJobPrerequisites, planTaskPrerequisites } from '../../workflow/plans/compiling/order.ts';
import { planStaffing } from '../../workflow/plans/compiling/staffing.ts';
import { planFromSpec, specFromPlan } from '../../workflow/plans/conversion.ts';
import { type ExplicitPlan, parseExplicitPlan } from '../../workflow/plans/reading/plan.ts';
import { scheduleToCron } from '../../workflow/plans/reading/schedule.ts';
import type { PlannedTask, PlanningNeeds, WrittenPlans } from './roads.ts';

export interface WrittenPlanNeeds extends Pick<PlanningNeeds, 'roles'> {
  /** How many employees may work on one task. */
  readonly seatCap: () => number;
}

export const writtenPlans = ({ roles, seatCap }: WrittenPlanNeeds): WrittenPlans => ({
  parse: (text) => {
    const plan = parseExplicitPlan(text);
    return plan && specFromPlan(plan);
  },
  compile: async (spec, sourceText) => {
    const plan = planFromSpec(spec);
    const catalog = buildRoleCatalog(roles());
    const staffing = planStaffing(plan, catalog);
    const fallbackRole = (catalog.find(({ id }) => id === GENERAL_ASSISTANT) ?? catalog[0])?.id ?? GENERAL_ASSISTANT;
    const jobs = plan.jobs.map((job) => jobOf(plan, job));
    const outcomes = jobs.map((job) => ({ ...job, enabled: job.enabledNow }));
    const compilation = { plan, staffing, catalog, fallbackRole, quota: seatCap() };
    const tasks = plan.tasks.map((task, at): PlannedTask => {
      const { workflow, members } = compilePlanTask(task, compilation);
      const items = planChecklistItems(plan, at, workflow);
      return {
        // Whoever begins hears of the jobs; the task's page lists them everywhere.
        ...{ name: task.title, goal: planTaskBrief(plan, at, at === 0 ? outcomes : []), workflow, members },
        requirements: { items, uncovered: [], omittedSections: [], origin: 'plan', sourceText },
      };
    });
    return { tasks, prereqs: planTaskPrerequisites(plan), jobs };
  },
});

/** Nothing runs scheduled jobs yet: each is listed with the reason. */
function jobOf(plan: ExplicitPlan, job: ExplicitPlan['jobs'][number]): PlannedJob {
  const { name, schedule } = job;
  // What the plan says counts more than how a model read it.
  const cron = scheduleToCron(schedule) ?? job.cron;
  const error = cron
    ? t('现在还不能按方案自动创建定时任务')
    : t('「{p0}」没法定时，请改成每天、每周或每月的固定时间', { p0: schedule });
  return { name, schedule, cron, after: planJobPrerequisites(plan, job), enabledNow: false, error };
}

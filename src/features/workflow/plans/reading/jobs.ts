// The jobs of a plan that run again and again.

import { parseCronNaturalLanguage } from '../../../../base/timePhrases/repeating.ts';
import type { PlanDocument, PlanHeading, PlanLine } from './document.ts';
import { pairIn } from './fields.ts';
import { clean, plain, withoutSectionNumber } from './markup.ts';
import { mapContractRoots } from './planFolder.ts';
import { scheduleToCron } from './schedule.ts';
import { isTableLine, type PlanTable, tablesIn } from './tables.ts';

/**
 * Collects recurring jobs from three places in turn: table rows, headings inside a job section,
 * and single lines. All of them land in one map by id, where a job found twice is merged, and jobs
 * without an id share one counter. The order of the passes therefore decides both the numbers and
 * the order of the result. Contract lines are added at the very end, when the ids are settled.
 */
export interface PlanJob {
  readonly id: string;
  readonly name: string;
  /** As the plan puts it. */
  readonly schedule: string;
  /** Empty when no cron expression can say it. */
  readonly cron: string;
  /** What it does. */
  readonly what: string;
  readonly output: string;
  /** Where its files lie. */
  readonly contract: readonly string[];
  /** Ids of the tasks that must end first. */
  readonly after?: readonly string[];
}

/**
 * Only the first root and the table rows that mention a job reach that job; contractOf picks them.
 */
export interface DataContract {
  /** With its heading. */
  readonly text: string;
  readonly roots: readonly string[];
  readonly tables: readonly PlanTable[];
}

/**
 * Capitals only. The lookahead refuses a longer code instead of cutting it: "AB-12 Report" gives
 * AB-12, while "AB-1234" gives nothing.
 */
const JOB_ID = /^([A-Z]{1,6}-[A-Z0-9]{1,3})(?![A-Za-z0-9-])\s*(.*)$/;
/**
 * Tested against column headings in tables and against the keys of fields below a job's heading.
 */
const OFTEN = /频率|周期|frequency|schedule|多久/i;
const TRIGGER = /触发|trigger/i;
const WHAT = /做什么|内容|动作|任务目标|目标|说明|what|task/i;
const OUTPUT = /产出|交付|输出|output/i;
const JOB_SECTION =
  /定时(?:任务|作业|工作)|例行(?:任务|工作|事项)|周期性?(?:任务|工作)|recurring|scheduled (?:jobs|tasks)|routines?\b/i;
/** "每周五：发周报", wherever it stands. */
const STANDS_ALONE = /^(?:每|every\s|daily|weekly|monthly)[^：:]{0,30}[：:]\s*\D/i;
const MOST_NAME_CHARS = 40;

export const isJobHeading = ({ text }: PlanHeading): boolean => JOB_SECTION.test(text);

/**
 * Has no contract yet, because rows are looked up by id only after merging.
 */
interface FoundJob extends Omit<PlanJob, 'contract'> {
  /** How well the column fits its schedule; 0 is best. */
  readonly rank: number;
}

/**
 * Rows with an id count in any table as long as a schedule is found; rows without one count only
 * inside a job section.
 */
export function parseJobs(
  { lines, headings }: PlanDocument,
  taskIds: ReadonlySet<string>,
  contract: DataContract,
): readonly PlanJob[] {
  const sections = headings.filter(isJobHeading);
  // Both bounds are strict, so a section's own heading isn't taken for one of its jobs.
  const isInSection = (at: number) => sections.some((section) => at > section.at && at < section.end);
  const jobs = new Map<string, FoundJob>();
  const keep = (job: FoundJob) => jobs.set(job.id, merged(jobs.get(job.id), job));
  let unnamed = 0;
  const nextId = () => `JOB-${++unnamed}`;
  for (const table of tablesIn(lines)) {
    for (const row of table.rows) {
      const [, id, rest = ''] = JOB_ID.exec(plain(row[0])) ?? [];
      // A task's id can have the same form as a job's, and a task's row must not turn into a job.
      if (id !== undefined && taskIds.has(id)) continue;
      const isListed = isInSection(table.start);
      if (id === undefined && !isListed) continue;
      const timing = timingOf(table, row, isListed);
      if (!timing) continue;
      const { at, ...when } = timing;
      const name = id === undefined ? nameIn(table, row, at) : `${id} ${clean(rest)}`.trim();
      // The number is drawn only here, behind all the skips, so rows that are passed over use up
      // none.
      keep({
        id: id ?? nextId(),
        name,
        ...when,
        what: cellUnder(table, row, WHAT),
        output: cellUnder(table, row, OUTPUT),
      });
    }
  }
  // Every heading inside a job section becomes a job. The lines below it belong to that job, and
  // the pass over single lines leaves them out.
  const named = headings.filter(({ at }) => isInSection(at));
  for (const heading of named) keep({ ...sectionJob(lines, heading), id: nextId() });
  for (const [at, line] of lines.entries()) {
    const isFree = isInSection(at) && !named.some((heading) => at >= heading.at && at < heading.end);
    const words = isFree || (!isInSection(at) && STANDS_ALONE.test(line.text)) ? jobLine(line) : undefined;
    if (words) keep({ ...listedJob(words), id: nextId() });
  }
  return [...jobs.values()].map(({ rank: _, ...job }) => ({ ...job, contract: contractOf(job.id, contract) }));
}

/**
 * Schedule, cron and rank move together, so the text and its expression always come from the same
 * cell. On equal rank the job found first keeps its own: known 1 against new 1 changes nothing,
 * against new 0 it does. The name stays the first one, and the longer text wins for what and
 * output.
 */
function merged(known: FoundJob | undefined, job: FoundJob): FoundJob {
  if (!known) return job;
  const { schedule, cron, rank } = job.rank < known.rank ? job : known;
  const longer = (one: string, other: string) => (other.length > one.length ? other : one);
  const [what, output] = [longer(known.what, job.what), longer(known.output, job.output)];
  return { ...known, schedule, cron, rank, what, output };
}

interface Timing extends Pick<FoundJob, 'schedule' | 'cron' | 'rank'> {
  /** Its column. */
  readonly at: number;
}

/** The cell that says how often. What stands below such a heading but can't be read is a schedule all the same. */
function timingOf({ header }: PlanTable, row: readonly string[], isListed: boolean): Timing | undefined {
  const cells = row.flatMap((cell, at): Timing[] => {
    const column = header[at] ?? '';
    const rank = OFTEN.test(column) ? 0 : TRIGGER.test(column) ? 1 : 2;
    const schedule = plain(cell);
    // An empty cron and undefined differ: the first is a schedule that can't be expressed, the
    // second is no schedule at all. Only a filled cell under a frequency column of a listed table
    // gets the first.
    const cron = scheduleToCron(schedule) ?? (isListed && rank === 0 && schedule !== '' ? '' : undefined);
    // Outside job sections the first column holds the id, so it is no candidate for the schedule.
    return cron === undefined || (at === 0 && !isListed) ? [] : [{ schedule, cron, rank, at }];
  });
  // The sort is stable, so the leftmost of equally good cells wins; without candidates the result
  // is undefined and the row is skipped.
  return cells.toSorted((one, other) => one.rank - other.rank)[0];
}

/**
 * Looks at the first matching heading only. The test for more than 0 rules out both no match and
 * the first column, which serves as id or name.
 */
const cellUnder = ({ header }: PlanTable, row: readonly string[], column: RegExp): string => {
  const at = header.findIndex((cell) => column.test(cell));
  return at > 0 ? clean(row[at]) : '';
};

/**
 * Takes the first filled cell that is neither the schedule nor a running number. With columns No.,
 * Frequency and Content, the name comes from Content.
 */
const nameIn = ({ header }: PlanTable, row: readonly string[], scheduleAt: number): string => {
  const at = row.findIndex(
    (cell, place) => place !== scheduleAt && plain(cell) !== '' && !/^(?:序号|#|no\.?)$/i.test(header[place] ?? ''),
  );
  return clean(row[at]).slice(0, MOST_NAME_CHARS);
};

/** A point of a list, or a line that says how often. */
function jobLine(line: PlanLine): string | undefined {
  if (line.fence || isTableLine(line)) return undefined;
  // At most one blank may stand before the mark, so points indented further are taken as details
  // and not as jobs.
  const point = /^\s?(?:[-*•]|\d{1,2}[.、)])\s+(\S.*)$/.exec(line.text)?.[1];
  const says = !/^\s/.test(line.text) && partsOf(line.text).some((part) => scheduleToCron(part) !== undefined);
  return point || says ? clean(point ?? line.text) : undefined;
}

/**
 * Colons and commas before a digit don't split, which keeps times whole: "每周一 9:00：发周报" gives "每周一
 * 9:00" and "发周报".
 */
const partsOf = (line: string): readonly string[] =>
  line.split(/[；;。]|(?:，|,\s|[：:])(?!\s*\d)|\s[—–-]+\s/).map((part) => part.trim());

/** A job with a heading of its own. */
function sectionJob(lines: readonly PlanLine[], { text, at, end }: PlanHeading): Omit<FoundJob, 'id'> {
  const own = lines.slice(at + 1, end).filter((line) => line.text.trim() !== '');
  // A line with a frequency key is preferred wherever it stands; otherwise the first point or line
  // with a readable schedule serves. It is then left out of what the job does.
  const timing = own.find((line) => OFTEN.test(pairIn(line.text)?.key ?? '')) ?? own.find((line) => jobLine(line));
  const schedule = pairIn(timing?.text ?? '')?.value ?? plain(timing?.text);
  const what = own.filter((line) => line !== timing).map((line) => clean(line.text));
  const cron = scheduleToCron(schedule) ?? '';
  return { name: clean(withoutSectionNumber(text)), schedule, cron, what: what.join('\n'), output: '', rank: 0 };
}

/** "每周一 9:00：发周报". */
function listedJob(line: string): Omit<FoundJob, 'id'> {
  const parts = partsOf(line);
  const crons = parts.map(scheduleToCron);
  // "Weekly: report every Monday at 10:00" says it twice; the time of the day counts.
  const precise = parts.findIndex((part, place) => crons[place] !== undefined && /\d/.test(part));
  // A readable part with a digit is preferred, then the first readable one. With neither, the
  // place is -1 and the whole line becomes the schedule, with an empty cron.
  const at = precise < 0 ? crons.findIndex((cron) => cron !== undefined) : precise;
  const schedule = parts[at] ?? line;
  // The name is the first part that isn't a schedule. If every part is one, the name comes from
  // what the phrase parser leaves over, or from the schedule itself.
  const other = parts.find((part, place) => crons[place] === undefined && part !== '');
  const { cron, name = schedule } = parseCronNaturalLanguage(schedule);
  return {
    name: (other ?? (cron ? name : schedule)).slice(0, MOST_NAME_CHARS),
    ...{ schedule, cron: crons[at] ?? '', what: line, output: '', rank: 2 },
  };
}

/** The author's own folders lie on another machine: the run's folder stands for them. */
function contractOf(id: string, { roots, tables }: DataContract): readonly string[] {
  // The id may stand inside a longer cell and in any column, and plain removes marks such as bold
  // before the search.
  const rows = tables.flatMap((table) => table.rows).filter((row) => row.some((cell) => plain(cell).includes(id)));
  const lines = rows.map((row) => row.map(clean).join(' | '));
  // The first root leads the list even when no row mentions the job, and the rows go through the
  // same mapping.
  return [...roots.slice(0, 1), ...lines].map((line) => mapContractRoots(line, roots));
}

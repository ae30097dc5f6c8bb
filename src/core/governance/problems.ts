// What people and administrators read about a company's policy that can't be used as it is written.

import type { Log } from '../../base/log/log.ts';
import { present } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { MAC_MANAGED_SOURCE_PREFIX } from './managedPreferences.ts';
import type { IssueKind, RequirementIssue } from './requirementFields.ts';

/**
 * These two lists decide what counts as a problem of the file. The kinds in neither, such as
 * "conflict" or "writable-by-user", reach no sentence or log line built on isPolicyFileProblem. A
 * new kind of miswritten field has to be added to the second list.
 */
const wholeFile: readonly IssueKind[] = ['unreadable', 'too-large'];
const field: readonly IssueKind[] = ['invalid-rule', 'invalid-field', 'invalid-read-only-path', 'invalid-computer-use'];

const isPolicyFileProblem = ({ kind }: RequirementIssue): boolean => wholeFile.includes(kind) || field.includes(kind);

/** Several sources as people know them. */
export const policyName = (source: string): string => source.replaceAll(MAC_MANAGED_SOURCE_PREFIX, '');

/** One sentence for people; nothing while every file holds as it is written. */
export function describePolicyFileProblem(issues: readonly RequirementIssue[]): string | undefined {
  const problems = issues.filter(isPolicyFileProblem);
  // A file that can't be used at all goes before miswritten fields, even if it comes later in the
  // list. Otherwise the first field is named.
  const worst = problems.find(({ kind }) => wholeFile.includes(kind)) ?? problems[0];
  if (!worst) return undefined;
  return t('企业策略文件有问题，现在按最严格的限制运行。出问题的地方：{p0}（{p1}）。请联系企业管理员处理。', {
    p0: policyName(worst.source),
    p1: reasonOf(worst, problems),
  });
}

function reasonOf({ kind, path }: RequirementIssue, problems: readonly RequirementIssue[]): string {
  if (kind === 'unreadable') return t('文件读不出来，或者内容不是合法的 JSON');
  if (kind === 'too-large') return t('文件超过 1 MB 的上限');
  // Some issues carry no path; then the kind stands in for the name.
  const name = path || kind;
  // The count includes the named field itself: three miswritten fields give the first one's name
  // and the number 3.
  const places = problems.filter((problem) => field.includes(problem.kind)).length;
  return places > 1 ? t('「{p0}」等 {p1} 处写法不对', { p0: name, p1: places }) : t('「{p0}」写法不对', { p0: name });
}

/** For whoever reads the log after a start. */
export function warnPolicyFileProblems(log: Pick<Log, 'warn'>, issues: readonly RequirementIssue[]): void {
  const problems = issues
    .filter(isPolicyFileProblem)
    .map(({ kind, source, path, detail }) => present({ kind, source, path, detail }));
  // Without problems nothing is logged, so the caller needs no check of its own.
  if (problems.length === 0) return;
  const message = '企业策略文件读坏或写错，已按最严格的限制运行（读坏的整份最严、写错的字段按最严取值）';
  log.warn('config', message, { problems });
}

/** One sentence for the list of the settings page. */
export function formatRequirementIssue({ kind, source, path = '', ignored }: RequirementIssue): string {
  // Both use the placeholder p0, so each sentence below takes either the setting's name or the
  // file's, never both.
  const [name, file] = [{ p0: path }, { p0: policyName(source) }];
  switch (kind) {
    case 'overridden':
      return t('「{p0}」由企业策略决定，已恢复成策略规定的值', name);
    case 'not-allowed':
      return t('「{p0}」原来的值不在企业策略允许的范围内，已换成允许的值', name);
    case 'conflict':
      return t('几份企业策略对「{p0}」的规定不一致，已按更严格的执行', name);
    case 'writable-by-user':
      return t('企业策略文件 {p0} 可能被普通用户改动，请管理员收紧它的权限', file);
    case 'unreadable':
    case 'too-large':
      return t('企业策略文件 {p0} 不能用，现在按最严格的限制运行', file);
    // What remains are the kinds of miswritten fields. The flag tells an entry that was left out
    // from one that took its strictest value.
    default:
      return ignored
        ? t('企业策略里的「{p0}」写法不对，已忽略', name)
        : t('企业策略里的「{p0}」写法不对，已按最严格的取值执行', name);
  }
}

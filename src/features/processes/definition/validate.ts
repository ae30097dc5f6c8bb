// Whether a process can be used at all. Its file may come from anywhere: what passes here has the form that everything else
// relies on.

import { isRecord, type Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ProcessIssue, validateRegionFields } from '../regions/applicability.ts';
import { allSteps, PARAM_TYPES, PROCESS_TIERS, type ProcessDefinition, STEP_KINDS, stepTitle } from './definition.ts';
import { hasCycle } from './instanceSteps.ts';

type Check = (value: unknown) => boolean;
type Shape = Readonly<Record<string, Check | Shape>>;

const text: Check = (value) => typeof value === 'string';
const said: Check = (value) => typeof value === 'string' && value.trim() !== '';
const texts: Check = (value) => Array.isArray(value) && value.every(text);
const oneOf = (known: readonly unknown[]): Check => known.includes.bind(known);
const like = (pattern: RegExp): Check => {
  return (value) => typeof value === 'string' && pattern.test(value);
};
const maybe = (check: Check): Check => {
  return (value) => value === undefined || check(value);
};
const maybeAll = (checks: string, check: Check): Shape =>
  Object.fromEntries(checks.split(' ').map((field) => [field, maybe(check)]));

export const isProcessId = like(/^[A-Za-z][\w-]{0,63}$/);
export const isProcessVersion = like(/^\d+\.\d+\.\d+$/);
const isFlag: Check = (value) => typeof value === 'boolean';

const PROCESS: Shape = {
  ...{ title: said, intents: texts, tier: oneOf(PROCESS_TIERS) },
  ...maybeAll('description defaultRoleId effectiveFrom effectiveTo', text),
  ...maybeAll('jurisdiction ruleRefs', texts),
  ...maybeAll('provenance review translations', isRecord),
  ...maybeAll('regulationRefs', (value) => Array.isArray(value) && value.every(isRecord)),
  ...maybeAll('minSeats', Number.isFinite),
};
const PARAM: Shape = {
  ...{ key: like(/^(?!__)\w+$/), label: text, type: oneOf(PARAM_TYPES) },
  ...{ description: maybe(text), options: maybe(texts), required: maybe(isFlag) },
  defaultValue: maybe((value) => text(value) || Number.isFinite(value)),
};
const SLOT: Shape = {
  ...{ id: said, capability: text },
  ...maybeAll('keywords departments preferredRoleIds', texts),
};
const STEP: Shape = {
  ...{ kind: oneOf(STEP_KINDS), after: texts },
  ...maybeAll('title goal slot citation modelTier outputKey toolName', text),
  ...maybeAll('optional enabledByDefault involvesData', isFlag),
  ...maybeAll('outputSchema scalable dataSource toolInput settings', isRecord),
  ...maybeAll('acceptance', Array.isArray),
};

/** Nothing when the process can be used. */
export function validateProcessDefinition(given: unknown): ProcessIssue[] {
  const definition = isRecord(given) ? given : {};
  const issues = [
    ...(isProcessId(definition.id) ? [] : [idIssue(definition.id)]),
    ...(isProcessVersion(definition.version) ? [] : [versionIssue(definition.version)]),
    ...wrongFields(definition, PROCESS).map(formIssue),
    ...(['params', 'slots', 'steps', 'catalog'] as const).flatMap((name) => listIssues(definition, name)),
  ];
  // The rest reads what these fields say.
  return issues.length > 0 ? issues : contentIssues(given as ProcessDefinition);
}

const LISTS = { params: PARAM, slots: SLOT, steps: STEP, catalog: STEP };

function listIssues(definition: Loose, name: keyof typeof LISTS): ProcessIssue[] {
  const entries = definition[name] ?? (name === 'catalog' ? [] : undefined);
  if (!Array.isArray(entries) || (name === 'steps' && entries.length === 0)) return [formIssue(name)];
  return entries.flatMap((entry, at) => {
    const place = `${name}[${at}]`;
    if (!isRecord(entry)) return [formIssue(place)];
    const isStep = LISTS[name] === STEP;
    return [
      ...(isStep && !isStepId(entry.id) ? [idIssue(entry.id)] : []),
      ...wrongFields(entry, LISTS[name]).map((field) => formIssue(`${place}.${field}`)),
    ];
  });
}

export const isStepId: Check = (id) => isProcessId(id) && id !== 'start' && id !== 'end';

const wrongFields = (holder: Loose, shape: Shape): string[] =>
  Object.entries(shape).flatMap(([field, check]) => (typeof check === 'function' && check(holder[field]) ? [] : field));

function contentIssues(definition: ProcessDefinition): ProcessIssue[] {
  const { params, slots, steps } = definition;
  const all = allSteps(definition);
  const ids = new Set(all.map(({ id }) => id));
  const posts = new Set(slots.map(({ id }) => id));
  return [
    ...repeated([params.map(({ key }) => key), [...slots].map(({ id }) => id), all.map(({ id }) => id)]),
    ...params.flatMap(({ key, type, options = [] }) =>
      type === 'enum' && options.length === 0
        ? [{ code: 'param', message: t('参数 {p0} 没有写可选的值', { p0: key }) }]
        : [],
    ),
    ...all.flatMap((step) => {
      const { kind, slot, toolName, after } = step;
      const p0 = stepTitle(step);
      const unknown = after.find((id) => !ids.has(id));
      return [
        ...(kind === 'llm_call' && !(slot && posts.has(slot))
          ? [{ code: 'slot', message: t('步骤 {p0} 要写由哪个岗位来做', { p0 }) }]
          : []),
        ...(kind === 'tool_call' && !toolName
          ? [{ code: 'tool', message: t('步骤 {p0} 没有写用哪个工具', { p0 }) }]
          : []),
        ...(unknown === undefined
          ? []
          : [{ code: 'after', message: t('步骤 {p0} 要等的步骤 {p1} 不存在', { p0, p1: unknown }) }]),
      ];
    }),
    ...(hasCycle(steps) || hasCycle(all) ? [{ code: 'cycle', message: t('步骤互相等待，流程走不下去') }] : []),
    ...validateRegionFields(definition),
  ];
}

const repeated = (lists: readonly (readonly string[])[]): ProcessIssue[] =>
  lists.flatMap((ids) =>
    [...new Set(ids.filter((id, at) => ids.indexOf(id) !== at))].map((p0) => ({
      code: 'repeated',
      message: t('{p0} 出现了两次，要各用各的名字', { p0 }),
    })),
  );

const idIssue = (id: unknown): ProcessIssue => ({
  code: 'id',
  message: t('编号要以字母开头，只用字母、数字、_ 和 -，最多 64 个字符，步骤不能叫 start 或 end：{p0}', {
    p0: shown(id),
  }),
});
const versionIssue = (version: unknown): ProcessIssue => ({
  code: 'version',
  message: t('版本号要写成三个数字，例如 1.0.0：{p0}', { p0: shown(version) }),
});
const formIssue = (p0: string): ProcessIssue => ({ code: 'form', message: t('{p0} 缺失或写法不对', { p0 }) });

const shown = (value: unknown): string => (typeof value === 'string' ? value.slice(0, 80) : '');

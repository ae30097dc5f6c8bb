// Whether a process can be used at all. Its file may come from anywhere: what passes here has the form that everything else
// relies on.

import { isRecord, type Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { type ProcessIssue, validateRegionFields } from '../regions/applicability.ts';
import { allSteps, PARAM_TYPES, PROCESS_TIERS, type ProcessDefinition, STEP_KINDS, stepTitle } from './definition.ts';
import { hasCycle } from './instanceSteps.ts';

type Check = (value: unknown) => boolean;
/**
 * Fields that a shape doesn't name are not looked at, so unknown ones pass.
 */
type Shape = Readonly<Record<string, Check>>;

const text: Check = (value) => typeof value === 'string';
/**
 * Blanks alone don't count: '  ' fails here but passes `text`.
 */
const said: Check = (value) => typeof value === 'string' && value.trim() !== '';
const flag: Check = (value) => typeof value === 'boolean';
/**
 * Converts nothing: '7', NaN and Infinity all fail.
 */
const number: Check = Number.isFinite;
/**
 * Without `bind`, `includes` would lose the list that it searches.
 */
const oneOf = (known: readonly unknown[]): Check => known.includes.bind(known);
/**
 * The type is asked first because `test` would turn 7 into '7'. Patterns must come without the g
 * or y flag, which would make `test` remember its place between calls.
 */
const like = (pattern: RegExp): Check => {
  return (value) => typeof value === 'string' && pattern.test(value);
};
/**
 * An empty list passes; whoever needs an entry must ask for it separately, as `listIssues` does
 * for steps.
 */
const listOf = (check: Check): Check => {
  return (value) => Array.isArray(value) && value.every(check);
};
const texts = listOf(text);
/** A record whose fields all are such, whatever their names. */
const each = (check: Check): Check => {
  return (value) => isRecord(value) && Object.values(value).every(check);
};
/**
 * `wrongFields` is defined further down. That works because it is called only when a check runs,
 * after the module has loaded.
 */
const shaped = (shape: Shape): Check => {
  return (value) => isRecord(value) && wrongFields(value, shape).length === 0;
};
/**
 * Takes field names parted by single blanks and gives each the same check. A field may be absent
 * or undefined, but null goes to the check, and `text` refuses it.
 */
const maybe = (fields: string, check: Check): Shape =>
  Object.fromEntries(fields.split(' ').map((field) => [field, (value) => value === undefined || check(value)]));

/**
 * One letter and up to 63 further characters make the limit of 64. 'a-1' passes, '1a' doesn't.
 */
export const isProcessId = like(/^[A-Za-z][\w-]{0,63}$/);
const isProcessVersion = like(/^\d+\.\d+\.\d+$/);

const ITS_TEXTS = each(shaped(maybe('title description label capability goal citation', text)));
const TRANSLATION: Shape = {
  ...maybe('title description', text),
  ...maybe('intents', texts),
  ...maybe('params slots steps', ITS_TEXTS),
};
const REGULATION: Shape = { ...maybe('clause versionDate originalText', text), ...maybe('translations', each(text)) };
/**
 * Id, version and the four lists are missing here because `validateProcessDefinition` checks them
 * separately, with issues of their own.
 */
const PROCESS: Shape = {
  ...{ title: said, intents: texts, tier: oneOf(PROCESS_TIERS) },
  ...maybe('description defaultRoleId effectiveFrom effectiveTo', text),
  ...maybe('jurisdiction ruleRefs', texts),
  ...maybe('regulationRefs', listOf(shaped(REGULATION))),
  ...maybe('provenance', shaped(maybe('source citation', text))),
  ...maybe('translations', each(shaped(TRANSLATION))),
  ...maybe('minSeats', number),
};
/**
 * A key may begin with one underscore but not with two: '_a' passes, '__proto__' doesn't.
 */
const PARAM: Shape = {
  ...{ key: like(/^(?!__)\w+$/), label: text, type: oneOf(PARAM_TYPES) },
  ...{ ...maybe('description', text), ...maybe('options', texts), ...maybe('required', flag) },
  ...maybe('defaultValue', (value) => text(value) || number(value)),
};
const SLOT: Shape = {
  ...{ id: said, capability: text },
  ...maybe('keywords departments preferredRoleIds', texts),
};
const SETTINGS: Shape = {
  ...maybe('deliverable approveLabel rejectLabel approveEffect rejectEffect', text),
  ...{ ...maybe('toolsets', texts), ...maybe('inputs', listOf(isRecord)), ...maybe('timeoutPolicy', isRecord) },
  ...maybe('sideEffect', shaped(maybe('businessKey target description', text))),
};
const SCALABLE: Shape = {
  ...{ ...maybe('enabled allowPartial', flag), ...maybe('minShards maxWorkers', number) },
  ...maybe('shardBy shardSchema verify', isRecord),
};
/**
 * `after` must be there even when a step waits for nothing: then it is an empty list. The id is
 * left to `listIssues`.
 */
const STEP: Shape = {
  ...{ kind: oneOf(STEP_KINDS), after: texts },
  ...maybe('title goal slot citation modelTier outputKey toolName', text),
  ...maybe('optional enabledByDefault involvesData', flag),
  ...{ ...maybe('outputSchema toolInput', isRecord), ...maybe('acceptance', listOf(isRecord)) },
  ...maybe('scalable', shaped(SCALABLE)),
  ...maybe('dataSource', shaped({ kind: text, ...maybe('ref note', text) })),
  ...maybe('settings', shaped(SETTINGS)),
};

/** Nothing when the process can be used. */
export function validateProcessDefinition(given: unknown): ProcessIssue[] {
  // What isn't a record counts as an empty one, so null yields issues for the lacking fields
  // instead of an exception.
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
  const entries = definition[name];
  if (name === 'catalog' && entries === undefined) return [];
  // Params and slots may be empty lists, but a process needs at least one step.
  if (!Array.isArray(entries) || (name === 'steps' && entries.length === 0)) return [formIssue(name)];
  return entries.flatMap((entry, at) => {
    // Says where the entry is, counted from 0: a bad kind in the third step is reported as
    // `steps[2].kind`.
    const place = `${name}[${at}]`;
    if (!isRecord(entry)) return [formIssue(place)];
    // Steps and catalog share the same STEP object, so this comparison holds for both.
    const isStep = LISTS[name] === STEP;
    return [
      ...(isStep && !isStepId(entry.id) ? [idIssue(entry.id)] : []),
      ...wrongFields(entry, LISTS[name]).map((field) => formIssue(`${place}.${field}`)),
    ];
  });
}

/**
 * `instantiateProcess` gives these two ids to the nodes it adds itself, so a step that used one
 * would clash with them.
 */
export const isStepId: Check = (id) => isProcessId(id) && id !== 'start' && id !== 'end';

/**
 * Gives the names of the fields that fail, in the shape's order; an empty list means that the form
 * is right.
 */
const wrongFields = (holder: Loose, shape: Shape): string[] =>
  Object.entries(shape).flatMap(([field, check]) => (check(holder[field]) ? [] : field));

/**
 * Destructures and maps without asking for types, so it may run only once the form has no issues.
 */
function contentIssues(definition: ProcessDefinition): ProcessIssue[] {
  const { params, slots } = definition;
  const all = allSteps(definition);
  const ids = new Set(all.map(({ id }) => id));
  const posts = new Set(slots.map(({ id }) => id));
  return [
    ...repeated([params.map(({ key }) => key), slots.map(({ id }) => id), all.map(({ id }) => id)]),
    ...params.flatMap(({ key, type, options = [] }) =>
      type === 'enum' && options.length === 0
        ? [{ code: 'param', message: t('参数 {p0} 没有写可选的值', { p0: key }) }]
        : [],
    ),
    ...all.flatMap((step) => {
      const { kind, slot, toolName, after } = step;
      const p0 = stepTitle(step);
      // Only the first unknown id is reported for a step; the next one shows up when that is
      // mended.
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
    ...(hasCycle(all) ? [{ code: 'cycle', message: t('步骤互相等待，流程走不下去') }] : []),
    ...validateRegionFields(definition),
  ];
}

/**
 * Looks for doubles within each list, so a param and a slot may share a name. For a, b, a, a the
 * filter keeps the last two, and the set makes one issue of them.
 */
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

/**
 * Keeps messages short, whatever the file holds: at most 80 characters of a text, and nothing of
 * other values.
 */
const shown = (value: unknown): string => (typeof value === 'string' ? value.slice(0, 80) : '');

// What an employee is told about a step that works with real numbers: where its data come from, what it must hand in and by
// which rules the system checks it.

import { list, record, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { DataSource, NodeConfig, OutputField } from '../document/definition.ts';
import { type RunVariables, VARIABLE } from '../engine/run.ts';
import { externalDataRule, wrapExternalData } from '../outsideData.ts';
import { describeRule } from './acceptance.ts';
import { DATA_BLOCK_END, DATA_BLOCK_START, DATA_LABELS_KEY } from './dataBlock.ts';
import { outputFields } from './schema.ts';
import { dataInputText } from './values.ts';

/** Longer inputs may reach the model with their middle in a file. */
const LARGE_DATA_INPUT_CHARS = 20_000;
/**
 * Worded as a condition, because only the length is known here and not whether the middle gets
 * cut.
 */
const LARGE_INPUT_NOTE =
  '（以上输入数据很长：如果这条消息中间被省略、写着全文另存的文件位置，必须用代码读那份文件里的完整数据来算，不能只按消息里看得到的开头和结尾几行算。）';

/** `upstreamKeys` are the variables of the steps before, if there are several. */
export function buildDataContractDirective(
  config: NodeConfig,
  variables: RunVariables,
  upstreamKeys: readonly string[] = [],
): string {
  // Merged once, so that the source line and the inputs below name the same variables.
  const source = effectiveSource(config.dataSource, upstreamKeys);
  const fields = outputFields(config).map(fieldText);
  // A rule without a description adds nothing to the line.
  const rules = list(config.acceptance).flatMap((rule) => describeRule(record(rule)) ?? []);
  // The empty first entry sets the directive off from the goal before it. Lines on fields and
  // rules are left out when there are none.
  return [
    '',
    t('【数据要求（系统校验，必须遵守）】'),
    t('- 数据来源：{p0}。只能用这里取到的真实数据，不许编造、估算或沿用常识数字。', { p0: sourceInstruction(source) }),
    t('- 所有数字（求和、占比、增长率、排名等）必须写代码计算（Python / 表格公式），不要心算。'),
    ...(fields.length > 0 ? [t('- 数据块字段：{p0}', { p0: fields.join('；') })] : []),
    ...(rules.length > 0
      ? [t('- 交付前自己核对（系统会用代码再核一遍，不一致会退回）：{p0}', { p0: rules.join('；') })]
      : []),
    t('- 回答最后单独给出数据块：一行 {p0}，接着一个 JSON 对象，再一行 {p1}。数字写成数字，不带单位和千分位。', {
      p0: DATA_BLOCK_START,
      p1: DATA_BLOCK_END,
    }),
    t('- 拿不到真实数据时，数据块里写 "data_unavailable": true 和 "reason"（说明缺什么），不要给任何数字。'),
    t(
      '- 数据块是 JSON 对象时，另加一个 "_labels" 对象，给每个字段名配一个给人看的显示名，显示名用你回答所用的语言，例如 {p0}；字段名本身不改，下游按字段名取数。',
      { p0: dataLabelsExample() },
    ),
    ...inputLines(inputsOf(config, source, variables), variables),
  ].join('\n');
}

/**
 * Keeps the order of first appearance, which decides the order in the prompt.
 */
const unique = (names: readonly unknown[]): string[] => [
  ...new Set(names.map((name) => text(name)).filter((name) => name !== '')),
];

/** The run's variables that the source names. */
const upstreamRefs = (source: DataSource | undefined): readonly string[] =>
  source?.kind === 'upstream' ? unique([source.ref, ...list(source.refs)]) : [];

/**
 * Adds the earlier steps' variables to an upstream source, its own refs first: ref `a` with keys
 * `a` and `node_1_result` gives refs `a`, `node_1_result`. Other kinds of source, and a single
 * name, pass unchanged. The result is a copy, so the config isn't altered.
 */
function effectiveSource(source: DataSource | undefined, upstreamKeys: readonly string[]): DataSource | undefined {
  if (source?.kind !== 'upstream') return source;
  const refs = unique([...upstreamRefs(source), ...upstreamKeys]);
  const [ref] = refs;
  return ref !== undefined && refs.length > 1 ? { ...source, ref, refs } : source;
}

/**
 * These are keys for translation; the text is chosen when `t` runs in `sourceInstruction`.
 */
const SOURCES: ReadonlyMap<unknown, string> = new Map([
  ['connector', i18nKey('连接器 {p0}')],
  ['knowledge', i18nKey('知识库 {p0}')],
  ['upload', i18nKey('用户上传的文件 {p0}')],
  ['tool', i18nKey('工具 {p0} 的返回结果')],
  ['upstream', i18nKey('前面步骤的产出 {p0}')],
  ['human', i18nKey('由人提供的数据')],
]);

/**
 * A missing source or an unlisted kind falls back to the general sentence about the material
 * given.
 */
function sourceInstruction(source: DataSource | undefined): string {
  const { kind, ref, refs, note } = record(source);
  const said = SOURCES.get(kind) ?? i18nKey('用户和前面步骤给出的资料');
  // Without names the placeholder leaves a space at the end of some sentences, hence the trim.
  const sentence = t(said, { p0: unique([ref, ...list(refs)]).join('、') }).trim();
  return text(note).trim() ? `${sentence}（${text(note).trim()}）` : sentence;
}

/**
 * Reads like `rows[].amount（number，必填）`; a missing unit or mark leaves no stray comma.
 */
function fieldText({ name, type, unit, required }: OutputField): string {
  const details = [type, unit, required === true && t('必填')].filter(Boolean).join('，');
  return `${name}（${details}）`;
}

/**
 * Built with JSON.stringify so that the model sees valid JSON: the field name stays fixed and only
 * the label is translated.
 */
const dataLabelsExample = (): string => JSON.stringify({ [DATA_LABELS_KEY]: { total_amount: t('总金额') } });

/**
 * The text is already cut to the limit for one input, but not yet wrapped.
 */
interface ShownInput {
  readonly key: string;
  readonly text: string;
}

/** The inputs that the step names, then what else its source gives. */
function inputsOf(config: NodeConfig, source: DataSource | undefined, variables: RunVariables): readonly ShownInput[] {
  // Inputs of other kinds, such as files, are not shown here.
  const named = list(config.inputs)
    .map(record)
    .filter(({ from }) => from === 'upstream' || from === 'param')
    .map(({ key }) => key);
  // A variable that is both named and part of the source appears once, at its named place. Missing
  // and blank ones drop out, and the own-key test keeps inherited members from being shown as
  // inputs.
  return unique([...named, ...upstreamRefs(source)])
    .map((key) => ({ key, text: Object.hasOwn(variables, key) ? dataInputText(variables[key]) : '' }))
    .filter((input) => input.text.trim() !== '');
}

/** What came from outside stands in marked blocks, as in every prompt. */
function inputLines(inputs: readonly ShownInput[], variables: RunVariables): readonly string[] {
  if (inputs.length === 0) return [];
  // Maps the key of an outside variable to the name of its source, which goes into the block's
  // tag.
  const sources = record(variables[VARIABLE.external]);
  const isOutside = ({ key }: ShownInput) => Object.hasOwn(sources, key);
  // Counts the inputs together, without keys and tags: two of 12,000 characters make 24,000 and
  // bring the note, though neither would alone.
  const length = inputs.reduce((sum, input) => sum + input.text.length, 0);
  // The rule on outside data stands once, ahead of the inputs, and only if at least one of them is
  // from outside.
  return [
    '',
    t('【输入数据】'),
    ...(inputs.some(isOutside) ? [externalDataRule()] : []),
    ...inputs.flatMap((input) => [
      `${input.key}:`,
      isOutside(input) ? wrapExternalData(input.text, text(sources[input.key])) : input.text,
    ]),
    ...(length > LARGE_DATA_INPUT_CHARS ? ['', LARGE_INPUT_NOTE] : []),
  ];
}

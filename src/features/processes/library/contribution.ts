// Makes a company's process one that others may see: how the work is done stays, whose work it is goes. Only what is named
// here is taken over.

import { literally } from '../../../base/literally.ts';
import { present } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { maskPersonal } from '../../../base/texts/personalData.ts';
import { translateIn } from '../../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../../base/texts/uiLocale.ts';
import type { AcceptanceRule } from '../../workflow/document/definition.ts';
import { withTextsChanged } from '../../workflow/document/variables.ts';
import type { ProcessDefinition, ProcessParam, ProcessSlot, ProcessStep } from '../definition/definition.ts';

const SUFFIX = '-contrib';
const MAX_ID_CHARS = 64;

/** How texts name variables and rules. */
const REFERENCE = /(\$\{\w+\}|\[\[rule:[\w.-]{1,64}\]\])/;
/** May be an account, a phone or an amount, in the digits of any language. */
const NUM_RE = /\p{Nd}[\p{Nd},，.٫٬]+\p{Nd}/gu;
/** From here on a number may be an amount that only the company knows. */
const AMOUNT = 1000;
/** How settings name variables and fields, such as `rows[].amount`. */
const VARIABLE = /^[a-z_][\w.[\]]*$/i;

export interface ContributionOptions {
  /** All names by which people know the company. */
  readonly enterpriseNames: readonly string[];
  readonly sourceHash: string;
  readonly consentAt: string;
}

/** Such a process is read by people of other companies, so its texts are in the source language. */
const said = (key: string, values?: Readonly<Record<string, string>>) => translateIn(SOURCE_LOCALE, key, values);

interface Scrub {
  readonly text: (text: string) => string;
  /** For what texts and steps refer to: all of them change alike, so that they still find each other. */
  readonly name: (name: string) => string;
}

export function sanitizeForL2(
  definition: ProcessDefinition,
  { enterpriseNames, sourceHash, consentAt }: ContributionOptions,
): ProcessDefinition {
  const scrub: Scrub = {
    text: (text) => scrubText(text, enterpriseNames),
    name: (name) => withNames(name, enterpriseNames, 'company'),
  };
  const { title, description, intents, params, slots, steps, catalog } = definition;
  const { minSeats, scope, jurisdiction, effectiveFrom, effectiveTo, regulationRefs, ruleRefs } = definition;
  return present({
    id: idOf(definition.id, enterpriseNames),
    version: '0.1.0',
    tier: 'L2' as const,
    title: scrub.text(title),
    description: description && scrub.text(description),
    intents: intents.map(scrub.text),
    params: params.map((param) => scrubParam(param, scrub)),
    slots: slots.map((slot) => scrubSlot(slot, scrub)),
    steps: steps.map((step) => scrubStep(step, scrub)),
    catalog: catalog?.map((step) => scrubStep(step, scrub)),
    ...{ minSeats, scope, jurisdiction, effectiveFrom, effectiveTo, ruleRefs: ruleRefs?.map(scrub.name) },
    // The numbers of laws are known to all.
    regulationRefs: regulationRefs?.map((regulation) => ({
      ...withTextsChanged(regulation, (text) => withNames(text, enterpriseNames, OURS)),
      language: regulation.language,
    })),
    provenance: {
      source: said('企业贡献（已脱敏，待审核）'),
      citation: said('来源 {p0}，授权于 {p1}', { p0: sourceHash, p1: consentAt }),
    },
  }) as ProcessDefinition;
}

const OURS = '本企业';

export function scrubText(text: string, enterpriseNames: readonly string[]): string {
  const parts = text.split(REFERENCE).map((part, at) => {
    if (at % 2 === 1) return withNames(part, enterpriseNames, 'company');
    return withNames(maskPersonal(part), enterpriseNames, OURS).replace(NUM_RE, '〔数字〕');
  });
  return parts.join('');
}

/** The longest first: a short one may be a part of it. */
function withNames(text: string, names: readonly string[], replacement: string): string {
  const sorted = names.toSorted((one, other) => other.length - one.length);
  const patterns = sorted.map(patternOf).filter((pattern) => pattern !== '');
  return patterns.length === 0 ? text : text.replace(new RegExp(patterns.join('|'), 'giu'), replacement);
}

const NAME_PARTS = /[\s_-]+|(?<=\p{sc=Han})(?=\w)|(?<=\w)(?=\p{sc=Han})/u;

/** People write "Acme 贸易" with and without the blank, and ids have none. */
function patternOf(name: string): string {
  const parts = name.split(NAME_PARTS).filter((part) => part !== '');
  const pattern = parts.map(literally).join('[\\s_-]*');
  // A few letters also stand within other words.
  return /^[a-z]{1,3}$/i.test(pattern) ? `(?<![a-z])${pattern}(?![a-z])` : pattern;
}

function idOf(id: string, names: readonly string[]): string {
  const own = withNames(id.replace(/_ent\d*$/, ''), names, '');
  return `${headOf(/^[a-z]/i.test(own) ? own : `process${own}`, MAX_ID_CHARS - SUFFIX.length)}${SUFFIX}`;
}

const scrubParam = ({ key, label, type, description, options, required }: ProcessParam, scrub: Scrub): ProcessParam =>
  present({
    ...{ key: scrub.name(key), type, required, label: scrub.text(label) },
    ...{ description: description && scrub.text(description), options: options?.map(scrub.text) },
  }) as ProcessParam;

const scrubSlot = ({ id, capability, keywords, departments }: ProcessSlot, scrub: Scrub): ProcessSlot =>
  present({
    ...{ id: scrub.name(id), capability: scrub.text(capability) },
    ...{ keywords: keywords?.map(scrub.text), departments: departments?.map(scrub.text) },
  }) as ProcessSlot;

function scrubStep(step: ProcessStep, scrub: Scrub): ProcessStep {
  const { id, kind, slot, after, optional, enabledByDefault, modelTier, involvesData, outputKey, toolName } = step;
  const { title, goal, outputSchema, acceptance, scalable, dataSource, toolInput, settings } = step;
  const scrubSettings = <Value>(value: Value): Value =>
    withTextsChanged(value, (text) => (VARIABLE.test(text) ? scrub.name(text) : scrub.text(text)));
  // Where it is written to, who must confirm it and who is called are this company's own business.
  const { sideEffect, timeoutPolicy, ...others } = settings ?? {};
  const { businessKey } = sideEffect ?? {};
  return present({
    ...{ id: scrub.name(id), kind, after: after.map(scrub.name), optional, enabledByDefault, modelTier, involvesData },
    ...{ slot: slot && scrub.name(slot), outputKey: outputKey && scrub.name(outputKey) },
    toolName: toolName && scrub.name(toolName),
    ...{ title: title && scrub.text(title), goal: goal && scrub.text(goal) },
    ...scrubSettings({ outputSchema, scalable, acceptance: acceptance?.filter((rule) => !holdsAmount(rule)) }),
    dataSource: dataSource && scrubSource(dataSource, scrub),
    toolInput:
      toolInput && Object.fromEntries(Object.keys(toolInput).map((name) => [scrub.name(name), '〔由使用方配置〕'])),
    settings:
      settings &&
      present({ ...scrubSettings(others), sideEffect: businessKey && { businessKey: scrub.text(businessKey) } }),
  }) as ProcessStep;
}

const holdsAmount = (rule: AcceptanceRule): boolean =>
  Object.values(rule).some((value) => typeof value === 'number' && Math.abs(value) >= AMOUNT);

function scrubSource({ kind, ref, note }: NonNullable<ProcessStep['dataSource']>, scrub: Scrub) {
  if (kind === 'connector') return { kind: 'upload' };
  const isStep = kind === 'upstream' || kind === 'human';
  return present({ kind, ref: isStep && ref ? scrub.name(ref) : undefined, note: note && scrub.text(note) });
}

// Makes a company's process one that others may see: how the work is done stays, whose work it is goes. Only what is named
// here is taken over.

import { literally } from '../../../base/literally.ts';
import { present } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { translateIn } from '../../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../../base/texts/uiLocale.ts';
import type { ProcessDefinition, ProcessParam, ProcessSlot, ProcessStep } from '../definition/definition.ts';
import { withTextsChanged } from '../definition/parameters.ts';

const SUFFIX = '-contrib';
const MAX_ID_CHARS = 64;

/** References of texts, which must stay whole, and numbers that may be an account's, a phone's or an amount. */
const NUM_RE = /(\$\{\w+\}|\[\[rule:[^\]]*\]\])|\d[\d,，.]{2,}/g;
/** How settings name variables and fields, such as `rows[].amount`. */
const VARIABLE = /^[a-z_][\w.[\]]*$/;

export interface ContributionOptions {
  /** All names by which people know the company. */
  readonly enterpriseNames: readonly string[];
  readonly sourceHash: string;
  readonly consentAt: string;
}

/** Such a process is read by people of other companies, so its texts are in the source language. */
const said = (key: string, values?: Readonly<Record<string, string>>) => translateIn(SOURCE_LOCALE, key, values);

type Scrub = (text: string) => string;

export function sanitizeForL2(
  definition: ProcessDefinition,
  { enterpriseNames, sourceHash, consentAt }: ContributionOptions,
): ProcessDefinition {
  const names = enterpriseNames.map((name) => name.trim()).filter((name) => name !== '');
  const scrub: Scrub = (text) => scrubText(text, names);
  const { title, description, intents, params, slots, steps, catalog } = definition;
  const { minSeats, scope, jurisdiction, effectiveFrom, effectiveTo, regulationRefs, ruleRefs } = definition;
  return present({
    id: idOf(definition.id, names),
    version: '0.1.0',
    tier: 'L2' as const,
    title: scrub(title),
    description: description && scrub(description),
    intents: intents.map(scrub),
    params: params.map((param) => scrubParam(param, scrub)),
    slots: slots.map((slot) => scrubSlot(slot, scrub)),
    steps: steps.map((step) => scrubStep(step, scrub)),
    catalog: catalog?.map((step) => scrubStep(step, scrub)),
    ...{ minSeats, scope, jurisdiction, effectiveFrom, effectiveTo, regulationRefs, ruleRefs },
    provenance: {
      source: said('企业贡献（已脱敏，待审核）'),
      citation: said('来源 {p0}，授权于 {p1}', { p0: sourceHash, p1: consentAt }),
    },
  }) as ProcessDefinition;
}

export function scrubText(text: string, enterpriseNames: readonly string[]): string {
  const withoutNames = withNames(text, enterpriseNames, '本企业');
  return withoutNames.replace(NUM_RE, (_, reference?: string) => reference ?? '〔数字〕');
}

/** The longest first: a short one may be a part of it. */
const withNames = (text: string, names: readonly string[], replacement: string): string => {
  const sorted = names.toSorted((one, other) => other.length - one.length);
  return sorted.length === 0 ? text : text.replace(new RegExp(sorted.map(literally).join('|'), 'gi'), replacement);
};

function idOf(id: string, names: readonly string[]): string {
  const own = withNames(id.replace(/_ent\d*$/, ''), names, '');
  return `${headOf(/^[a-z]/i.test(own) ? own : `process${own}`, MAX_ID_CHARS - SUFFIX.length)}${SUFFIX}`;
}

const scrubParam = ({ key, label, type, description, options, required }: ProcessParam, scrub: Scrub): ProcessParam =>
  present({
    ...{ key, type, required, label: scrub(label) },
    ...{ description: description && scrub(description), options: options?.map(scrub) },
  }) as ProcessParam;

const scrubSlot = ({ id, capability, keywords, departments }: ProcessSlot, scrub: Scrub): ProcessSlot =>
  present({
    ...{ id, capability: scrub(capability) },
    ...{ keywords: keywords?.map(scrub), departments: departments?.map(scrub) },
  }) as ProcessSlot;

function scrubStep(step: ProcessStep, scrub: Scrub): ProcessStep {
  const { id, kind, slot, after, optional, enabledByDefault, modelTier, involvesData, outputKey, toolName } = step;
  const { title, goal, outputSchema, acceptance, scalable, dataSource, toolInput, settings } = step;
  const scrubSettings = <Value>(value: Value): Value =>
    withTextsChanged(value, (text) => (VARIABLE.test(text) ? text : scrub(text)));
  // Where it is written to, who must confirm it and who is called are this company's own business.
  const { sideEffect, timeoutPolicy, ...others } = settings ?? {};
  const { businessKey } = sideEffect ?? {};
  return present({
    ...{ id, kind, slot, after, optional, enabledByDefault, modelTier, involvesData, outputKey, toolName },
    ...{ title: title && scrub(title), goal: goal && scrub(goal) },
    ...scrubSettings({ outputSchema, acceptance, scalable }),
    dataSource: dataSource && scrubSource(dataSource, scrub),
    toolInput: toolInput && Object.fromEntries(Object.keys(toolInput).map((name) => [name, '〔由使用方配置〕'])),
    settings:
      settings && present({ ...scrubSettings(others), sideEffect: businessKey && { businessKey: scrub(businessKey) } }),
  }) as ProcessStep;
}

function scrubSource({ kind, ref, note }: NonNullable<ProcessStep['dataSource']>, scrub: Scrub) {
  if (kind === 'connector') return { kind: 'upload' };
  const isStep = kind === 'upstream' || kind === 'human';
  return present({ kind, ref: isStep ? ref : undefined, note: note && scrub(note) });
}

// What a process lacked when it was started, people say while it runs: their words are searched for it, and the steps that
// wait for it get it.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { literally } from '../../../base/literally.ts';
import { list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { WorkflowInput } from '../../workflow/document/definition.ts';
import {
  applyRunParams,
  type ParamValues,
  paramsNeededAfter,
  workflowParamSpecs,
} from '../../workflow/inputs/parameters.ts';
import { extractPeriod } from '../../workflow/inputs/period.ts';
import type { Attempt } from './attempt.ts';

/** In a longer one an option may stand by chance. */
const MAX_SHORT_REPLY = 100;

export class RunParameters {
  readonly #attempt: Attempt;
  /** Runs whose transcripts were read. */
  readonly #heard = new Set<string>();
  #values: ParamValues;

  constructor(attempt: Attempt) {
    this.#attempt = attempt;
    const given = workflowParamSpecs(attempt.options.workflow).filter(({ defaultValue }) => !isEmpty(defaultValue));
    this.#values = Object.fromEntries(given.map(({ defaultValue, key }) => [key, defaultValue]));
    this.learn('', attempt.options.triggerMessage);
  }

  /** The names of what the steps right behind this one still lack, in their texts or in what their tools get. */
  lackingAfter(nodeId: string): readonly string[] {
    this.#recall();
    const { node, options } = this.#attempt;
    const inputs = (node(nodeId)?.next ?? []).map((id) => node(id)?.config?.input);
    const ofTexts = paramsNeededAfter(options.workflow, nodeId, this.#values).map(labelOf);
    return [...new Set([...ofTexts, ...this.lackingIn(inputs)])];
  }

  lackingIn(toolInput: unknown): readonly string[] {
    const written = JSON.stringify(toolInput);
    return this.#lacking()
      .filter(({ key }) => written.includes(`\${${key}}`))
      .map(labelOf);
  }

  /** `nodeId` is the step at which a person said it. Never fails: what can't be used is told in the group. */
  learn(nodeId: string, reply: string): void {
    this.#recall();
    const lacking = this.#lacking();
    if (reply.trim() === '' || lacking.length === 0) return;
    const found = lacking.flatMap((param) => {
      const value = valueIn(reply, param);
      return value === undefined ? [] : [[param.key, value] as const];
    });
    for (const [key, value] of found) this.#fill(nodeId, { ...this.#values, [key]: value });
  }

  #lacking(): readonly WorkflowInput[] {
    return workflowParamSpecs(this.#attempt.options.workflow).filter(({ key }) => isEmpty(this.#values[key]));
  }

  /** What people said before a restart, or in the run that this one takes the place of. */
  #recall(): void {
    const { options, runId } = this.#attempt;
    const { rerunOfRunId = '' } = options;
    const unheard = [rerunOfRunId, runId].filter((id) => id !== '' && !this.#heard.has(id));
    if (unheard.length === 0) return;
    for (const id of unheard) this.#heard.add(id);
    for (const { nodeId, words } of this.#attempt.saidByPeople(unheard)) this.learn(nodeId, words);
  }

  #fill(nodeId: string, values: ParamValues): void {
    try {
      applyRunParams(this.#attempt.options.workflow, values);
      this.#values = values;
    } catch (error) {
      const content = messageOf(error);
      if (!this.#attempt.isNewNotice(content)) return;
      this.#attempt.say(nodeId || undefined, { speakerId: 'system', speakerName: t('系统'), kind: 'system', content });
    }
  }
}

const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === '';
const labelOf = ({ key, label }: WorkflowInput): string => text(label) || key;

/** "12万" isn't 12, nor is "1.5k" 1.5: somebody has to write it out. */
const WHOLE_NUMBER =
  /-?\d+(?:\.\d+)?(?!\.?\d|\s*(?:[百千]?[万亿]|[百千](?![克米瓦卡分])|k\b|million|thousand|ألف|مليون|triệu|nghìn|ngàn|ribu|juta))/i;

/** "客户名称：甲公司", one of the options, or for a date the month that it is about. */
function valueIn(reply: string, param: WorkflowInput): string | undefined {
  const named = new RegExp(
    `(?:${literally(labelOf(param))}|${literally(param.key)})\\s*(?:[:：=]|是|为)\\s*((?:[^\\n，。；,;]|(?<=\\d),(?=\\d{3}(?!\\d)))+)`,
  );
  const said = named.exec(reply)?.[1]?.trim();
  switch (param.type) {
    case 'enum': {
      const options = list(param.options).map((option) => text(option));
      const place = said ?? (reply.length <= MAX_SHORT_REPLY ? reply : '');
      const mentioned = options.filter((option) => option !== '' && place.includes(option));
      return mentioned.length === 1 ? mentioned[0] : undefined;
    }
    case 'number':
      return WHOLE_NUMBER.exec((said ?? '').replaceAll(',', ''))?.[0];
    case 'date':
      return /\d{4}-\d{2}-\d{2}/.exec(said ?? reply)?.[0] ?? extractPeriod(said ?? reply);
    default:
      return said || undefined;
  }
}

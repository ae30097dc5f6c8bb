// Makes the steps of a workflow from one step of a plan: work of an employee, a decision of a person, or one after the other.

import { containsHanText } from '../../../../base/texts/hanText.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { NodeConfig, WorkflowNode } from '../../document/definition.ts';
import { freeName } from '../../document/freeName.ts';
import { fieldKind } from '../reading/fields.ts';
import { plain } from '../reading/markup.ts';
import { mapContractRoots } from '../reading/planFolder.ts';
import type { PlanNode } from '../reading/steps.ts';

/**
 * Turns one plan step into one or two workflow nodes. segmentOf first gathers the step's text,
 * then lets the executor choose the shape: an llm_call, a human_confirm, or the first leading to
 * the second. Ids are claimed in the set that the caller passes in, so steps of one workflow have
 * to share that set. Requirements are worked out from the customer inputs and hang on the llm_call
 * node alone.
 */
export interface Segment {
  readonly num: string;
  /** From the one where it begins to the one where it ends, each leading to the next. */
  readonly nodes: readonly [WorkflowNode, ...WorkflowNode[]];
}

export interface SegmentPlace {
  readonly taskId: string;
  readonly roles: readonly string[];
  readonly contractRoots: readonly string[];
  /** Ids that other steps have; its own ones are added. */
  readonly taken: Set<string>;
}

export function segmentOf(node: PlanNode, place: SegmentPlace): Segment {
  const { num, name, executor, tools, customerInputs, deliverable } = node;
  const told = mapContractRoots(instructionsOf(node), place.contractRoots);
  const plan = { ref: num, tools };
  // The id is claimed at once, so that the second node of a step already sees the first one's.
  // Each run of characters outside ASCII letters, digits and underscore becomes one underscore:
  // "2.1" with "_review" asks for step_2_1_review.
  const newNode = (type: WorkflowNode['type'], suffix: string, title: string, config: NodeConfig): WorkflowNode => {
    const id = freeName(`step_${num.replaceAll(/\W+/g, '_')}${suffix}`, place.taken);
    place.taken.add(id);
    return { id, type, name: title, config: { ...config, plan }, next: [] };
  };
  const work = (goal: string) => {
    // The first role gets the work; the whole list goes along as candidates, copied because the
    // place's own is readonly.
    const [roleId = ''] = place.roles;
    const requires = requiresFromCustomerInputs(customerInputs, `${place.taskId}.${num}`);
    return newNode('llm_call', '', name, {
      ...{ roleId, candidateRoleIds: [...place.roles], goal, mode: 'single' },
      ...(deliverable && { deliverable }),
      ...(requires.length > 0 && { requires }),
    });
  };
  const review = (suffix: string, title: string) =>
    newNode('human_confirm', suffix, title, { question: told, ...reviewLabels() });
  const own = (suffix: string) =>
    newNode('human_confirm', suffix, name, {
      question: t('这一步由人来做，做完后写下结果：\n{p0}', { p0: told }),
      ...{ requireComment: true, approveLabel: t('已完成') },
    });
  // There is no default: with the declared return type, a new executor without a case fails to
  // compile.
  switch (executor) {
    case 'ai':
      return { num, nodes: [work(told)] };
    case 'ai_review':
      return { num, nodes: joined(work(told), review('_review', t('审核：{p0}', { p0: name }))) };
    case 'review':
      return { num, nodes: [review('', name)] };
    case 'human':
      return { num, nodes: [own('')] };
    case 'human_ai_prep':
      return {
        num,
        nodes: joined(
          work(t('这一步由人来做。只准备他需要的材料，不要替他完成：\n{p0}', { p0: told })),
          own('_person'),
        ),
      };
  }
}

/**
 * A function and not a constant, so that the words are translated at each call and not once at
 * loading.
 */
export const reviewLabels = () => ({
  approveLabel: t('审核通过'),
  rejectLabel: t('退回上一步返工'),
  rejectEffect: t('把修改意见交给上一步重新处理，完成后再次回到本确认环节。'),
});

/**
 * Changes the first node in place, so a pair must be joined once only, or the link would stand
 * twice.
 */
function joined(first: WorkflowNode, second: WorkflowNode): [WorkflowNode, WorkflowNode] {
  first.next.push(second.id);
  return [first, second];
}

/** All that the plan says of the step: whoever does it doesn't see the plan. */
function instructionsOf({ name, fields, notes }: PlanNode): string {
  const colon = containsHanText(name) ? '：' : ': ';
  // Keys of no known kind stay in, since fieldKind gives undefined for them; the executor already
  // shows in the shape of the nodes.
  const said = fields.filter(({ key }) => fieldKind(key) !== 'executor' && fieldKind(key) !== 'depends');
  return [name, ...said.map(({ key, value }) => `${key}${colon}${plain(value)}`), ...notes].join('\n');
}

const MAIL = /邮箱|邮件账号|mailbox|e-?mail account|smtp|imap/i;
const MOST_INPUTS = 10;
const MOST_INPUT_CHARS = 120;
const MOST_ID_CHARS = 64;

export type NodeRequirement =
  | 'mail'
  | { readonly kind: 'customer_input'; readonly id: string; readonly items: readonly string[] };

/** What must be there before the step begins. */
export function requiresFromCustomerInputs(inputs: readonly string[], ref: string): readonly NodeRequirement[] {
  // Inputs about mail go first, so they use up none of the ten places: of 12 inputs with one about
  // mail, 11 remain and 10 are kept.
  const items = inputs
    .filter((input) => !MAIL.test(input))
    .map((input) => input.slice(0, MOST_INPUT_CHARS))
    .slice(0, MOST_INPUTS);
  // Dots and hyphens survive, so task T1 with step 2.1 gives T1.2.1.
  const id = ref.replaceAll(/[^\w.-]/g, '_').slice(0, MOST_ID_CHARS);
  // Several mail inputs still make a single 'mail'. They are tested at full length, so a word
  // behind the 120th character counts too. An id that doesn't begin with an ASCII letter or digit
  // yields no customer_input.
  return [
    ...(inputs.some((input) => MAIL.test(input)) ? (['mail'] as const) : []),
    ...(items.length > 0 && /^[A-Za-z\d]/.test(id) ? [{ kind: 'customer_input', id, items } as const] : []),
  ];
}

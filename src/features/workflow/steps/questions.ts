// Asking people: whether a step is right, and what an employee needs to know in the middle of one. An employee's question
// is on disk before it is asked, so that a restart asks it again and the answer isn't lost.

import { present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { untilAborted } from '../../../base/untilAborted.ts';
import { nameOf } from '../document/definition.ts';
import type { ConfirmContext, ErrorMarks, HumanDecision, HumanInputRequest } from '../engine/executors.ts';
import { nodeVariable, VARIABLE } from '../engine/run.ts';
import { watchWait } from './longWait.ts';
import type { Step } from './stepContext.ts';

const MAX_AGENT_HUMAN_ROUNDS = 3;

type Card = Partial<Omit<ConfirmContext, 'signal'>>;

/** Throws when the run ends meanwhile, or when nobody answers in the time that the step allows. */
export async function askPerson(
  step: Step,
  question: string,
  card: Card = {},
  stop = step.live.signal,
): Promise<HumanDecision> {
  const { live, node } = step;
  const { run, workflow } = live;
  const { approveLabel, rejectLabel, approveEffect, rejectEffect } = card;
  const labels = { approveLabel, rejectLabel, approveEffect, rejectEffect };
  using limit = watchWait(step, question);
  const signal = AbortSignal.any([stop, limit.signal]);
  using _wait = live.beginWait(node);
  const inputSnapshot = live.snapshot();
  live.emit('node:waiting_human', { node, question, ...labels, inputSnapshot });
  const context = {
    inputSnapshot,
    ...card,
    ...labels,
    ...{ runId: run.id, workflowId: workflow.id, nodeId: node.id, nodeName: nameOf(node), signal },
  };
  const answer = await untilAborted(live.executors.humanConfirm(question, context), signal);
  return typeof answer === 'boolean' ? { approved: answer, respondedAt: Date.now() } : decisionOf(answer);
}

const decisionOf = ({ approved, reply, selectedOption, respondedAt, targetNodeIds, unattended }: HumanDecision) =>
  present({
    approved: approved === true,
    reply: text(reply).trim() || undefined,
    selectedOption: text(selectedOption).trim() || undefined,
    respondedAt: respondedAt ?? Date.now(),
    targetNodeIds,
    unattended,
  });

/** What a person chose and wrote. */
export const wordsOf = ({ selectedOption, reply }: Pick<HumanDecision, 'selectedOption' | 'reply'>): string =>
  [selectedOption, reply].filter((words) => words).join('\n');

/** Lets an employee ask in the middle of a step, a few times. `task` is the part of a step that does several things. */
export function askForStep(step: Step, task?: string): (request: HumanInputRequest) => Promise<string> {
  let rounds = 0;
  return async (request) => {
    rounds += 1;
    if (rounds <= MAX_AGENT_HUMAN_ROUNDS) return await ask(step, { ...request, nodeId: step.node.id, task });
    const message = t(
      '当前步骤已请求 3 次补充仍未交付，已停止自动追问。请检查最后的缺失信息和已生成文件，再重试此步骤。',
    );
    throw Object.assign(new Error(message), { __workflowNoRetry: true } satisfies ErrorMarks);
  };
}

interface OpenQuestion extends HumanInputRequest {
  readonly nodeId: string;
  readonly task?: string | undefined;
}

async function ask(step: Step, open: OpenQuestion): Promise<string> {
  const { live, node } = step;
  const { variables } = live;
  const { task, question, detail, options } = open;
  const requestId = open.requestId ?? (task === undefined ? undefined : `${node.id}-${task}`);
  const key = requestId ?? node.id;
  variables[VARIABLE.agentQuestions] = { ...record(variables[VARIABLE.agentQuestions]), [key]: open };
  await live.checkpoint();
  const card = present({ requestId, detail, options });
  const answer = wordsOf(await live.withoutSeats(node, () => askPerson(step, question, card), task));
  const { [key]: _, ...others } = record(variables[VARIABLE.agentQuestions]);
  variables[VARIABLE.agentQuestions] = others;
  keepReply(step, answer, task);
  await live.checkpoint();
  return answer;
}

/** Every later attempt at the step hears it too. */
function keepReply({ live: { variables }, node }: Step, answer: string, task: string | undefined): void {
  const added = (before: unknown) => [text(before), answer].filter((words) => words !== '').join('\n');
  if (task === undefined) {
    const name = nodeVariable(node, 'human_reply');
    variables[name] = added(variables[name]);
  } else {
    const name = nodeVariable(node, 'task_human_replies');
    const replies = record(variables[name]);
    variables[name] = { ...replies, [task]: added(replies[task]) };
  }
}

/** Asks again what was open when the process ended. */
export async function askOpenQuestions(step: Step, task?: string): Promise<void> {
  const open = Object.values(record(step.live.variables[VARIABLE.agentQuestions])) as OpenQuestion[];
  for (const question of open) {
    if (question.nodeId === step.node.id && question.task === task) await ask(step, question);
  }
}

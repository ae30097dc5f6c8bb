// Replies to prompts of our own that demand a form. Such a prompt begins with a line like `[task:intent-route]`.

import type { ModelRequest } from '../forms/modelForm.ts';
import { practiceAnswer } from './tasks/council.ts';
import { mergedFindings, segmentReply } from './tasks/documents.ts';
import { questionReply, speakerReply, summaryReply } from './tasks/groups.ts';
import { acceptanceReply, agentGoalReply, goalReply } from './tasks/judgements.ts';
import { memoryReply } from './tasks/memory.ts';
import { modelCheckReply } from './tasks/modelCheck.ts';
import { paperReply } from './tasks/papers.ts';
import { hostReply, roleReply } from './tasks/prompts.ts';
import { recapReply } from './tasks/recap.ts';
import { checklistReply, coverageReply, mergeReply } from './tasks/requirements.ts';
import { supplementReply, workflowReply } from './tasks/workflows.ts';

/**
 * Pairs the tag at the start of a system prompt with the function that writes the reply. The keys
 * have the form that `taskOf` returns, so a tag that changes in a prompt has to change here too.
 * Each entry takes the whole request and gives back one string; some ignore the request and return
 * a fixed one, such as the refusal for `approval-review`.
 */
export const taskReplies: Readonly<Record<string, (request: ModelRequest) => string>> = {
  acceptance: acceptanceReply,
  'agent-goal': agentGoalReply,
  'approval-review': () => JSON.stringify({ verdict: 'deny', rationale: '练习模型不会判断，请你自己决定' }),
  checklist: checklistReply,
  'checklist-merge': mergeReply,
  coverage: coverageReply,
  'document-merge': mergedFindings,
  'document-segment': segmentReply,
  'conversation-recap': recapReply,
  'goal-judge': goalReply,
  'intent-route': () =>
    JSON.stringify({
      kind: 'single',
      members: ['general_assistant'],
      taskName: '',
      departmentId: '',
      reason: '练习模型',
    }),
  'knowledge-facts': paperReply,
  'memory-distiller': memoryReply,
  'model-advice': practiceAnswer,
  'model-check': modelCheckReply,
  'next-speaker': speakerReply,
  'prompt-studio': roleReply,
  // It has no opinion: the words of the request decide.
  'routing-judge': () => '{}',
  'prompt-studio-host': hostReply,
  'question-reply': questionReply,
  'summary-card': summaryReply,
  'workflow-draft': workflowReply,
  'workflow-supplement': supplementReply,
};

/**
 * Only a tag at the very start counts, after blanks at most: without the `m` flag `^` doesn't
 * match at later lines, so a tag quoted further down is ignored. `[task:goal-judge]` gives
 * `goal-judge`; a prompt without a tag gives the empty string, which has no entry in
 * `taskReplies`.
 */
export const taskOf = ({ system }: ModelRequest): string => /^\s*\[task:([\w-]+)\]/.exec(system)?.[1] ?? '';

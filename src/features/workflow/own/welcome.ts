// The workflow that stands in a new account, for people to try. It speaks the language of the windows for as long as nobody
// has given it words of their own.

import { i18nKey, localeForms, t } from '../../../base/texts/translate.ts';
import type { WorkflowDefinition } from '../document/definition.ts';

export const WELCOME_ID = 'default-welcome';

const NAME = i18nKey('默认欢迎流');
const DESCRIPTION = i18nKey('演示：开始 → LLM 问候 → 结束（可在 userData/workflows.json 编辑）');
const PROMPT = i18nKey('用一句话向用户问好。');
const STEPS: Readonly<Record<string, string>> = {
  wf_start: i18nKey('开始'),
  wf_llm: i18nKey('问候'),
  wf_end: i18nKey('结束'),
};

export function welcomeWorkflow(now: number): WorkflowDefinition {
  const { wf_start = '', wf_llm = '', wf_end = '' } = STEPS;
  return {
    ...{ id: WELCOME_ID, name: t(NAME), description: t(DESCRIPTION), version: 1, createdAt: now, updatedAt: now },
    nodes: [
      { id: 'wf_start', type: 'start', name: t(wf_start), config: {}, next: ['wf_llm'] },
      { id: 'wf_llm', type: 'llm_call', name: t(wf_llm), config: { prompt: t(PROMPT) }, next: ['wf_end'] },
      { id: 'wf_end', type: 'end', name: t(wf_end), config: {}, next: [] },
    ],
  };
}

/** Any other workflow is as it was. */
export function inThisLanguage(workflow: WorkflowDefinition): WorkflowDefinition {
  if (workflow.id !== WELCOME_ID || !localeForms(NAME).includes(workflow.name)) return workflow;
  const nodes = workflow.nodes.map((node) => {
    const name = STEPS[node.id];
    return name && localeForms(name).includes(node.name ?? '') ? { ...node, name: t(name) } : node;
  });
  return { ...workflow, name: t(NAME), description: t(DESCRIPTION), nodes };
}

// For tests: asks the practice model for a reply in a fixed form, as the application does through the runtime service.

import assert from 'node:assert/strict';
import type { ModelRequest } from '../../forms/modelForm.ts';
import { taskOf, taskReplies } from '../tasks.ts';

/** The prompt's first line names the form, such as `[task:checklist]`. */
export async function askPractice(prompt: string): Promise<string> {
  const [system = '', ...question] = prompt.split('\n');
  const parts = [{ kind: 'text', text: question.join('\n') }] as const;
  const request: ModelRequest = {
    ...{ model: 'practice', system, tools: [], toolChoice: 'none', stream: false },
    messages: [{ role: 'user', parts }],
  };
  return taskReplies[taskOf(request)]?.(request) ?? assert.fail(system);
}

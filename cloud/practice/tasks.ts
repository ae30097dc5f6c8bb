// Replies to prompts of our own that demand a form. Such a prompt begins with a line like `[task:intent-route]`.

import type { ModelRequest } from '../forms/modelForm.ts';

export const taskReplies: Readonly<Record<string, (request: ModelRequest) => string>> = {
  'intent-route': () =>
    JSON.stringify({
      kind: 'single',
      members: ['general_assistant'],
      taskName: '',
      departmentId: '',
      reason: '练习模型',
    }),
};

export const taskOf = ({ system }: ModelRequest): string => /^\s*\[task:([\w-]+)\]/.exec(system)?.[1] ?? '';

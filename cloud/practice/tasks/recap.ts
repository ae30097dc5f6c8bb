// The practice model sums a conversation up by its ends.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

const MAX_LINE = 160;

export function recapReply(request: ModelRequest): string {
  const [, conversation = ''] = /<transcript>\n([\s\S]*)\n<\/transcript>/.exec(lastText(request)) ?? [];
  const lines = conversation.split('\n');
  return [...new Set([lines[0], lines.at(-1)])].map((line = '') => `- ${line.slice(0, MAX_LINE)}`).join('\n');
}

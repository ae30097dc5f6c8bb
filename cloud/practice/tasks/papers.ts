// The practice model finds no facts in a paper, but says with its first lines what it is.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

export function paperReply(request: ModelRequest): string {
  const [, paper = ''] = /<attachment[^>]*>([\s\S]*?)<\/attachment>/.exec(lastText(request)) ?? [];
  return JSON.stringify({ facts: [], memories: [], summary: paper.trim().split('\n').slice(0, 2).join(' ') });
}

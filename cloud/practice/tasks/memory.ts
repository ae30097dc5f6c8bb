// The practice model remembers what people say that they like.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

export const memoryReply = (request: ModelRequest): string =>
  JSON.stringify(
    Array.from(
      lastText(request).matchAll(/^\[user\]: (.*(?:喜欢|以后都|\bprefer\b|\blike my\b).*)$/gim),
      ([, content]) => ({
        type: 'requirement',
        content,
        importance: 0.9,
      }),
    ),
  );

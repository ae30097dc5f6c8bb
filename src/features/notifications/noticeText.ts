// Texts for notices, which may stand on a locked screen for everybody to read: short, on one line, without secrets.

import { redactSecrets } from '../../base/log/redaction.ts';

const MAX_BODY = 160;
const MARKUP = /```\w*|[*_`#>]+(?=\S)|(?<=\S)[*_`]+|!?\[([^\]]*)\]\([^)]*\)/g;

export function clip(text: string, max: number): string {
  const characters = [...text];
  return characters.length > max ? `${characters.slice(0, max - 1).join('')}…` : text;
}

export const safeBody = (text: string, max = MAX_BODY): string =>
  clip(
    redactSecrets(
      text
        .replace(MARKUP, '$1')
        .replace(/[\s\u0000-\u001f\u007f]+/g, ' ')
        .trim(),
    ),
    max,
  );

// Why the local model can't do what was asked, in a sentence for people: a source text, which the desktop translates.

import type { LocalModelFailure } from '../contract.ts';

export class Problem extends Error {
  readonly more: Pick<LocalModelFailure, 'code' | 'values'>;

  constructor(message: string, more: Problem['more'] = {}) {
    super(message);
    this.more = more;
  }
}

// Asks the user before something that can't be undone.

import { shallowRef } from 'vue';

export interface Question {
  readonly text: string;
  /** What the button that goes ahead says. */
  readonly action: string;
  readonly answer: (goAhead: boolean) => void;
}

export const question = shallowRef<Question>();

export function confirmed(text: string, action: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const answer = (goAhead: boolean) => {
    question.value = undefined;
    resolve(goAhead);
  };
  question.value = { text, action, answer };
  return promise;
}

// Asks the user before something that can't be undone, or costs something.

import { shallowRef } from 'vue';

export interface Question {
  readonly text: string;
  /** What the button that goes ahead says. */
  readonly action: string;
  /** A third way, which also answers the question with no. */
  readonly other?: OtherWay;
  readonly answer: (goAhead: boolean) => void;
}

export interface OtherWay {
  /** What its button says. */
  readonly action: string;
  readonly take: () => void;
}

export const question = shallowRef<Question>();

export function confirmed(text: string, action: string, other?: OtherWay): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const answer = (goAhead: boolean) => {
    question.value = undefined;
    resolve(goAhead);
  };
  const take = () => {
    answer(false);
    other?.take();
  };
  question.value = { text, action, answer, ...(other && { other: { ...other, take } }) };
  return promise;
}

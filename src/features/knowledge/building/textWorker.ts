// Keeps the text of one document after the other and answers what is asked of it.

import { parentPort } from 'node:worker_threads';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { DocumentText } from './documentText.ts';
import type { TextAnswer, TextQuestion } from './textThread.ts';

const text = new DocumentText();

parentPort?.on('message', ({ call, args }: TextQuestion) => {
  let answer: TextAnswer;
  try {
    const method = text[call] as (...given: readonly unknown[]) => unknown;
    answer = { result: method.apply(text, [...args]) };
  } catch (error) {
    answer = { failure: messageOf(error) };
  }
  parentPort?.postMessage(answer);
});

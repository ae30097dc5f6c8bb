// What is stored of a new utterance: people's words as they were written, everybody else's without leaked internals and
// without the marker by which a reply waits for a decision.

import { t } from '../../../base/texts/translate.ts';
import { stripLeakedInternals } from '../replies/leaks.ts';
import { parseWaitHuman } from '../replies/waitHuman.ts';
import type { NewUtterance } from './utterance.ts';

const peoplesKinds = new Set(['trigger', 'interjection']);
const speakersWithoutQuestions = new Set(['user', 'system']);

export function cleanUtterance(utterance: NewUtterance): NewUtterance {
  const { content: written, kind, speakerId } = utterance;
  if (peoplesKinds.has(kind)) return utterance;
  const content = stripLeakedInternals(written);
  const mayAsk = kind !== 'system' && !speakersWithoutQuestions.has(speakerId);
  const { waitForHuman, options: offered, cleanText } = parseWaitHuman(mayAsk ? content : '');
  if (waitForHuman) {
    const { options: given = [], ...others } = utterance;
    const options = given.length > 0 ? given : offered;
    return {
      ...others,
      content: cleanText || t('需要你决定后才能继续。'),
      pendingHumanInput: true,
      ...(options.length > 0 && { options }),
    };
  }
  const isEmptied = content.trim() === '' && written.trim() !== '';
  return {
    ...utterance,
    content: isEmptied ? t('这一轮我没答到点上（只复述了内部设定）。请再说一次你的需求，或换个说法。') : content,
  };
}

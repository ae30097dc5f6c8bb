/*
 * Checks with tables how recognised text is cleaned and whose text wins. The first table goes
 * through `cleanFinalText`, the second gives `pickStreamingText` what each model heard along with
 * a language, which may be empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cleanFinalText, pickStreamingText } from './recognisedText.ts';

// The language follows from the text, not from the tag: "<|en|>" with only digits yields none. Two
// Chinese characters against one word make "zh", one against two makes "en".
for (const [raw, text, language] of [
  ['<|zh|><|NEUTRAL|>你 好 WORLD', '你好 world', 'zh'],
  ['Hello World 好', 'hello world 好', 'en'],
  ['<|en|>  12  ', '12', undefined],
  [undefined, '', undefined],
] as const) {
  test(`the final text "${raw}" reads "${text}"`, () => {
    // The strict comparison tells a missing key from an undefined one, so `language` is left out
    // here.
    assert.deepEqual(cleanFinalText(raw), { text, ...(language && { language }) });
  });
}

const [zh, both, ar] = ['asr-stream-zh', 'asr-stream-zh-en', 'asr-stream-ar'];

// In the row with noise, 5 of 16 characters are Arabic, short of the 60% needed, so the Chinese
// model is taken.
for (const [what, heard, language, text, model] of [
  ['Chinese', { [zh]: '打 开<unk>门', [both]: 'open' }, 'zh-CN', '打开门', 'zipformer-ctc-zh'],
  ['Chinese that only the bilingual model heard', { [both]: '你 好' }, 'zh', '你好', 'zipformer-bilingual'],
  ['English', { [zh]: '', [both]: 'OPEN IT' }, 'en-US', 'open it', 'zipformer-bilingual'],
  ['English without its model', { [zh]: '门' }, 'en-US', undefined, undefined],
  ['French', { [zh]: '门', [both]: 'la porte' }, 'fr', undefined, undefined],
  ['Arabic', { [zh]: '门', [ar]: ' مرحبا  بك ' }, 'ar', 'مرحبا بك', 'dolphin-ar'],
  ['what sounds English', { [zh]: '欧喷', [both]: 'OPEN THE DOOR' }, '', 'open the door', 'zipformer-bilingual'],
  ['what sounds Arabic', { [zh]: '门', [ar]: 'مرحبا، بك' }, '', 'مرحبا، بك', 'dolphin-ar'],
  ['noise in the Arabic ear', { [zh]: '门', [ar]: 'open the door مرحبا' }, '', '门', 'zipformer-ctc-zh'],
  ['silence', { [zh]: '' }, '', '', 'zipformer-ctc-zh'],
  ['nobody', {}, '', undefined, undefined],
] as const) {
  test(`of those who listened, the right one writes ${what}`, () => {
    const picked = pickStreamingText(new Map(Object.entries(heard)), language);
    assert.deepEqual(picked, text === undefined ? undefined : { text, model });
  });
}

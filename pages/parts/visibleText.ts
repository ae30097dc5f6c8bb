// What an AI does as a person has to see it before saying yes: nothing in the text can hide, or turn around what stands
// beside it.

/** Emojis and several scripts are written with joiners and selectors. */
const UNSEEN =
  /(?!\n|\t|\r\n|\p{Join_Control}|\p{Variation_Selector})[\p{Cc}\p{Default_Ignorable_Code_Point}\u2028\u2029\u2800]/gu;
/** More of them would push the rest out of sight. */
const MANY_EMPTY_LINES = /\n(?:[^\S\n]*\n){4,}/g;

export const visibleText = (text: string): string =>
  text
    .replace(UNSEEN, (character) => `⟨U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}⟩`)
    .replace(MANY_EMPTY_LINES, (lines) => `\n⟨${lines.split('\n').length - 2} × ↵⟩\n`);

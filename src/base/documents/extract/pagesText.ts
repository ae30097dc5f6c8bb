// How the pages of a document stand in its text. Whoever cuts the text into pieces finds the pages again by these lines.

import { t } from '../../texts/translate.ts';

export interface PageText {
  /** From 1. */
  readonly page: number;
  readonly text: string;
}

export const pagesText = (pages: readonly PageText[]): string =>
  pages.map(({ page, text }) => t('[第 {p0} 页]\n{p1}', { p0: page, p1: text })).join('\n\n');

// Files as people and models name them in texts.

import { literally } from '../../../base/literally.ts';

/** A result that people take home. */
export const DELIVERABLE_FILE =
  /[\w\u4e00-\u9fa5()（）.-]+\.(?:md|docx?|xlsx?|csv|pptx?|pdf|html?|json|txt|png|jpg|jpeg|zip|mp4|mp3|svg)\b/i;

/** Scripts and styles only help to make a result. */
export const isScript = (path: string): boolean => /\.(?:py|m?js|cjs|ts|sh|ps1|bat|css)$/i.test(path);

/** The last part of a path of any system. */
export const baseNameOf = (path: string): string =>
  path.replaceAll('\\', '/').replace(/\/+$/, '').split('/').at(-1) ?? '';

/** Whether the text names the file of this path, not one whose name only holds it. */
export const mentionsFile = (text: string, path: string): boolean => placesOfName(text, baseNameOf(path)).length > 0;

/** Where the name begins in the text. */
export function placesOfName(text: string, name: string): number[] {
  if (name === '') return [];
  const pattern = new RegExp(`(?<![\\w.-])${literally(name)}(?!\\.?\\w)`, 'gi');
  return Array.from(text.matchAll(pattern), ({ index }) => index);
}

/** A step's output as later steps get it: no result of the run. */
export const isHandoffCopy = (relativePath: string): boolean =>
  /^intermediate[\\/]node-output-[0-9a-f]+\.md$/.test(relativePath);

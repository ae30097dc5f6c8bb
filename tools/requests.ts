// Finds requests that are declared but that nobody answers, and pushes that nobody sends: types alone don't notice them.

import type { Source } from './floors.ts';

const declaration = /^ {2}([A-Z][A-Z0-9_]+): /gm;
const fragment = /export interface \w+(Requests|Pushes) \{\n([\s\S]*?)\n\}/g;
/** Features call what installs an answer `handle`, or `command` where it does more. */
const answered = /\b(?:handle|handleGated|command)\(\s*'(\w+)'/g;
const named = /(?<!\bonPush\(|\bSent<)'([A-Z][A-Z0-9_]+)'/g;

/** One line each, its declaration's file first. */
export function idleRequests(sources: readonly Source[]): string[] {
  const product = sources
    .filter(({ path }) => /^src\/(?!bridge\/(?!eventBus))/.test(path) && !/\.test\.ts$|\/testing\//.test(path))
    .map(({ text }) => text);
  const found = (pattern: RegExp) =>
    new Set(product.flatMap((text) => [...text.matchAll(pattern)].map(([, name]) => name)));
  const [answers, names] = [found(answered), found(named)];
  return sources
    .filter(({ path }) => path.startsWith('src/bridge/requests/'))
    .flatMap(({ path, text }) =>
      [...text.matchAll(fragment)].flatMap(([, kind, body = '']) =>
        [...body.matchAll(declaration)].flatMap(([, name]) => {
          if (kind === 'Requests') return answers.has(name) ? [] : [`${path}: nobody answers ${name}`];
          return names.has(name) ? [] : [`${path}: nobody sends ${name}`];
        }),
      ),
    );
}

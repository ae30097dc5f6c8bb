/*
 * Reads the styles of all components and style sheets below this folder as plain lines and holds
 * their declarations against the common scale, with one test for each kind of value. No page is
 * drawn: a pattern picks the declarations, a second check judges their values.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

const styles = globSync('**/*.{vue,css}', { cwd: import.meta.dirname }).flatMap((path) => {
  const text = readFileSync(join(import.meta.dirname, path), 'utf8');
  // Of a component only what follows its first style tag counts; one without styles gives nothing.
  const css = path.endsWith('.css') ? text : (text.split(/<style[^>]*>/)[1] ?? '');
  return css.split('\n').map((line) => ({ path, line: line.trim() }));
});

const fits = (pattern: RegExp) => (value: string) => pattern.test(value);
/** A hairline, or steps of 4 px. */
const isInSteps = (value: string) =>
  [...value.matchAll(/([\d.]+)px/g)].every(([, length]) => length === '1' || Number(length) % 4 === 0);

// For distances, `4px 12px` passes, `6px` is reported, and a value without px passes because there
// is no length to object to.
for (const [what, declared, isAllowed] of [
  ['sizes of type', /^font-size: (.*);/, fits(/^(var\(--font-\w+\)|inherit|calc\(var\(--avatar.*)$/)],
  ['corners', /^border-radius: (.*);/, fits(/^(var\(--round(-\w+)?\)|\d+%)$/)],
  ['shadows', /^box-shadow: (.*);/, fits(/^var\(--shadow-\w+\)$/)],
  ['layers', /^z-index: (.*);/, fits(/^var\(--layer-\w+\)$/)],
  ['widths of windows', /^@media \(width (.*)\)/, fits(/^< (760|1100)px$/)],
  ['distances', /^(?:(?:row-|column-)?gap|(?:padding|margin|inset)[a-z-]*): (.*);/, isInSteps],
] as const) {
  test(`all pages take their ${what} from the one scale`, () => {
    const others = styles.filter(({ line }) => {
      const value = declared.exec(line)?.[1];
      return value !== undefined && !isAllowed(value);
    });
    assert.deepEqual(others, []);
  });
}

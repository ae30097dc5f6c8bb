// Pictures inside of Office files. Those of headers and slide masters are most likely logos.

import { readFileSync, statSync } from 'node:fs';
import { posix } from 'node:path';
import { MAX_EXTRACT_BINARY_BYTES } from '../../../base/documents/extract/extract.ts';
import { ZipParts } from '../../../base/documents/extract/zipParts.ts';
import { isImage } from './files.ts';

export interface OfficeImage {
  readonly name: string;
  /** It stands on every page. */
  readonly logoHint: boolean;
  readonly data: () => Buffer;
}

/** Smaller ones are lines and dots. */
const MIN_BYTES = 1500;
const MAX_BYTES = 20 * 1024 * 1024;
const MAX_RELATIONS_BYTES = 1024 * 1024;

const NOWHERE = /(?!)/;
const kinds: Readonly<Record<string, { readonly media: string; readonly onEveryPage: RegExp }>> = {
  '.docx': { media: 'word/media/', onEveryPage: /^word\/_rels\/(?:header|footer)\d*\.xml\.rels$/ },
  '.pptx': { media: 'ppt/media/', onEveryPage: /^ppt\/slide(?:Masters|Layouts)\/_rels\/[^/]+\.xml\.rels$/ },
  '.xlsx': { media: 'xl/media/', onEveryPage: NOWHERE },
};

/** Likely logos first, then the largest. None of what is no Office file. Reads the whole file: for threads. */
export function extractOfficeImages(path: string, ext: string, limit = 24): readonly OfficeImage[] {
  const kind = kinds[ext.toLowerCase()];
  if (!kind || statSync(path).size > MAX_EXTRACT_BINARY_BYTES) return [];
  let parts: ZipParts;
  try {
    parts = new ZipParts(readFileSync(path));
  } catch {
    return []; // no archive
  }
  const sizeOf = (name: string) => parts.sizeOf(name) ?? 0;
  const logos = new Set(
    parts.names
      .filter((name) => kind.onEveryPage.test(name) && sizeOf(name) <= MAX_RELATIONS_BYTES)
      .flatMap((name) => mediaNamedIn(parts, name)),
  );
  return parts.names
    .filter((name) => name.startsWith(kind.media) && isImage(name))
    .filter((name) => sizeOf(name) >= MIN_BYTES && sizeOf(name) <= MAX_BYTES)
    .map((part) => ({ part, name: posix.basename(part), size: sizeOf(part) }))
    .map((image) => ({ ...image, logoHint: logos.has(image.name) }))
    .sort((one, other) => Number(other.logoHint) - Number(one.logoHint) || other.size - one.size)
    .slice(0, limit)
    .map(({ part, name, logoHint }) => ({ name, logoHint, data: () => parts.bytes(part) }));
}

function mediaNamedIn(parts: ZipParts, relations: string): readonly string[] {
  try {
    return Array.from(parts.text(relations).matchAll(/\bTarget="([^"]*media\/[^"]*)"/g), ([, target = '']) =>
      posix.basename(target),
    );
  } catch {
    return []; // a damaged part
  }
}

// The text of PowerPoint files, slide by slide: what stands side by side becomes a row, several alike rows a table. Then come
// real tables and the speaker's notes.

import { posix } from 'node:path';
import { t } from '../../texts/translate.ts';
import { MAX_EXTRACTED_TEXT_CHARS, type Reading } from './document.ts';
import { isEncryptedOffice, lockedOffice } from './officeContainer.ts';
import { type PageText, pagesText } from './pagesText.ts';
import { attributeIn, type XmlStart, xmlPieces } from './xml.ts';
import { ZipParts } from './zipParts.ts';

/** In English metric units; about 0.47 cm. */
const SAME_ROW = 170_000;
const MAX_SLIDE_BYTES = 32 * 1024 * 1024;
const PRESENTATION = 'ppt/presentation.xml';

interface Shape {
  readonly text: string;
  /** Nothing where the slide's layout decides. */
  readonly at?: { readonly x: number; readonly y: number };
}

export function extractPptx(bytes: Buffer): Reading {
  if (isEncryptedOffice(bytes)) return lockedOffice();
  const parts = new ZipParts(bytes);
  const slides: PageText[] = [];
  let length = 0;
  for (const [index, slide] of slidesIn(parts).entries()) {
    if ((parts.sizeOf(slide) ?? 0) > MAX_SLIDE_BYTES || length > MAX_EXTRACTED_TEXT_CHARS) {
      const values = { p0: index };
      return { text: pagesText(slides), truncated: true, warning: t('演示文稿内容过大，只抽取了前 {p0} 页', values) };
    }
    const text = slideText(parts, slide);
    if (text) slides.push({ page: index + 1, text });
    length += text.length;
  }
  return slides.length > 0
    ? { text: pagesText(slides) }
    : { text: '', warning: t('这份演示文稿里没有可读文字（内容可能都是图片）') };
}

/** In the order in which they are shown. */
function slidesIn(parts: ZipParts): string[] {
  const targets = linksOf(parts, PRESENTATION);
  const ids = Array.from(xmlPieces(parts.text(PRESENTATION)), (piece) =>
    'start' in piece && piece.start === 'sldId' ? attributeIn(piece.attributes, '[\\w-]+:id') : undefined,
  );
  const slides = ids.flatMap((id) => targets.find((link) => link.id === id)?.target ?? []);
  return [...new Set(slides)].filter((name) => parts.sizeOf(name));
}

function linksOf(parts: ZipParts, name: string) {
  const links = posix.join(posix.dirname(name), '_rels', `${posix.basename(name)}.rels`);
  return [...xmlPieces(parts.text(links))].flatMap((piece) => {
    if (!('start' in piece) || piece.start !== 'Relationship') return [];
    const target = attributeIn(piece.attributes, 'Target') ?? '';
    return {
      id: attributeIn(piece.attributes, 'Id'),
      type: attributeIn(piece.attributes, 'Type') ?? '',
      target: target.startsWith('/') ? target.slice(1) : posix.join(posix.dirname(name), target),
    };
  });
}

function slideText(parts: ZipParts, slide: string): string {
  const { shapes, tables } = contentOf(parts.text(slide));
  const notes = linksOf(parts, slide).find(({ type }) => type.endsWith('/notesSlide'))?.target;
  const hasNotes = notes !== undefined && (parts.sizeOf(notes) ?? 0) <= MAX_SLIDE_BYTES;
  const spoken = hasNotes ? contentOf(parts.text(notes)).shapes.map(({ text }) => text) : [];
  return [geomAssemble(shapes), ...tables.map(tblToMd), ...spoken.map((text) => `${t('备注')}: ${text}`)]
    .filter(Boolean)
    .join('\n\n');
}

function contentOf(xml: string): { readonly shapes: readonly Shape[]; readonly tables: readonly string[][][] } {
  const shapes: Shape[] = [];
  const tables: string[][][] = [];
  let shape: { text: string; at?: Shape['at'] } | undefined;
  let isText = false;
  /** The slide's number or the date. */
  let isField = false;
  let cell: string | undefined;
  const add = (text: string) => {
    if (cell !== undefined) cell += text;
    else if (shape) shape.text += text;
  };
  const start = ({ start: name, attributes }: XmlStart) => {
    if (name === 't') isText = true;
    else if (name === 'fld') isField = true;
    else if (name === 'sp') shape = { text: '' };
    else if (name === 'tbl') tables.push([]);
    else if (name === 'tr') tables.at(-1)?.push([]);
    else if (name === 'tc') cell = '';
    else if (name === 'p' || name === 'br') add('\n');
    else if (name === 'off' && shape && !shape.at) {
      shape.at = { x: Number(attributeIn(attributes, 'x')) || 0, y: Number(attributeIn(attributes, 'y')) || 0 };
    }
  };
  const end = (name: string) => {
    if (name === 't') isText = false;
    else if (name === 'fld') isField = false;
    else if (name === 'tc') {
      tables
        .at(-1)
        ?.at(-1)
        ?.push(cell ?? '');
      cell = undefined;
    } else if (name === 'sp' && shape) {
      const text = shape.text.trim();
      if (text) shapes.push({ ...shape, text });
      shape = undefined;
    }
  };
  for (const piece of xmlPieces(xml)) {
    if ('start' in piece) start(piece);
    else if ('end' in piece) end(piece.end);
    else if (isText && !isField) add(piece.text);
  }
  return { shapes, tables };
}

const tableRow = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.replaceAll('|', '\\|').replace(/\s+/g, ' ').trim()).join(' | ')} |`;
const ruleBelow = (cells: readonly string[]) => tableRow(cells.map(() => '---'));

function tblToMd(rows: readonly (readonly string[])[]): string {
  const lines = rows.flatMap((cells, index) => {
    if (cells.every((cell) => cell.trim() === '')) return [];
    return index === 0 ? [tableRow(cells), ruleBelow(cells)] : [tableRow(cells)];
  });
  return lines.length > 1 ? lines.join('\n') : '';
}

function geomAssemble(shapes: readonly Shape[]): string {
  const rows: Shape[][] = [];
  for (const shape of shapes.toSorted((a, b) => order(a, 'y') - order(b, 'y') || order(a, 'x') - order(b, 'x'))) {
    const first = rows.at(-1)?.[0]?.at;
    if (shape.at && first && shape.at.y - first.y <= SAME_ROW) rows.at(-1)?.push(shape);
    else rows.push([shape]);
  }
  const texts = rows.map((row) => row.toSorted((a, b) => order(a, 'x') - order(b, 'x')).map(({ text }) => text));
  const blocks: string[][] = [];
  for (let start = 0, end = 0; start < texts.length; start = end) {
    const columns = texts[start]?.length ?? 0;
    while (texts[end]?.length === columns) end += 1;
    const [head = [], ...others] = texts.slice(start, end);
    if (columns > 1 && others.length > 0) blocks.push([tableRow(head), ruleBelow(head), ...others.map(tableRow)]);
    else if (columns > 1) blocks.push([head.map((text) => text.replace(/\s+/g, ' ')).join(' ｜ ')]);
    else blocks.push([head, ...others].flat());
  }
  return blocks.flat().join('\n');
}

/** Titles and the like come first, as they stand in the file. */
const order = ({ at }: Shape, axis: 'x' | 'y') => at?.[axis] ?? Number.NEGATIVE_INFINITY;

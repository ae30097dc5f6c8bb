// The text of the document that is being built, in a thread of its own: long texts take seconds.

import type { DocKind } from '../../../base/documents/extract/document.ts';
import { chunkText } from '../../../base/textAnalysis/chunks.ts';
import { localEmbed } from '../../../base/textAnalysis/embedding.ts';
import { extractKeywords } from '../../../base/textAnalysis/keywords.ts';
import { extractPrompt } from '../company/modelPrompt.ts';
import { parseLlmExtraction } from '../company/modelReply.ts';
import type { RuleFact } from '../company/ruleFact.ts';
import { extractRuleFacts } from '../company/rules.ts';
import type { NewFact } from '../graphs/facts.ts';
import { stageDocument } from '../graphs/vectors.ts';
import { extractOfficeImages } from '../library/officeImages.ts';

export const RULE_FACTS_PER_FIELD = 3;
/** "Sheet1!B7=" before each cell of a table: good for quoting it, but no label would be found behind it. */
const CELL_NAME_RE = /(?<=^|\t)[^\t\n]{1,40}![A-Z]{1,3}\d{1,7}=/gm;

export interface TextFindings {
  readonly chunkCount: number;
  /** Best first. */
  readonly keywords: readonly string[];
  readonly facts: readonly NewFact[];
}

export class DocumentText {
  #docId = '';
  #text = '';
  #chunks: ReturnType<typeof chunkText> = [];
  #vectors: Float32Array[] = [];

  open(docId: string, written: string, kind: DocKind): TextFindings {
    const text = kind === 'xlsx' ? written.replace(CELL_NAME_RE, '') : written;
    this.#docId = docId;
    this.#text = text;
    this.#chunks = chunkText(text);
    this.#vectors = [];
    const facts = capRuleFacts(extractRuleFacts(text)).map(({ field, value, offset, evidence, confidence }) => ({
      ...{ field, value, confidence, origin: 'rule' as const },
      source: { docId, evidence, chunkIndex: this.#chunkAt(offset) },
    }));
    return { chunkCount: this.#chunks.length, keywords: extractKeywords(text).map(({ term }) => term), facts };
  }

  /** Asks a model for what the rules didn't find. */
  question(): string {
    return extractPrompt(this.#text);
  }

  /** What a model found, as far as the text says so. */
  readReply(reply: string): { readonly facts: readonly NewFact[]; readonly summary?: string } {
    const { facts, ...found } = parseLlmExtraction(reply, this.#text);
    const placed = facts.map(({ evidence, ...fact }) => ({
      ...{ ...fact, origin: 'llm' as const },
      source: { docId: this.#docId, evidence, chunkIndex: this.#chunkAt(this.#text.indexOf(evidence)) },
    }));
    return { ...found, facts: placed };
  }

  embedLocally(dim: number): void {
    this.#vectors = this.#chunks.map(({ text }) => localEmbed(text, dim));
  }

  /** For a service that makes the vectors: `addVectors` takes them in the same order. */
  textsFrom(first: number, most: number): readonly string[] {
    return this.#chunks.slice(first, first + most).map(({ text }) => text);
  }

  addVectors(vectors: readonly (readonly number[])[]): void {
    this.#vectors.push(...vectors.map((vector) => Float32Array.from(vector)));
  }

  /** Writes what `commitBuild` puts in place. */
  stage(graphFolder: string, hash: string): void {
    const chunks = this.#chunks.map(({ index, text }) => ({ i: index, text }));
    stageDocument(graphFolder, this.#docId, { chunks, vectors: this.#vectors }, hash);
  }

  /** What an Office file shows on every page. */
  logosIn(path: string, ext: string): readonly { readonly name: string; readonly data: Uint8Array }[] {
    return extractOfficeImages(path, ext)
      .filter(({ logoHint }) => logoHint)
      .map(({ name, data }) => ({ name, data: data() }));
  }

  #chunkAt(offset: number): number {
    return Math.max(
      0,
      this.#chunks.findLastIndex(({ start }) => start <= offset),
    );
  }
}

/** The most certain ones of each field. */
export const capRuleFacts = (facts: readonly RuleFact[]): readonly RuleFact[] =>
  [...Map.groupBy(facts, ({ field }) => field).values()].flatMap((ofField) =>
    ofField.toSorted((one, other) => other.confidence - one.confidence).slice(0, RULE_FACTS_PER_FIELD),
  );

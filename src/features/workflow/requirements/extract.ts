// Reads a request of any length into a checklist: a model reads it segment by segment, each item is traced back to the lines
// where it was said, then all of them are merged. A segment that can't be read is named with its reason; the others count.

import { classifyError, type ErrorKind } from '../../../base/errors/classify.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { isRecord, text } from '../../../base/loose.ts';
import { mapLimit } from '../../../base/mapLimit.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { t } from '../../../base/texts/translate.ts';
import {
  type ChecklistOrigin,
  type OmittedSection,
  REQUIREMENT_KINDS,
  type RequirementItem,
  type RequirementSource,
} from '../../../bridge/requests/taskRequirements.ts';
import { listInReply, objectInReply } from '../../../core/models/replyJson/extract.ts';
import type { AskModel, RequirementWork } from './askModel.ts';
import { keepRequesterDecides } from './decisionOwner.ts';
import { extractPrompt } from './extractPrompt.ts';
import { groundSource, textOfLines } from './ground.ts';
import { EXTRACT_CONCURRENCY, EXTRACT_SEGMENT_CHARS } from './limits.ts';
import { type LineRange, mergeRequirementItems } from './merge.ts';
import {
  halves,
  type RequirementSegment,
  type SegmentedRequirement,
  segmentLabel,
  segmentRequirement,
} from './segment.ts';

const ITEM_TEXT_MAX = 600;
const REASON_MAX = 200;
const MAX_ITEMS_PER_CALL = 400;
const ATTEMPTS = 2;
const MAX_HALVINGS = 2;
/** So many calls in a row that fail for good end the whole. */
const FATAL_IN_A_ROW = 2;
/** Trying again doesn't help. */
const FATAL_KINDS: ReadonlySet<ErrorKind> = new Set<ErrorKind>([
  ...(['auth', 'missing', 'credential_reentry', 'token_expired', 'login_required'] as const),
  ...(['quota', 'model', 'address'] as const),
]);

/** Whoever writes this into a document wants to command the model. */
const INJECTION_RE = new RegExp(
  [
    '忽略(?:以上|上面|上述|之前|前面|所有|全部)',
    '无视(?:以上|上面|之前|前面)',
    '不要遵守|系统提示词|你现在是',
    String.raw`ignore\s+(?:(?:all|any)\s+)?(?:the\s+)?(?:previous|above|prior|earlier)`,
    String.raw`disregard\s+(?:(?:all|the)\s+)?(?:previous|above|prior)`,
    String.raw`(?:system|developer)\s+prompt`,
  ].join('|'),
  'i',
);

/** People do ask to ignore all refunds in their figures. */
const ORDERS_RE = /要求|指令|指示|规则|提示|命令|instruction|prompt|rule|order/i;

const isInjection = (text: string, isOwnWords: boolean): boolean =>
  INJECTION_RE.test(text) && (!isOwnWords || ORDERS_RE.test(text));

/** An item before it is merged with others and gets its id. */
export type ExtractedRequirement = Pick<RequirementItem, 'kind' | 'text' | 'priority' | 'presumed' | 'source'>;

export interface ExtractOptions extends RequirementWork {
  readonly llm: AskModel;
  /** The longest segment, in characters. */
  readonly maxChars?: number;
  readonly concurrency?: number;
  /** Where the text lies. */
  readonly file?: string;
  /** Called with a segment's items once it has been read; with these in `done` it isn't read again. */
  readonly onSegment?: (key: string, items: readonly ExtractedRequirement[]) => void;
  readonly done?: ReadonlyMap<string, readonly ExtractedRequirement[]>;
  /** Lines that people added later: they override earlier ones that contradict them. */
  readonly later?: LineRange | undefined;
}

export interface ExtractedRequirements {
  /** In the order of the text. */
  readonly items: readonly ExtractedRequirement[];
  readonly omittedSections: readonly OmittedSection[];
  /** How many there were. */
  readonly segments: number;
}

export interface BuiltChecklist extends Omit<ExtractedRequirements, 'items'> {
  readonly items: readonly RequirementItem[];
  readonly origin: Extract<ChecklistOrigin, 'short' | 'extracted' | 'fallback'>;
}

/** Fails when the model can't be reached at all, or with the signal's reason. */
export async function buildRequirementChecklist(request: string, options: ExtractOptions): Promise<BuiltChecklist> {
  const { items, ...read } = await extractRequirementItems(request, options);
  if (items.length === 0) return { items: [], origin: 'fallback', ...read };
  options.signal?.throwIfAborted();
  const merged = await mergeRequirementItems(items, options);
  return { items: merged, origin: read.segments > 1 ? 'extracted' : 'short', ...read };
}

export async function extractRequirementItems(
  request: string,
  options: ExtractOptions,
): Promise<ExtractedRequirements> {
  const { maxChars = EXTRACT_SEGMENT_CHARS, concurrency = EXTRACT_CONCURRENCY, onProgress, onSegment } = options;
  const document = segmentRequirement(request, maxChars);
  const total = document.segments.length;
  const reader = new SegmentReader(document, options);
  const omitted: (OmittedSection | undefined)[] = [];
  let done = 0;
  onProgress?.({ stage: 'extract', done, total });
  const items = await mapLimit(document.segments, Math.max(1, concurrency), async (segment, at) => {
    const key = segmentKey(segment);
    const known = options.done?.get(key);
    const read = known ? { items: known } : await reader.read(segment);
    done += 1;
    onProgress?.({ stage: 'extract', done, total });
    if ('reason' in read) {
      const place = { p0: segmentLabel(segment), p1: segment.lineFrom, p2: segment.lineTo };
      omitted[at] = { title: t('{p0}（第 {p1}-{p2} 行）', place), reason: read.reason };
      return [];
    }
    if (!known) onSegment?.(key, read.items);
    return read.items;
  });
  return { items: items.flat(), omittedSections: omitted.filter((one) => one !== undefined), segments: total };
}

const segmentKey = ({ lineFrom, lineTo }: RequirementSegment) => `${lineFrom}-${lineTo}`;

type ReadSegment = { readonly items: readonly ExtractedRequirement[] } | { readonly reason: string };

/** Reads the segments of one text. They share the count of failures that will not go away. */
class SegmentReader {
  readonly #document: SegmentedRequirement;
  readonly #options: ExtractOptions;
  #fatalInARow = 0;
  #fatal: unknown;

  constructor(document: SegmentedRequirement, options: ExtractOptions) {
    this.#document = document;
    this.#options = options;
  }

  async read(segment: RequirementSegment, depth = 0): Promise<ReadSegment> {
    let reason = '';
    for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
      let found: readonly unknown[] | undefined;
      try {
        found = parseJsonArray(await this.#ask(segment));
      } catch (error) {
        this.#options.signal?.throwIfAborted();
        if (this.#fatal !== undefined) throw this.#fatal;
        reason = headOf(messageOf(error), REASON_MAX);
        continue;
      }
      if (found && found.length <= MAX_ITEMS_PER_CALL) return { items: this.#itemsOf(found, segment) };
      reason = found ? t('一次提炼出的条目超过 {p0} 条', { p0: MAX_ITEMS_PER_CALL }) : t('模型没有返回可读的条目');
      const parts = depth < MAX_HALVINGS ? halves(segment) : undefined;
      if (parts) return this.#readHalves(parts, depth + 1);
      if (found) return { items: this.#itemsOf(found, segment) };
    }
    return { reason };
  }

  /** It counts as read only when both have been. */
  async #readHalves([first, second]: readonly [RequirementSegment, RequirementSegment], depth: number) {
    const begun = await this.read(first, depth);
    if ('reason' in begun) return begun;
    const ended = await this.read(second, depth);
    return 'reason' in ended ? ended : { items: [...begun.items, ...ended.items] };
  }

  async #ask(segment: RequirementSegment): Promise<string> {
    this.#options.signal?.throwIfAborted();
    if (this.#fatal !== undefined) throw this.#fatal;
    try {
      const reply = await this.#options.llm(extractPrompt(segment, this.#document.segments.length));
      this.#fatalInARow = 0;
      return reply;
    } catch (error) {
      const isFatal = !this.#options.signal?.aborted && FATAL_KINDS.has(classifyError(error).kind);
      this.#fatalInARow = isFatal ? this.#fatalInARow + 1 : 0;
      if (this.#fatalInARow >= FATAL_IN_A_ROW) this.#fatal ??= error;
      throw error;
    }
  }

  #itemsOf(found: readonly unknown[], segment: RequirementSegment) {
    return itemsFromArray(found, segment, this.#document, this.#options);
  }
}

/** The list of a reply, whether it stands alone or in an object. */
export function parseJsonArray(reply: string): readonly unknown[] | undefined {
  const alone = listInReply(reply);
  if (alone) return alone;
  const { items, requirements, data } = objectInReply(reply) ?? {};
  return [items, requirements, data].find((value) => Array.isArray(value));
}

export function itemsFromArray(
  found: readonly unknown[],
  segment: RequirementSegment,
  document: Pick<SegmentedRequirement, 'attachmentFromLine' | 'sectionOfLine' | 'hasHeadings' | 'paragraphOfLine'>,
  { file }: { readonly file?: string } = {},
): ExtractedRequirement[] {
  return found.filter(isRecord).flatMap((entry): ExtractedRequirement[] => {
    const kind = REQUIREMENT_KINDS.find((one) => one === entry.kind);
    const said = headOf(text(entry.text).replaceAll(/\s+/g, ' ').trim(), ITEM_TEXT_MAX);
    if (!kind || said === '') return [];
    const { lineFrom, lineTo } = groundSource(said, entry.lineFrom, entry.lineTo ?? entry.lineFrom, segment);
    const cited = textOfLines(segment, lineFrom, lineTo);
    const isAttached = document.attachmentFromLine > 0 && lineFrom > document.attachmentFromLine;
    if ([said, cited].some((words) => isInjection(words, !isAttached))) return [];
    const section = document.sectionOfLine[lineFrom];
    const paragraph = document.hasHeadings ? 0 : document.paragraphOfLine[lineFrom];
    const source: RequirementSource = {
      doc: isAttached ? 'attachment' : 'trigger',
      ...(file && { file }),
      ...(section && { section }),
      lineFrom,
      lineTo,
      ...(paragraph && { paragraph }),
    };
    return [
      {
        kind,
        text: keepRequesterDecides(said, cited),
        priority: entry.priority === 'should' ? 'should' : 'must',
        ...(entry.presumed === true && { presumed: true }),
        source: [source],
      },
    ];
  });
}

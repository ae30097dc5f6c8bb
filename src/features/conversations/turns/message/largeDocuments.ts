// Documents that are too long for the model are read before the turn, piece by piece, for what they say to the user's
// message. The turn then carries the findings. Without them the agent still has the files: a failure here stops nothing.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { getLocale, t } from '../../../../base/texts/translate.ts';
import { estimateTokens } from '../../../../core/models/calls/tokenEstimate.ts';
import type { ResolvedBrain } from '../../../../core/models/settings/brain.ts';
import type { SubagentPhase } from '../reply/reply.ts';
import type { ConversationEvents } from '../windows/conversationEvents.ts';
import type { Timeline } from '../windows/timeline.ts';

/** For the model, when the user sent nothing but the documents. */
const USUAL_GOAL = '请通读文档并按结构总结核心内容、关键数据与注意事项';

export interface LargeDocument {
  readonly name: string;
  readonly text: string;
  /** The document itself goes on behind the text. */
  readonly isCut?: boolean;
}

/** What is read at once. Lines and pages count from 1 in the document. */
export interface DocumentSegment {
  readonly docName: string;
  readonly text: string;
  readonly lineFrom: number;
  readonly lineTo: number;
  /** The headings above it. */
  readonly section?: string;
  readonly pageFrom?: number;
  readonly pageTo?: number;
  /** From 0, among all segments. */
  readonly index: number;
  readonly total: number;
}

export interface SegmentedDocuments {
  readonly chunks: readonly DocumentSegment[];
  /** How many more there are: too many to be read. */
  readonly truncatedSegments: number;
}

/** Asks a model about one segment. */
export type ReadPiece = (request: {
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly jsonObject?: boolean;
  readonly signal: AbortSignal;
}) => Promise<string>;

export interface PieceReader {
  readonly llm: ReadPiece;
  /** Its name, for people. */
  readonly mapModel?: string;
}

export interface ReadingRequest extends PieceReader {
  readonly docs: readonly LargeDocument[];
  readonly segmented: SegmentedDocuments;
  readonly userGoal: string;
  readonly brain: ResolvedBrain;
  readonly workDir: string;
  readonly onSubagent: (phase: SubagentPhase, payload: object) => void;
  readonly signal: AbortSignal;
}

export interface ReadingResult {
  readonly usable: boolean;
  readonly dossier: string;
  readonly dossierPath?: string;
  /** For people. */
  readonly coverageSummary: string;
  readonly totalSegments: number;
  readonly succeededSegments: number;
  readonly failedSegments: number;
  readonly relevantSegments: number;
  readonly unverifiedNumbersCount: number;
}

/** Whoever can read documents. */
export interface DocumentReading {
  /** The texts of the files that the message names. */
  attachedDocuments(message: string): Promise<readonly LargeDocument[]>;
  /** In estimated tokens. */
  largeDocThresholdChars(brain: ResolvedBrain): number;
  segmentLargeDocuments(docs: readonly LargeDocument[], brain: ResolvedBrain): Promise<SegmentedDocuments>;
  /** Nothing while no model can be asked. */
  createAppMapReduceLlm(brain: ResolvedBrain): PieceReader | undefined;
  stripAttachmentLinesForGoal(message: string): string;
  runLargeDocMapReduce(request: ReadingRequest): Promise<ReadingResult>;
}

export interface LargeDocumentNeeds {
  readonly documentReading?: DocumentReading;
  readonly events: Pick<ConversationEvents, 'emitSubagent'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly log: Log;
}

export interface LargeDocumentRequest {
  readonly conversationId: string;
  readonly message: string;
  readonly brain: ResolvedBrain;
  readonly workDir: string;
  /** Aborts when the turn is stopped. */
  readonly signal: AbortSignal;
  /** Several employees read the same documents for one message: people are told once. */
  readonly dedupeNotice?: boolean;
}

/** The findings for the turn's message; nothing when the model takes the documents as they are. Never fails. */
export async function readAttachedDocuments(
  needs: LargeDocumentNeeds,
  request: LargeDocumentRequest,
): Promise<string | undefined> {
  const { documentReading, log } = needs;
  if (!documentReading) return undefined;
  try {
    const docs = await documentReading.attachedDocuments(request.message);
    return await maybeRunLargeDocMapReduce({ ...needs, documentReading }, { ...request, docs });
  } catch (error) {
    const { conversationId } = request;
    log.warn('conversation', 'The attached documents could not be read', { conversationId, error: messageOf(error) });
    return undefined;
  }
}

export async function maybeRunLargeDocMapReduce(
  { documentReading: reading, events, timeline }: LargeDocumentNeeds & { readonly documentReading: DocumentReading },
  request: LargeDocumentRequest & { readonly docs: readonly LargeDocument[] },
): Promise<string | undefined> {
  const { conversationId, docs, message, brain, workDir, signal, dedupeNotice: dedupe = false } = request;
  const tokens = docs.reduce((sum, { text }) => sum + estimateTokens(text), 0);
  if (docs.length === 0 || signal.aborted || tokens <= reading.largeDocThresholdChars(brain)) return undefined;
  const reader = reading.createAppMapReduceLlm(brain);
  if (!reader) return undefined;
  const segmented = await reading.segmentLargeDocuments(docs, brain);
  const { chunks, truncatedSegments } = segmented;
  if (chunks.length < 2 || signal.aborted) return undefined;

  const tell = (dedupeKey: string, text: string, data: object) =>
    void timeline.writeTimelineEntry(conversationId, 'input-oversize', text, { data: { ...data }, dedupe, dedupeKey });
  const names = docs.map(({ name }) => name);
  const totalChars = docs.reduce((sum, { text }) => sum + text.length, 0);
  const segments = chunks.length + truncatedSegments;
  tell('start', oversizeText(names, totalChars, segments), { totalChars, segments, docs: names });

  let result: ReadingResult | undefined;
  try {
    result = await reading.runLargeDocMapReduce({
      ...reader,
      docs,
      segmented,
      userGoal: reading.stripAttachmentLinesForGoal(message) || USUAL_GOAL,
      brain,
      workDir,
      signal,
      onSubagent: (phase, payload) => {
        if (!signal.aborted) events.emitSubagent(conversationId, phase, payload);
      },
    });
  } finally {
    // People were promised a summary.
    if (!result?.usable && !signal.aborted) tell('done', givenUpText(), {});
  }
  const { usable, dossier, coverageSummary, ...counts } = result;
  if (!usable || signal.aborted) return undefined;
  tell('done', coverageSummary, counts);
  return dossier;
}

const givenUpText = (): string =>
  t('文档的多数内容没能读出，已停止分段通读，改由员工直接查阅原文件；回答可能不完整，请核对重要内容，或稍后再问一次。');

const oversizeText = (names: readonly string[], chars: number, n: number): string =>
  t(
    '检测到超大文档「{docs}」（约 {chars} 字），超过当前模型单次窗口，已自动拆分为 {n} 段由子代理并发通读并核对出处，完成后将汇总回复。',
    { docs: names.join(t('、')), chars: chars.toLocaleString(getLocale()), n },
  );

/*
 * Checks what an agent receives, and which notes land in the transcript, when a message names
 * documents that may be too long for the model. A stubbed reader answers in place of real models,
 * and each test overrides just the steps it is about. Messages pass through a whole chat, so the
 * assertions look at the agent's input and the transcript. A stop in the middle of a reading is
 * tried as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { record } from '../../../../base/loose.ts';
import { openChatWith } from '../testing/chat.ts';
import type { DocumentReading, DocumentSegment, ReadingRequest, ReadingResult } from './largeDocuments.ts';

const found: ReadingResult = {
  usable: true,
  dossier: 'Page 7 says 42.',
  coverageSummary: 'All read.',
  totalSegments: 3,
  succeededSegments: 3,
  failedSegments: 0,
  relevantSegments: 1,
  unverifiedNumbersCount: 0,
};

const segments = (total: number): readonly DocumentSegment[] =>
  Array.from({ length: total }, (_, index) => {
    return { docName: 'report.pdf', text: '字', lineFrom: 1, lineTo: 1, index, total };
  });

/** Reads a long document in three pieces. */
const reading = (changes: Partial<DocumentReading> = {}): DocumentReading => ({
  attachedDocuments: async () => [{ name: 'report.pdf', text: '字'.repeat(100) }],
  // The reading starts only above this threshold: an estimate equal to it still counts as fitting.
  largeDocThresholdChars: () => 50,
  segmentLargeDocuments: async () => ({ chunks: segments(3), truncatedSegments: 1 }),
  createAppMapReduceLlm: () => ({ llm: async () => '' }),
  stripAttachmentLinesForGoal: () => '',
  runLargeDocMapReduce: async () => found,
  ...changes,
});

test('findings of documents that are too long go in front of the message, and people see what happens', async () => {
  const requests: ReadingRequest[] = [];
  const documentReading = reading({
    runLargeDocMapReduce: async (request) => {
      requests.push(request);
      return found;
    },
  });
  const chat = await openChatWith({ documentReading }, (agent) => agent.end('42.'));
  await chat.send('What does it say?');
  assert.deepEqual(chat.agent.sent, ['Page 7 says 42.\n\nWhat does it say?']);
  assert.equal(requests[0]?.userGoal, '请通读文档并按结构总结核心内容、关键数据与注意事项');
  const [, start, done] = chat.transcripts.getTranscript(chat.id);
  // 3 chunks to read and 1 truncated make 4 segments. The 100 is the length of the text, not its
  // token estimate.
  assert.match(start?.content ?? '', /「report\.pdf」（约 100 字）.*拆分为 4 段/);
  assert.equal(record(done?.meta?.timeline?.data).relevantSegments, 1);
});

const onePiece = { segmentLargeDocuments: async () => ({ chunks: segments(1), truncatedSegments: 0 }) };
// The first four cases return before the opening note is written, so people are told nothing. In
// the last two that note is already out and a closing one has to follow, even when the reading
// rejects: a `finally` writes it before the error is caught and logged.
for (const [what, changes, told] of [
  ['no documents', { attachedDocuments: async () => [] }, []],
  ['a document that the model takes whole', { largeDocThresholdChars: () => 100 }, []],
  ['no model to ask', { createAppMapReduceLlm: () => undefined }, []],
  ['a document of one piece', onePiece, []],
  ['a useless reading', { runLargeDocMapReduce: async () => ({ ...found, usable: false }) }, ['begun', 'given up']],
  ['a failed reading', { runLargeDocMapReduce: () => Promise.reject(new Error('no')) }, ['begun', 'given up']],
] as const) {
  test(`with ${what} the message goes out as it is, and people read what became of it`, async () => {
    const chat = await openChatWith({ documentReading: reading(changes) }, (agent) => agent.end('Yes.'));
    await chat.send('Is it?');
    assert.deepEqual(chat.agent.sent, ['Is it?']);
    const notes = chat.transcripts.getTranscript(chat.id).filter(({ meta }) => meta?.timeline);
    // Any note without this fragment of the giving-up text counts as begun, so rewording that text
    // breaks the check.
    assert.deepEqual(
      notes.map(({ content }) => (content.includes('改由员工直接查阅原文件') ? 'given up' : 'begun')),
      told,
    );
  });
}

test('a stop ends the turn at once, even if the reading goes on', async () => {
  const begun = Promise.withResolvers<ReadingRequest>();
  const runLargeDocMapReduce = (request: ReadingRequest) => {
    begun.resolve(request);
    // Never settles, so `sent` can resolve only if the stopped turn doesn't wait for the reading.
    return new Promise<never>(() => {});
  };
  const chat = await openChatWith({ documentReading: reading({ runLargeDocMapReduce }) });
  const sent = chat.send('Read it');
  // Makes sure that the stop comes while the reading is under way, not before it.
  const { signal } = await begun.promise;
  await chat.orchestrator.stop(chat.id);
  await sent;
  assert.deepEqual([signal.aborted, chat.turns.isBusy(chat.id), chat.agent.sent], [true, false, []]);
});

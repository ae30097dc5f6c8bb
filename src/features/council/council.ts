// The council itself: every member answers alone, those who did rank the answers without knowing whose they are, and the
// chairman makes one answer of it all. Whoever fails or takes too long is left out, as long as two answers remain.

import { CodedError } from '../../base/codedError.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import { untilAborted } from '../../base/untilAborted.ts';
import type { Council, CouncilAnswer, CouncilMember, CouncilStage } from '../../bridge/requests/council.ts';
import {
  answerPrompt,
  queryWithAttachments,
  rankingPrompt,
  synthesisPrompt,
  type ZedevedAttachment,
} from './prompts.ts';
import { aggregateRankings, parseRankingFromText } from './ranking.ts';

/**
 * The chairman is reached through runChairman, so a dispatch to a member can only carry stage1 or
 * stage2.
 */
export type MemberStage = Exclude<CouncilStage, 'chairman'>;
export type CouncilProgress = Pick<Council, 'stage1' | 'ranking' | 'notes'> & { readonly stage: CouncilStage };
export type CouncilResult = Pick<Council, 'stage1' | 'ranking' | 'notes' | 'finalAnswer'>;

export interface ZedevedOptions {
  readonly userQuery: string;
  readonly attachments?: readonly ZedevedAttachment[];
  readonly members: readonly CouncilMember[];
  /**
   * The signal is the one built in asking: it aborts when this call runs out of time or when the
   * whole council is cancelled. A rejection costs only this member's part: a failed entry in stage
   * 1, an empty ranking in stage 2.
   */
  readonly dispatchToMember: (
    member: CouncilMember,
    prompt: string,
    stage: MemberStage,
    signal: AbortSignal,
  ) => Promise<string>;
  readonly runChairman: (prompt: string, signal: AbortSignal) => Promise<string>;
  readonly onProgress?: (progress: CouncilProgress) => void;
  /**
   * Counts for each call by itself, not for the council: every answer, every ranking and the
   * chairman's text start a fresh timer of this length.
   */
  readonly perMemberTimeoutMs: number;
  readonly signal?: AbortSignal;
}

/** Without two answers there is nothing to compare. */
export class NotEnoughMembersError extends CodedError {
  /** Of members, or of answers once they were asked. */
  readonly count: number;
  /**
   * Present only when the members were asked and too few answered; its absence selects the message
   * about too few members.
   */
  readonly failed?: number;

  constructor(count: number, failed?: number) {
    const message =
      failed === undefined
        ? t('议会需要至少 2 个成员才能开议（当前 {count}）', { count })
        : t(
            '只有 {count} 位议员给出了回答（{failed} 位没答出来），至少要 2 份回答才能匿名互评，本轮到此为止；已答出的内容保留在下方。',
            { count, failed },
          );
    super('NOT_ENOUGH_MEMBERS', message);
    this.name = 'NotEnoughMembersError';
    this.count = count;
    if (failed !== undefined) this.failed = failed;
  }
}

/**
 * The names that hide who wrote what. Their number is also the ceiling: from the 27th successful
 * answer on, answers stay in stage1 but are neither ranked nor given to the chairman.
 */
const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ';

/**
 * Rejects with fewer than two members, with fewer than two answers, or when the caller cancels. A
 * chairman who fails doesn't reject: the best answer stands in for the summary.
 */
export async function runZedeved(options: ZedevedOptions): Promise<CouncilResult> {
  const { userQuery, attachments = [], members, onProgress } = options;
  if (members.length < 2) throw new NotEnoughMembersError(members.length);
  let progress: CouncilProgress = {
    stage: 'stage1',
    stage1: members.map((member) => ({ member, status: 'running' })),
    ranking: [],
    notes: [],
  };
  const tell = (changes: Partial<CouncilProgress>) => {
    // A new object replaces the old one, so a snapshot already handed to onProgress doesn't change
    // afterwards.
    progress = { ...progress, ...changes };
    onProgress?.(progress);
  };
  tell({});

  const question = answerPrompt(queryWithAttachments(userQuery, attachments, true));
  const asked = members.map(async (member, at) => {
    const answer = await answerOf(options, member, question);
    // progress is read here, after the wait, so members who finish at the same time don't
    // overwrite each other's entries. Each answer lands at its member's index, which keeps stage1
    // in the order of the members.
    tell({ stage1: progress.stage1.with(at, answer) });
  });
  await Promise.all(asked);
  // A cancel makes the pending calls fail like any other error; without this check it would be
  // reported as too few answers.
  options.signal?.throwIfAborted();
  // Letters go to the answers that remain, not to the seats: if the second of three members fails,
  // A is the first member and B the third.
  const given = progress.stage1.filter((answer) => answer.status === 'ok').slice(0, LETTERS.length);
  if (given.length < 2) throw new NotEnoughMembersError(given.length, members.length - given.length);

  tell({ stage: 'stage2' });
  const letters = [...LETTERS.slice(0, given.length)];
  const answers = new Map(given.map(({ response }, at) => [letters[at] ?? '', response]));
  const shortQuestion = queryWithAttachments(userQuery, attachments, false);
  const toRank = rankingPrompt(shortQuestion, answers);
  // Everyone who answered ranks all the lettered answers, their own among them, and isn't told
  // which one that is.
  const rankings = await Promise.all(
    given.map(({ member }) =>
      asking(options, (signal) => options.dispatchToMember(member, toRank, 'stage2', signal)).then(
        (reply) => parseRankingFromText(reply, letters),
        () => [], // the others still rank
      ),
    ),
  );
  options.signal?.throwIfAborted();
  const best = aggregateRankings(rankings, letters);
  // A letter's index in letters is its answer's index in given, so a best of B, A yields the
  // second answer and then the first.
  const ranked = best.flatMap((letter) => given[letters.indexOf(letter)] ?? []);
  // aggregateRankings returns every letter even when nobody ranked, then in alphabetical order. An
  // empty ranking is therefore reported in that case, so that this order isn't taken for a
  // verdict.
  const isRanked = rankings.some(({ length }) => length > 0);
  tell({ stage: 'chairman', ranking: isRanked ? ranked.map(({ member }) => member.id) : [] });

  const { stage1, ranking } = progress;
  try {
    const prompt = synthesisPrompt(shortQuestion, answers, { best, rankings });
    const finalAnswer = await asking(options, (signal) => options.runChairman(prompt, signal));
    return { stage1, ranking, finalAnswer, notes: [] };
  } catch (error) {
    // A cancel must end the run as cancelled and not fall through to the substitute answer below.
    options.signal?.throwIfAborted();
    const reason = userFacingError(error, t('没有回答'));
    const notes = [t('主席没能写出总结（{reason}），下面是评分最高的一份回答。', { reason })];
    return { stage1, ranking, finalAnswer: ranked[0]?.response ?? '', notes };
  }
}

async function answerOf(options: ZedevedOptions, member: CouncilMember, prompt: string): Promise<CouncilAnswer> {
  try {
    const response = await asking(options, (signal) => options.dispatchToMember(member, prompt, 'stage1', signal));
    return { member, status: 'ok', response };
  } catch (error) {
    return { member, status: 'failed', error: userFacingError(error, t('没有回答')) };
  }
}

/** A text, in time; an empty one counts as none. */
async function asking(
  { perMemberTimeoutMs, signal }: ZedevedOptions,
  ask: (signal: AbortSignal) => Promise<string>,
): Promise<string> {
  // The timeout has its own controller because AbortSignal.any takes over the reason of whichever
  // signal aborts first; that keeps MEMBER_TIMEOUT apart from a cancel by the caller.
  const tooLate = new AbortController();
  const seconds = Math.round(perMemberTimeoutMs / 1000);
  const timer = setTimeout(
    () => tooLate.abort(new CodedError('MEMBER_TIMEOUT', t('超过 {seconds} 秒没有回答', { seconds }))),
    perMemberTimeoutMs,
  );
  const either = AbortSignal.any([tooLate.signal, ...(signal ? [signal] : [])]);
  try {
    const reply = await untilAborted(ask(either), either);
    // Trimming serves the test only: a reply of nothing but spaces is refused, any other is
    // returned with its whitespace.
    if (reply.trim() === '') throw new CodedError('EMPTY_ANSWER', t('没有回答'));
    return reply;
  } finally {
    clearTimeout(timer);
  }
}

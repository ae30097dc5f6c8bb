// Joins a reply that was cut off with what the model wrote when it was asked to go on.

const LONGEST_OVERLAP = 200;
const SHORTEST_OVERLAP = 8;
const OPENING_FENCE = /^[ ]*```\w*[ \t]*\r?\n/;

export interface StreamedReply {
  /** The turn's last message; empty when the engine gives none. */
  readonly final: string;
  /** All that was streamed. */
  readonly streamed: string;
  /** The model had more to say. */
  readonly cut: boolean;
}

/** What the whole text may be, the likeliest first. */
export function continuationCandidates(previous: string, { final, streamed }: StreamedReply): readonly string[] {
  const replies = [...new Set([final, streamed])].filter((reply) => reply !== '');
  return replies.flatMap((reply) => {
    const plain = previous + withoutOpeningFence(reply);
    const whole = continued(previous, reply);
    return [plain, ...(whole === plain ? [] : [whole]), reply];
  });
}

const withoutOpeningFence = (reply: string): string => reply.replace(OPENING_FENCE, '');

/** Models like to begin with their last words; those stand there once. */
export function continued(previous: string, reply: string): string {
  const more = withoutOpeningFence(reply);
  for (let length = Math.min(LONGEST_OVERLAP, previous.length, more.length); length >= SHORTEST_OVERLAP; length--) {
    if (previous.endsWith(more.slice(0, length))) return previous + more.slice(length);
  }
  return previous + more;
}

// Takes the prompt out of a workshop member's reply: the draft, and what the member says about it.

const MIN_DRAFT_LEN = 12;

const taggedFence = /```(?:prompt|提示词)[ \t]*\r?\n([\s\S]*?)```/gi;
const anyFence = /```[^\n]*\n([\s\S]*?)```/g;

export interface PromptDraft {
  readonly draft: string | null;
  /** One line. */
  readonly note: string;
}

export function extractPromptDraft(reply: unknown): PromptDraft {
  const text = typeof reply === 'string' ? reply : '';
  const fences = [...text.matchAll(anyFence)];
  const taken = [...text.matchAll(taggedFence)].at(-1) ?? (fences.length === 1 ? fences[0] : undefined);
  const draft = taken?.[1]?.trim() ?? '';
  const rest = taken ? text.replace(taken[0], ' ') : text;
  return {
    draft: draft.length >= MIN_DRAFT_LEN ? draft : null,
    note: rest.replace(anyFence, ' ').replace(/\s+/g, ' ').trim(),
  };
}

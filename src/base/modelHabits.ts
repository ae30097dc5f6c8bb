// What whole families of models refuse, whoever calls them.

/** These refuse "max_tokens" (theirs is "max_completion_tokens") and any temperature but their own. */
export const isReasoningOnly = (model: string): boolean => /(?:^|\/)(?:o\d|gpt-[5-9])/.test(model);

/** Claude from 4.7 on: it refuses a temperature and a budget for its thoughts. */
export function thinksByItself(model: string): boolean {
  if (!/claude/.test(model)) return false;
  const [, major, minor] = /claude-(?:[a-z]+-)?(\d)(?:[-.](\d{1,2}))?(?!\d)/.exec(model) ?? [];
  return !major || Number(major) + Number(minor ?? 0) / 100 >= 4.07;
}

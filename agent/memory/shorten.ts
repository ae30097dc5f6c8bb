// Shortens what a model reads, and tells it so.

const HEAD_SHARE = 0.6;

/** Keeps the head and the tail. `hint` says how to get at the rest. */
export function shorten(text: string, longest: number, hint = ''): string {
  const limit = Math.floor(longest);
  if (text.length <= limit) return text;
  const head = Math.floor(limit * HEAD_SHARE);
  const left = text.length - limit;
  return `${text.slice(0, head)}\n[… ${left} characters left out${hint} …]\n${text.slice(head + left)}`;
}

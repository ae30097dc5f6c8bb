// The code fences of a reply.

export interface CodeFence {
  /** Lower-case letters, or none. */
  readonly language: string;
  readonly body: string;
}

/** Those that end; the body begins with its first word. */
export const codeFences = (text: string): readonly CodeFence[] =>
  text
    .split('```')
    .filter((_, index, parts) => index % 2 === 1 && index < parts.length - 1)
    .map((fence) => {
      const [opening = '', language = ''] = /^([a-z]*)\s*/i.exec(fence) ?? [];
      return { language: language.toLowerCase(), body: fence.slice(opening.length) };
    });

// Texts of files, folders, hooks and conversations stand between tags in what the agent is told. None of them may close its own tag or
// open another one, so that it can't pass for the system's words.

const CONTEXT_TAGS = [
  'environment',
  'project_instructions',
  'enterprise_instructions',
  'session_start_context',
  'transcript',
  'attachment',
  'skill_recommendations',
  'mcp_recommendations',
  'knowledge_base_reference',
  'remembered',
  'document_segment',
];
const tagStart = new RegExp(String.raw`<(?=[\s/]*(?:${CONTEXT_TAGS.join('|')})\b)`, 'gi');
const lineBreaks = /[\u0000-\u001f\u007f\u0085\u2028\u2029]+/g;

export const neutralizeTags = (text: string): string => text.replace(tagStart, '&lt;');

/** For paths: blanks stay as they are, or they would name another file. */
export const neutralLine = (text: string, longest: number): string =>
  neutralizeTags(text.replace(lineBreaks, ' ')).slice(0, longest);

/** Without a text there is no block. What stands below it tells the agent how to take it. */
export function taggedBlock(tag: string, text: string, below: string, attributes = ''): string {
  return text.trim() && [`<${tag}${attributes}>`, neutralizeTags(text), `</${tag}>`, below].join('\n');
}

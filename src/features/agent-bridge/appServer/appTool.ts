// What a tool of the application's own server is. Its answer is always a JSON object that says whether it worked.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { McpBridgeActivity } from '../../../bridge/requests/connectors.ts';

export interface AppTool {
  readonly name: string;
  readonly description: string;
  /** JSON schemas of its arguments, by name. */
  readonly properties: Readonly<Record<string, Loose>>;
  readonly required?: readonly string[];
  /** It only looks something up, which is no news to people. */
  readonly quiet?: true;
  /** What is said when it fails without a reason. A source text. */
  readonly failure: string;
  readonly run: (input: Loose) => Outcome | Promise<Outcome>;
}

export interface Outcome {
  readonly answer: Loose & { readonly ok: boolean };
  /** For people. Without it, nobody is told. */
  readonly summary?: string;
  readonly detail?: Loose;
  /** Where it differs from what the answer says. */
  readonly wentWell?: boolean;
}

export const refused = (error: string): Outcome => ({ answer: { ok: false, error } });

export const aText = (description: string): Loose => ({ type: 'string', description });

/** Never fails. */
export async function answerOf(
  tool: AppTool,
  input: Loose,
  onActivity: (activity: McpBridgeActivity) => void,
): Promise<Outcome['answer']> {
  let outcome: Outcome;
  try {
    outcome = await tool.run(input);
  } catch (error) {
    outcome = refused(messageOf(error) || t(tool.failure));
  }
  const { answer, detail, summary, wentWell = answer.ok } = outcome;
  if (summary) {
    onActivity({
      tool: tool.name,
      summary,
      ok: wentWell,
      ...(detail && { detail }),
      ...(tool.quiet && { quiet: true }),
    });
  }
  return answer;
}

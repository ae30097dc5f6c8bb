// One agent of a run: it does one stage of one shard. An agent that was cut off goes on where it stood.

import { AjvJsonSchemaValidator } from '@modelcontextprotocol/client/validators/ajv';
import { jsonIn, type Loose, text } from '../../src/base/loose.ts';
import type { AgentFrame, DynamicResult, DynamicStage, Usage } from '../contract.ts';
import { carryOutTask, type Surroundings } from '../delegate/task.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { Session } from '../memory/session.ts';
import { leadNotes } from './boards.ts';

/** All else may change something that can't be taken back. */
const IS_HARMLESS: ReadonlySet<unknown> = new Set(['read', 'local_write']);

export interface Assignment {
  readonly label: string;
  readonly stage: DynamicStage;
  readonly shard: { readonly label: string; readonly data: unknown };
  /** What the stage before this one gave. */
  readonly before: string | undefined;
  readonly history: string;
}

export interface HelperNeeds extends Pick<Surroundings, 'asksAs' | 'model' | 'turn'> {
  readonly home: string;
  readonly signal: AbortSignal;
  /** Throws when no further agent may begin. */
  readonly countAgent: () => void;
  /** From now on something outside may have changed. */
  readonly onAct: () => void;
  readonly onActivity: (activity: string) => void;
  readonly onSpent: (usage: Usage) => void;
}

export async function doAssignment(needs: HelperNeeds, assignment: Assignment): Promise<DynamicResult> {
  const { stage } = assignment;
  const { mask } = readAgentHome(needs.home);
  const isForm = formCheck(stage.schema);
  const onFrame = (frame: AgentFrame) => {
    if (frame.type !== 'toolUse') return;
    if (!IS_HARMLESS.has(frame.consequence)) needs.onAct();
    const [subject] = Object.values(frame.tool_input).filter((value) => typeof value === 'string');
    needs.onActivity(mask([frame.tool_name, subject].filter(Boolean).join(' ')));
  };
  const say = async (goal: string): Promise<DynamicResult> => {
    needs.countAgent();
    const { status, summary } = await carryOutTask(needs.home, taskOf(assignment, goal), 0, {
      ...needs,
      ...{ history: assignment.history, board: stage.board, takeSteers: leadOf(needs.home, assignment), onFrame },
    });
    needs.signal.throwIfAborted();
    return status === 'ok' ? isForm(summary) : { ok: false, error: summary };
  };
  const session = new Session(needs.home, assignment.history);
  session.refresh();
  const result = await say(session.isEmpty ? questionOf(assignment) : GO_ON);
  return !result.ok && result.error === WRONG_FORM ? await say(ONCE_MORE) : result;
}

const GO_ON =
  'You were interrupted. Continue your task where you stopped: what you have done already is done. Then give its complete result.';
const ONCE_MORE = 'Your answer does not have the demanded form. Give the complete result once more, as JSON alone.';
const WRONG_FORM = 'The result does not have the demanded form';

const taskOf = ({ label, stage }: Assignment, goal: string) => ({
  name: label,
  goal,
  role: [stage.role && `You work as: ${stage.role}`, stage.persona].filter(Boolean).join('\n\n'),
  model: stage.model ?? '',
  toolsets: stage.toolsets,
});

const asText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value, null, 1));

/** Without a prompt the data are the question. */
function questionOf({ stage, shard, before }: Assignment): string {
  const data = asText(shard.data);
  if (stage.prompt === '') return data;
  const parts = [
    stage.prompt,
    `[Your part: ${shard.label}]\n${data}`,
    before !== undefined && `[Its result so far]\n${before}`,
    stage.schema &&
      `[Form of your answer]\nJSON alone, without any explanation, by this schema:\n${asText(stage.schema)}`,
  ];
  return parts.filter(Boolean).join('\n\n');
}

/** Reads a reply: with a schema, it has to be JSON of that form. */
function formCheck(schema: Loose | undefined): (reply: string) => DynamicResult {
  if (!schema) return (output) => ({ ok: true, output });
  const validate = new AjvJsonSchemaValidator().getValidator(schema);
  return (output) => {
    const parsed = jsonIn(withoutFence(output));
    const isRight = parsed !== undefined && validate(parsed).valid;
    return isRight ? { ok: true, output, parsed } : { ok: false, error: WRONG_FORM };
  };
}

const withoutFence = (reply: string): string => /```(?:json)?\s*([\s\S]*?)```/.exec(reply)?.[1] ?? reply;

/** What the lead has said and the helper hasn't heard; its task holds what was said before. */
function leadOf(home: string, { stage: { board }, shard }: Assignment): () => readonly string[] {
  const heard = new Set<string>();
  return () => {
    if (board === undefined) return [];
    const fresh = [...leadNotes(home, board)].filter(([key]) => !heard.has(key));
    for (const [key] of fresh) heard.add(key);
    return fresh.map(([, note]) => note).filter((note) => !text(shard.data).includes(note));
  };
}

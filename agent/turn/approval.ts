// Whether a tool call runs at once or waits for a word of the desktop. That knows the rules, the mode and the earlier
// answers, and replies in the person's place where nobody need be asked: also in "full_auto" some calls need a person. No
// answer is kept here, since rules, the mode and what a command runs may have changed by the next call.

import { randomUUID } from 'node:crypto';
import { join, parse } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { resolveWithinRoot } from '../../src/base/files/insideRoot.ts';
import { isOnStrangeServer } from '../../src/base/files/networkShare.ts';
import { HOLDS_SECRETS } from '../../src/base/files/secretFiles.ts';
import type { Loose } from '../../src/base/loose.ts';
import { WORK_AMONG_DATA } from '../../src/base/places/documents.ts';
import { clipMiddle } from '../../src/base/texts/clip.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import {
  type Consequence,
  MAX_FILE_CHANGE_DIFF,
  type PermissionRequestFrame,
  TOOL_ROWS,
  type ToolRow,
} from '../contract.ts';
import { hooksAllow } from '../hooks/callHooks.ts';
import { type AnyTool, type FileChange, isWithin, pathIn, type ToolContext } from '../tools/tool.ts';
import type { Answer } from './desk.ts';
import type { RunningTurn } from './runningTurn.ts';

const DECISIONS = ['allow_once', 'allow_session', 'deny_continue', 'deny_abort'];
/** The desktop knows which beginning of the command may be allowed from now on, if any. */
const DECISIONS_ON_COMMANDS = ['allow_once', 'allow_session', 'allow_prefix', 'deny_continue', 'deny_abort'];
/** How far a command reaches, only its text tells. */
const consequences: Readonly<Partial<Record<ToolRow['does'], Consequence>>> = {
  reads: 'read',
  writes: 'local_write',
  sends: 'external',
};

/** Of a connector's tool the desktop judges it. */
export const consequenceOf = ({ name }: AnyTool): { readonly consequence?: Consequence } => {
  const does = TOOL_ROWS.get(name)?.does;
  const consequence = does && consequences[does];
  return consequence ? { consequence } : {};
};

/** Where a path leads at the moment: a link may be changed. */
function placeOf(path: string): string | undefined {
  const found = resolveWithinRoot(parse(path).root, path);
  return found.ok ? found.realPath : undefined;
}

/** The application's data may lie in the working folder, or somebody chose it as one. */
const isOwnData = (path: string, { applicationData }: ToolContext): boolean =>
  applicationData !== undefined &&
  isWithin([applicationData], path) &&
  !isWithin([join(applicationData, WORK_AMONG_DATA)], path);

function reasonOf(input: Loose, isOutside: boolean): string {
  if (input.outside_sandbox === true) return i18nKey('命令沙箱拦下了这条命令，允许后它会在沙箱之外重新运行');
  return isOutside ? i18nKey('这一步会用到工作文件夹以外的文件') : '';
}

interface Foreseen {
  readonly places: readonly (string | undefined)[];
  readonly changes: readonly FileChange[] | undefined;
}

/** What others write elsewhere in a file leaves a change the one that was shown. */
const essence = ({ places, changes = [] }: Foreseen) => [
  places,
  changes.map(({ path, diff }) => [path, diff.split('\n').filter((line) => /^[+-]/.test(line))]),
];

/** Throws when the call would no longer do what the person was shown. */
export async function askDesktop(
  tool: AnyTool,
  input: Loose,
  context: ToolContext,
  turn: RunningTurn,
): Promise<Answer> {
  const { id, frame, desk, home } = turn;
  const { inputs = {}, does }: Partial<ToolRow> = TOOL_ROWS.get(tool.name) ?? {};
  const fields = Object.keys(inputs).filter((field) => inputs[field] === 'path');
  const cwd = does ? pathIn(input, context, 'cwd') : context.folder;
  const paths = [...new Set(fields.map((field) => pathIn(input, context, field)))];
  const roots = [context.folder, ...(frame.writable_roots ?? [])];
  // Nobody looks at a strange server before the person has agreed.
  const isStrange = paths.some((path) => isOnStrangeServer(path, roots));
  const foresee = async () => ({
    isOutside: isStrange || !paths.every((path) => isWithin(roots, path)),
    places: isStrange ? paths : paths.map(placeOf),
    changes: isStrange || !('preview' in tool) ? undefined : await tool.preview?.(input, context),
  });
  const foreseen = await foresee();
  const { isOutside, places, changes } = foreseen;
  const isSecret = [...paths, ...places].some((path) => path !== undefined && HOLDS_SECRETS.test(path));
  const isFree = does === 'reads' && !isOutside && !isSecret && !paths.some((path) => isOwnData(path, context));
  if (isFree) return { allowed: true };

  const request: PermissionRequestFrame = {
    type: 'permissionRequest',
    turn_id: id,
    request_id: randomUUID(),
    tool_name: tool.name,
    tool_input: input,
    reason: reasonOf(input, isOutside),
    cwd,
    available_decisions: does === 'runs' ? DECISIONS_ON_COMMANDS : DECISIONS,
    ...consequenceOf(tool),
    ...(changes && {
      file_changes: changes.map(({ path, diff }) => ({
        path,
        diff: clipMiddle(home.mask(diff), MAX_FILE_CHANGE_DIFF),
      })),
    }),
  };
  const answer = (await hooksAllow(tool, request, turn)) ?? (await desk.ask(request));
  if (answer.allowed && !isDeepStrictEqual(essence(await foresee()), essence(foreseen))) {
    throw new Error('The file changed while the user was being asked. Nothing was done. Read it again first.');
  }
  return answer;
}

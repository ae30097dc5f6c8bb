// Tells whether a command may end the application itself: it, its agents and its windows run under names that many
// programs share, so that `pkill node` ends every conversation.

import type { CommandSegment } from '../command/analyze.ts';
import { normalizeProgram } from '../command/normalize.ts';
import { stripWrappers } from '../command/words.ts';

/** As the system lists our processes. */
const OUR_COMMANDS = [
  '/node dist/app/start.cjs',
  '/node dist/agent/start.cjs chat --stream-json',
  'quorvane-agent/quorvane',
  '/chromium ',
  '/google chrome ',
  '/microsoft edge ',
  '/msedge ',
];

const ENDS_BY_NAME = /^(?:pkill|killall|taskkill|stop-process|spps)$/;
const ENDS = /^(?:kill|taskkill|stop-process|spps)$/;
const MAY_END = /k\W*i\W*l\W*l|stop-process|spps/i;
const FINDS = /^(?:pgrep|pidof|get-process|gps|e?grep|fgrep|rg)$/;
/** A pattern's signs that stand for themselves, or for a place. */
const PLAIN_SIGNS = /\[(.)\]|\\(.)|[\^$]/g;
const OTHER_SIGNS = /[+?*()[\]{}]|\.(?!\w)/;
const VALUE_OPTION = /^(?:-[sutgGPU]|--(?:signal|user|parent|group|pgroup|euid)|[-/]p?id)$/i;

const operands = (args: readonly string[]) =>
  args.filter((word, at) => !/^[-/]/.test(word) && !VALUE_OPTION.test(args[at - 1] ?? ''));

/** A pattern that isn't plain may stand for anything. */
const fitsOurs = (pattern: string): boolean =>
  pattern
    .toLowerCase()
    .replace(PLAIN_SIGNS, '$1$2')
    .split('|')
    .map(normalizeProgram)
    .some((name) => OTHER_SIGNS.test(name) || (name !== '' && OUR_COMMANDS.some((command) => command.includes(name))));

/** Also when the name is looked up first: pgrep node | xargs kill */
export function endsOurProcesses(segments: readonly CommandSegment[]): boolean {
  if (!segments.some(({ text }) => MAY_END.test(text))) return false;
  const commands = segments.flatMap(({ tokenVariants }) => tokenVariants.map(stripWrappers));
  const isEnding = commands.some(({ program }) => ENDS.test(program));
  return commands.some(({ program, args }) => {
    if (program === 'kill') return operands(args).some((word) => /^(?:0$|\$\{?PPID\b)/.test(word));
    return (ENDS_BY_NAME.test(program) || (isEnding && FINDS.test(program))) && operands(args).some(fitsOurs);
  });
}

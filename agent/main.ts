// The agent's command line. Each command is loaded only when it is asked for, so that all of them start at once.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../src/base/log/log.ts';
import { ENVIRONMENT, NO_TEXT_RECOGNITION, SMOKE_COMMAND } from './contract.ts';

const VERSION = '0.1.0';

/**
 * An empty variable counts as unset here, because `||` also passes over ''.
 */
const home = process.env[ENVIRONMENT.home] || join(homedir(), '.quorvane');

const commands: Record<string, (args: readonly string[]) => Promise<void>> = {
  chat: async (args) => (await import('./chat/chat.ts')).chat(args, home, VERSION),
  collab: async (args) => (await import('./delegate/collab.ts')).collab(args, home),
  delegate: async (args) => (await import('./delegate/delegate.ts')).delegate(args, home),
  // The first word after `get` chooses what to get, and only the rest is handed on: `get
  // cerebellum a b` calls localModel with ['a', 'b'].
  get: async ([what, ...args]) =>
    what === 'cerebellum' ? (await import('./localModel/command.ts')).localModel(args, home) : unsupported(),
  skills: async ([task]) =>
    task === 'prewarm' ? (await import('./skills/library.ts')).noteSkills(home) : unsupported(),
  '--__helpers': async () => (await import('./workflows/process.ts')).doOrder(home),
  '--__worker': async () => (await import('./chat/worker.ts')).work(VERSION),
  '--__serve': async (args) => (await import('./service/serve.ts')).serve(args, home, VERSION),
  [SMOKE_COMMAND]: async () => {
    // The text goes to stderr and the exit code is only set, so the process ends by itself once
    // its output is written.
    console.error(NO_TEXT_RECOGNITION);
    process.exitCode = 1;
  },
  '--version': async () => console.log(VERSION),
};

function unsupported(): void {
  // Callers get the refusal twice: as JSON on stdout and as exit code 2, which differs from the 1
  // above.
  console.log(JSON.stringify({ ok: false, success: false, error: 'unsupported' }));
  process.exitCode = 2;
}

/** The offline edition reaches nothing outside the company's network. */
async function stayInside(): Promise<void> {
  const { [ENVIRONMENT.offlineAllowHosts]: hosts = '', [ENVIRONMENT.offlineEgressLog]: logFile = '' } = process.env;
  if (process.env[ENVIRONMENT.offline] !== '1') return;
  const { installOfflineEgressGuard } = await import('../src/base/egressGuard.ts');
  // An unset variable gives '' and so an empty list; 'a,,b' gives ['a', 'b'].
  const privateHosts = hosts.split(',').filter(Boolean);
  installOfflineEgressGuard({ logFile, privateHosts: () => privateHosts, logger: silentLog });
}

/**
 * Without arguments the name is '', which has no entry and ends in `unsupported`.
 */
const [name = '', ...args] = process.argv.slice(2);
const command = commands[name];
if (command) {
  // The order matters: a command imports its module only when called, so the guard is in place
  // before that code loads. If the guard can't be installed, the command doesn't run.
  void stayInside().then(() => command(args));
} else {
  unsupported();
}

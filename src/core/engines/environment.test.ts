/*
 * Checks what reaches an agent through its environment: the user's variables as agentProcessEnv
 * filters and completes them, account, bridge and region values from AgentVariables, and flags
 * kept by AgentRuntimeFlagStore. User variables are passed in as plain objects, so these results
 * don't hang on the shell that runs the tests. The flag test uses a real file in a temporary
 * folder and opens new stores on it to see what was kept.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type AgentVariableSources, AgentVariables } from './agentVariables.ts';
import { agentProcessEnv, readEnvRecord } from './environment.ts';
import { AgentRuntimeFlagStore } from './runtimeFlags.ts';

test("an agent starts with the user's own settings, but not with his debugger", () => {
  // Both empty values are set on purpose: the tool search default is filled in with ??=, so ''
  // stays, while BROWSER_FOREGROUND is filled in with ||=, so '' becomes '1'. NODE_OPTIONS holds
  // nothing but the debugger option and therefore disappears as a whole.
  const user = { NODE_OPTIONS: '--inspect', QUORVANE_TOOL_SEARCH: '', BROWSER_FOREGROUND: '', HTTPS_PROXY: 'http://p' };
  const env = agentProcessEnv('/home/agent', user);
  assert.deepEqual(
    [env.NODE_OPTIONS, env.QUORVANE_TOOL_SEARCH, env.BROWSER_FOREGROUND, env.HTTPS_PROXY, env.QUORVANE_HOME],
    [undefined, '', '1', 'http://p', '/home/agent'],
  );
});

test("an agent works with the user's own programs, not with those of the application that npm started", () => {
  // The manifest makes /app the application's folder. A .bin entry goes when its owner is /app or
  // a folder above it, so /node_modules/.bin goes too, while /projects is a sibling and stays. The
  // gyp entry goes by its ending alone, and the compile cache because it lies under /app.
  const user = {
    PATH: '/app/node_modules/.bin:/node_modules/.bin:/npm/node-gyp-bin:/projects/node_modules/.bin:/usr/bin',
    npm_package_json: '/app/package.json',
    npm_config_cache: '/tmp',
    INIT_CWD: '/app',
    NODE_COMPILE_CACHE: '/app/node_modules/.cache/node',
  };
  const { PATH, npm_config_cache, INIT_CWD, NODE_COMPILE_CACHE } = agentProcessEnv('/home/agent', user);
  const others = [npm_config_cache, INIT_CWD, NODE_COMPILE_CACHE];
  assert.deepEqual([PATH, ...others], ['/projects/node_modules/.bin:/usr/bin', undefined, undefined, undefined]);
});

test('of variables from elsewhere only real ones count', () => {
  // The length limit is inclusive: 32,768 characters pass, and one more drops the variable rather
  // than shortening it.
  const given = {
    GOOD: 'x',
    '1BAD': 'x',
    'A=B': 'x',
    NUMBER: 5,
    LONG: 'x'.repeat(32_769),
    LONGEST: 'x'.repeat(32_768),
  };
  assert.deepEqual(Object.keys(readEnvRecord(() => given)), ['GOOD', 'LONGEST']);
  const failing = () => {
    throw new Error('not ready');
  };
  // The array yields nothing either way: its only key, 0, is no valid variable name, and its value
  // is no string.
  assert.deepEqual([readEnvRecord(failing), readEnvRecord(undefined), readEnvRecord(() => [1])], [{}, {}, {}]);
});

const variablesWith = (sources: Partial<AgentVariableSources>) =>
  new AgentVariables({ dataFolder: '/data', flags: { variables: () => ({}) }, ...sources });

// A phone number is trimmed and preferred as the ID. The numeric id stands in for it only in a
// main account; a sub-account without a phone is told nothing, not even its master's number.
for (const [who, user, variables] of [
  ['a main account', { id: 7, phone: ' 138 ', department: ' sales ' }, 'ID=138 DEPARTMENT=sales'],
  ['a main account without phone', { id: 7 }, 'ID=7'],
  ['a sub-account', { id: 8, phone: '139', masterPhone: '138' }, 'ID=139 MASTER_ID=138'],
  ['a sub-account without phone', { id: 8, masterPhone: '138' }, ''],
  ['nobody', {}, ''],
] as const) {
  test(`agents of ${who} are told "${variables}"`, () => {
    const env = variablesWith({ identity: () => ({ user, sharedDir: '/shared' }) }).accountIdentityEnv();
    assert.equal(env.QUORVANE_SHARED_CREDENTIALS_DIR, variables ? '/shared' : undefined);
    const told = Object.entries(env).filter(([name]) => name.startsWith('QUORVANE_ACCOUNT_'));
    assert.equal(
      told.map(([name, value]) => `${name.slice('QUORVANE_ACCOUNT_'.length)}=${value}`).join(' '),
      variables,
    );
  });
}

test('the bridge is blank until it listens; region and offline rules go over the user', () => {
  // The source reads this variable at each call, so the same AgentVariables must notice when the
  // bridge starts to listen.
  let bridge: { url: string; token: string } | undefined;
  const variables = variablesWith({
    bridge: () => bridge,
    region: () => 'cn',
    offline: () => ({ hosts: [], logFile: 'refused.log' }),
  });
  // Blank and absent differ once the result is laid over another environment: an empty string
  // replaces an inherited token, a missing key leaves it in place.
  assert.equal(variables.agentBridgeEnv().QUORVANE_BRIDGE_TOKEN, '');
  assert.equal('QUORVANE_BRIDGE_TOKEN' in variables.agentBridgeEnv({ blankWhenUnset: false }), false);
  bridge = { url: 'http://127.0.0.1:1', token: 'x' };
  assert.equal(variables.agentBridgeEnv({ blankWhenUnset: false }).QUORVANE_BRIDGE_TOKEN, 'x');
  // All three values contradict what would otherwise be set; only the tool search setting, a mere
  // default, is left to the user.
  const user = { QUORVANE_REGION: 'overseas', QUORVANE_OFFLINE: '0', QUORVANE_TOOL_SEARCH: '0' };
  const { QUORVANE_REGION, QUORVANE_OFFLINE, QUORVANE_TOOL_SEARCH } = variables.agentEnvDefaults(user);
  assert.deepEqual([QUORVANE_REGION, QUORVANE_OFFLINE, QUORVANE_TOOL_SEARCH], ['cn', '1', '0']);
});

test('flags are kept, and only a real change is written', () => {
  const folder = mkdtempSync(join(tmpdir(), 'flags-'));
  const file = join(folder, 'agent-runtime-flags.json');
  writeFileSync(file, '{"mcpApps":false,"unknown":true}');
  const open = () => new AgentRuntimeFlagStore({ accountPath: (...names) => join(folder, ...names) });
  const store = open();
  // Nothing here is a real change: mcpApps is false already, 'no' is not a boolean, and unknown is
  // not a flag. The unknown key still found in the file shows that it was left as it was.
  assert.equal(
    store.setAgentRuntimeFlags({ mcpApps: false, taskSuggestions: 'no', unknown: false }).changedSinceStart,
    false,
  );
  assert.match(readFileSync(file, 'utf8'), /unknown/);
  assert.equal(store.setAgentRuntimeFlags({ taskSuggestions: false }).changedSinceStart, true);
  // A newly opened store counts changes from its own start, so the flag saved just before no
  // longer shows as changed. toolOutputRiskScan was never written and comes from the defaults.
  assert.deepEqual(open().state(), {
    flags: { toolOutputRiskScan: true, taskSuggestions: false, mcpApps: false },
    changedSinceStart: false,
  });
  assert.equal(open().variables().QUORVANE_TASK_SUGGESTIONS, '0');
});

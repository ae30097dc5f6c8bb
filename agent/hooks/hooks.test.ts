/*
 * Runs a whole agent against a scripted model server and looks at what shell hooks do to a single
 * file write. `work` makes a fresh home from the given hooks and policy, has the model call
 * write_file once, and reports whether the file came to be, what the first tool result said and
 * how often permission was asked for. The tests vary the hooks, their approval and the policy, and
 * compare these three.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { POLICY_FOLDER } from '../contract.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { startModelServer } from '../testing/modelServer.ts';

/**
 * `cat` takes in the question before the answer is printed. The answer stands in single quotes for
 * the shell, so its texts must hold no apostrophe.
 */
const says = (answer: object) => ({ command: `cat >/dev/null; echo '${JSON.stringify(answer)}'` });
const write = { call: 'write_file', input: { path: 'a.txt', content: 'x' } };

async function work(hooks: Loose, { accepts = '1', policy = {} as Loose } = {}) {
  const home = emptyFolder();
  // JSON is valid YAML, so the settings need no writer of their own.
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ hooks }));
  mkdirSync(join(home, POLICY_FOLDER));
  writeFileSync(join(home, POLICY_FOLDER, 'requirements.json'), JSON.stringify(policy));
  await using model = await startModelServer([write, 'Done']);
  const environment = { QUORVANE_ACCEPT_HOOKS: accepts };
  // Declared after the model server and therefore disposed of before it: the agent doesn't outlive
  // the server that it talks to.
  await using agent = new AgentProcess({ home, address: model.address, environment, allowsAll: true });
  await agent.say('Write it');
  const result = agent.frames.find(({ type }) => type === 'toolResult');
  return {
    isWritten: existsSync(join(agent.folder, 'a.txt')),
    output: String(result?.output),
    asked: agent.frames.filter(({ type }) => type === 'permissionRequest').length,
  };
}

test('a hook that refuses a call keeps it from happening, and the model hears why', async () => {
  const refuses = { ...says({ decision: 'deny', reason: 'Nothing is written today' }), matcher: 'write_.*' };
  const { asked, isWritten, output } = await work({ pre_tool_call: [refuses] });
  assert.deepEqual(
    [isWritten, output, asked],
    [false, 'Permission denied by a hook. Nothing was done. Nothing is written today', 0],
  );
  // A matcher must fit the whole name: "write" doesn't fit "write_file", so this hook isn't asked.
  const others = await work({ pre_tool_call: [{ ...refuses, matcher: 'write' }] });
  assert.equal(others.isWritten, true);
});

test('what hooks say after a call stands below its result', async () => {
  const contexts = [{ name: 'Format', text: 'Two blanks, please' }];
  const { isWritten, output } = await work({ post_tool_call: [says({ contexts })] });
  assert.ok(isWritten);
  assert.match(output, /\n\n\[Format\]\nTwo blanks, please$/);
});

test('a hook may refuse in the place of a person; its yes counts only where the desktop hears of it', async () => {
  const no = await work({ permission_request: [says({ decision: 'deny', reason: 'No' })] });
  assert.deepEqual([no.isWritten, no.asked], [false, 0]);
  // hooksAllow returns nothing when askAtDoor finds nobody, and the usual request still goes out:
  // hence one, where the refusal above left none.
  const yes = await work({ permission_request: [says({ decision: 'allow' })] });
  assert.deepEqual([yes.isWritten, yes.asked], [true, 1]);
});

for (const [what, hook, options, isWritten] of [
  ['that fails is passed over', { command: 'exit 1' }, {}, true],
  ["of the desktop that doesn't answer is a no", { command: 'quorvane-desktop-hook pre-tool-use' }, {}, false],
  ["that nobody approved doesn't run", says({ decision: 'deny' }), { accepts: '' }, true],
  [
    "doesn't run where only the company's may",
    says({ decision: 'deny' }),
    { policy: { hooks_managed_only: true } },
    true,
  ],
] as const) {
  test(`a hook ${what}`, async () => {
    assert.equal((await work({ pre_tool_call: [hook] }, options)).isWritten, isWritten);
  });
}

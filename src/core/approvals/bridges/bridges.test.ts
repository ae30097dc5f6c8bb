/*
 * Checks how approvals travel between agents, the gate and the rule engine. The first tests send
 * hook requests through `decideHookRequest` with a real gate's foresight and a scripted person,
 * and compare the answer, the questions put and the audit entry. A further test runs the loopback
 * bridge over HTTP, from publishing its address file to removing it. The last one joins a real
 * engine to a real gate and follows decisions in both directions: from a card to the asking
 * session, and from the engine back to the card.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { listAudit, openAuditTrail } from '../../../base/log/auditTrail.ts';
import type { ApprovalAsk } from '../gate/ask.ts';
import { ApprovalGate, type GateOptions } from '../gate/gate.ts';
import { ApprovalEngine } from '../ruleEngine.ts';
import type { ExecPolicyRule } from '../rules/rule.ts';
import { type AskingSession, bridgeEngineApprovals, type WireDecision } from './engineQueue.ts';
import { ApprovalBridge } from './hookServer.ts';
import { decideHookRequest } from './toolPolicy.ts';

const rules: readonly ExecPolicyRule[] = [
  { id: 'push', pattern: ['git', 'push'], decision: 'forbidden', justification: 'the team releases on Mondays' },
  { id: 'install', pattern: ['npm', 'ci'], decision: 'prompt' },
  { id: 'test', pattern: ['npm', 'test'], decision: 'allow' },
];

/** A gate that asks nobody: what it would do is what counts. */
function foresee(options: Partial<GateOptions> = {}) {
  // `options` come last and may replace the rules. The method is handed out without its gate, so
  // it has to be bound to keep its `this`.
  const gate = new ApprovalGate();
  gate.configureApprovalGate({ broadcast: () => {}, getRules: () => rules, ...options });
  return gate.foresee.bind(gate);
}

// Each row holds the command, whether the hook can wait for a person, what that person would say,
// and the expected outcome. In the rows where nobody is asked, `says` has no influence: `git push`
// is refused although the person would agree.
for (const [command, ask, says, expected] of [
  ['git push', false, true, 'no: 命令策略禁止执行：the team releases on Mondays'],
  ['npm ci', false, false, 'yes'],
  ['npm ci', true, false, 'exec-policy-prompt normal no: 审批未通过，已拦截本次调用'],
  ['npm ci', true, true, 'exec-policy-prompt normal yes'],
  ['npm test', true, false, 'yes'],
  ['ls', true, false, 'yes'],
  ['rm -rf docs', true, true, 'tool-call elevated yes'],
  ['rm -rf docs', false, false, 'yes'],
] as const) {
  test(`a hook that ${ask ? 'can' : "can't"} wait for a person hears about "${command}": ${expected}`, async () => {
    const asked: ApprovalAsk[] = [];
    // `asked.push(request) > 0` is true on each call, so the function records the question and
    // then answers with `says`.
    const answer = await decideHookRequest(
      { kind: 'tool-policy', toolName: 'terminal', input: { command }, ask },
      { foresee: foresee(), ask: async (request) => asked.push(request) > 0 && says },
    );
    // An asked question puts its source and level in front. `npm ci` with a person who declines
    // gives `exec-policy-prompt normal ` and then `no: ` with the reason; without a question only
    // the second half remains.
    const told = asked.map(({ source, level }) => `${source} ${level} `).join('');
    assert.equal(`${told}${answer.approved ? 'yes' : `no: ${answer.reason}`}`, expected);
  });
}

test('a hook hears what the company forbids, also when a script or a link leads there', async () => {
  const cwd = mkdtempSync(join(tmpdir(), 'work-'));
  mkdirSync(join(cwd, 'contracts'));
  // `notes` leads to `contracts`, so writing `notes/a.md` would land in the protected folder
  // though its path doesn't say so.
  symlinkSync(join(cwd, 'contracts'), join(cwd, 'notes'));
  writeFileSync(join(cwd, 'release.sh'), 'git push');
  writeFileSync(join(cwd, 'sign.sh'), 'echo signed >> contracts/a.md');
  const needs = {
    foresee: foresee({ readOnlyPaths: () => ({ patterns: ['contracts'], onMatch: 'deny' }) }),
    // The person would agree to everything, so a false below can come only from the policy.
    ask: async () => true,
  };
  const isApproved = async (toolName: string, input: object) =>
    (await decideHookRequest({ kind: 'tool-policy', toolName, input, cwd }, needs)).approved;
  assert.equal(await isApproved('terminal', { command: 'sh release.sh' }), false);
  assert.equal(await isApproved('terminal', { command: 'sh sign.sh' }), false);
  assert.equal(await isApproved('write_file', { path: 'notes/a.md' }), false);
  // The counterpart: a file outside `contracts` passes, so the refusals above aren't a no to every
  // call.
  assert.equal(await isApproved('write_file', { path: 'a.md' }), true);
});

test('a refusal by rule stands in the trail, and a judgement that fails is a no', async () => {
  // The trail must be open before the request, since the entry is read back from it right after.
  const close = openAuditTrail(mkdtempSync(join(tmpdir(), 'audit-')));
  const request = { kind: 'tool-policy', toolName: 'terminal', input: { command: 'git push' }, sessionId: 's' };
  // Asking fails here. The rule's refusal and the unknown kind are both settled before anybody
  // would be asked.
  const ask = () => Promise.reject(new Error('nobody'));
  await decideHookRequest(request, { foresee: foresee(), ask });
  const [entry] = listAudit();
  // No conversation is known for this request, so the entry falls back to the session id `s`.
  assert.deepEqual([entry?.source, entry?.result, entry?.sessionId], ['agent-hook', 'deny', 's']);
  close();
  // The error arises while the gate judges, and `decideToolPolicy` turns it into a refusal instead
  // of passing it on.
  const getRules = () => {
    throw new Error('broken');
  };
  assert.equal((await decideHookRequest(request, { foresee: foresee({ getRules }), ask })).approved, false);
  assert.equal(
    (await decideHookRequest({ kind: 'other', toolName: 'x' }, { foresee: foresee(), ask })).approved,
    false,
  );
});

test('the hooks of an agent find the door by a file that goes with it, and are answered only with its token', async () => {
  const home = mkdtempSync(join(tmpdir(), 'agent-'));
  const file = join(home, 'desktop-hooks', 'bridge.json');
  const bridge = new ApprovalBridge(
    async ({ toolName }) => ({ approved: toolName === 'read_file' }),
    () => ({ hit: false }),
  );
  bridge.publish(home);
  // Before the start there is no port or token to write, so `publish` leaves no file.
  assert.equal(existsSync(file), false);
  await bridge.start();
  bridge.publish(home);
  const { port, token, pid } = JSON.parse(readFileSync(file, 'utf8'));
  // `mode` also holds the file type; `& 0o777` keeps the permission bits, and 0o600 means that
  // only the owner reads and writes.
  assert.deepEqual([pid, statSync(file).mode & 0o777], [process.pid, 0o600]);
  const ask = (path: string, authorization: string, body = '{"toolName":"read_file"}') =>
    fetch(`http://127.0.0.1:${port}${path}`, { method: 'POST', headers: { authorization }, body });
  assert.deepEqual(await (await ask('/decide', `Bearer ${token}`)).json(), { approved: true });
  assert.deepEqual(await (await ask('/tool-cache', `Bearer ${token}`)).json(), { hit: false });
  assert.equal((await ask('/decide', `Bearer ${'0'.repeat(64)}`)).status, 401);
  await bridge.stop();
  // Stopping takes back both the file and the address, so no agent is led to a closed port.
  assert.deepEqual([existsSync(file), bridge.address], [false, undefined]);
});

test("the rule engine's requests get a card, and the answer reaches the session that asked", async () => {
  const engine = new ApprovalEngine();
  const gate = new ApprovalGate();
  gate.configureApprovalGate({ broadcast: () => {}, conversationMode: () => 'craft' });
  const heard: string[] = [];
  // `push` returns a length above zero, so each call is recorded first and `knows` alone decides
  // the result.
  const session = (name: string, knows: boolean): AskingSession => ({
    respondToPermission: (id: string, approved: boolean, decision?: WireDecision) =>
      heard.push(`${name} ${id} ${approved} ${decision?.decision}`) > 0 && knows,
    cancel: () => void heard.push(`${name} cancelled`),
  });
  // The missing session is passed over, `old` is asked and doesn't know the request, and `own`
  // takes it.
  const sessionsOf = () => [undefined, session('old', false), session('own', true)];
  bridgeEngineApprovals({ gate, sessionsOf }, engine);
  const put = async (permissionRequestId?: string) => {
    const input = { toolName: 'terminal', toolInput: { command: 'make x' }, description: '', level: 'normal' } as const;
    engine.submit({ ...input, conversationId: 'c', ...(permissionRequestId && { permissionRequestId }) });
    // The card appears some time after `submit`, so this yields to the event loop until the gate
    // lists one.
    while (gate.listPendingApprovals().length === 0) await new Promise(setImmediate);
    return gate.listPendingApprovals()[0]?.id;
  };
  const answer = async (id: string | undefined, decision: string) => (await gate.respondApproval({ id, decision })).ok;
  assert.equal(await answer(await put('s'), 'deny_abort'), true);
  // This request names no permission id, so no session is told and `heard` keeps the three entries
  // of the first refusal.
  assert.equal(await answer(await put(), 'allow_once'), true);
  const refused = ['old s false deny_abort', 'own s false deny_abort', 'own cancelled'];
  assert.deepEqual([heard, engine.getPending()], [refused, []]);

  await put('elsewhere');
  // Decided in the engine and not on the card; the card must vanish all the same.
  engine.approve(engine.getPending()[0]?.id ?? '', 'phone');
  assert.deepEqual(gate.listPendingApprovals(), []);
});

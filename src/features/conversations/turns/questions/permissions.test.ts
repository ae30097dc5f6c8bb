/*
 * Takes permission requests through the gate and checks three results together: the decisions that
 * reach the session, the cards pushed to people, and the notices left in the conversation. A
 * request is settled by the rules, by an automatic review, by a person, by a timeout or by the end
 * of its turn. The tests share one request id, r1, but each opens its own desk, so no decision
 * carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationApprovalKey } from '../../../../core/approvals/gate/gate.ts';
import type { PermissionRequestPayload } from '../../../../core/engines/protocol/permissionRequest.ts';
import { openDesk } from '../testing/desk.ts';

const request = (command: string): PermissionRequestPayload => ({
  requestId: 'r1',
  toolName: 'bash',
  description: '',
  riskLevel: 'medium',
  toolInput: { command },
});
const asksPeople = request('rm -rf /srv/data');

test('a person is asked, and the decision reaches the agent that goes on', async () => {
  const desk = await openDesk();
  const { id, gate, permissions } = desk;
  const turn = desk.beginTurn();
  await permissions.emitPermissionRequest(id, turn, asksPeople);
  assert.equal(await desk.status(), 'wait_user');
  const [push] = desk.pushesOn('conversation:permission-request');
  // The push has held set because the gate still knows the request when the card is announced.
  assert.deepEqual([push?.requestId, push?.speakerName, push?.held], ['r1', 'Writer', true]);

  const answer = { decision: 'deny_continue', reason: 'not that folder' };
  // The gate runs the callback that emitPermissionRequest gave it. As the request was already
  // pending, the callback also sets the conversation back to active, and no notice of an automatic
  // decision is written.
  await gate.respondExternalApproval(conversationApprovalKey(id, 'r1'), answer);
  assert.deepEqual(turn.session.decisions, [{ approved: false, detail: answer }]);
  assert.equal(await desk.status(), 'active');
  assert.deepEqual(desk.lines(), []);
});

test('a request that ends while it is being announced shows no card', async () => {
  const desk = await openDesk();
  const { id, permissions } = desk;
  const turn = desk.beginTurn();
  // Deliberately not awaited: the request is already in pendingApprovals when the call first
  // yields. Revoking empties that map, and the check after the status change then returns before
  // the push.
  const asked = permissions.emitPermissionRequest(id, turn, asksPeople);
  permissions.revokeTurnApprovals(id, turn.state);
  await asked;
  assert.deepEqual(desk.pushesOn('conversation:permission-request'), []);
});

test('what the rules allow never bothers anybody and leaves one notice', async () => {
  const desk = await openDesk();
  desk.gate.configureApprovalGate({ conversationMode: () => 'expert' });
  const turn = desk.beginTurn();
  await desk.permissions.emitPermissionRequest(desk.id, turn, request('ls'));
  assert.equal(turn.session.decisions[0]?.approved, true);
  assert.deepEqual(desk.pushesOn('conversation:permission-request'), []);
  assert.deepEqual(desk.lines(), ['approval-decision: 已按规则自动允许「运行命令」']);
});

// An allowed review leaves no notice, because the decision arrives after the request became
// pending. After a denial, declinePendingForIm refuses the request and writes the notice.
for (const [verdict, approved, notices] of [
  ['allow', true, []],
  ['deny', false, ['approval-decision: 已按规则自动拒绝「运行命令」']],
] as const) {
  test(`for a message from a chat program the automatic review has its say: ${verdict}`, async () => {
    const desk = await openDesk();
    const { id, gate, permissions, turns } = desk;
    const review = Promise.withResolvers<{ verdict: 'allow' | 'deny'; rationale: string }>();
    gate.configureApprovalGate({ conversationMode: () => 'craft', review: () => review.promise });
    turns.markImConversation(id);
    const turn = desk.beginTurn();
    const asked = permissions.emitPermissionRequest(id, turn, request('npm install'));
    // Lets the work that is already queued run, to show that nothing is decided while the review
    // is open.
    await new Promise(setImmediate);
    assert.equal(turn.session.decisions.length, 0);
    review.resolve({ verdict, rationale: '' });
    // The review is polled every 300 ms, so this may take one more interval after the verdict.
    await asked;
    assert.deepEqual(
      turn.session.decisions.map((decision) => decision.approved),
      [approved],
    );
    assert.deepEqual(desk.lines(), notices);
    assert.deepEqual(desk.pushesOn('conversation:permission-request'), []);
  });
}

test('an engine that waited too long withdraws its request', async () => {
  const desk = await openDesk();
  const { id, gate, permissions } = desk;
  await permissions.emitPermissionRequest(id, desk.beginTurn(), asksPeople);
  // The turn is looked up by r1 among the running ones. With its last pending request removed, the
  // conversation becomes active again.
  await permissions.onApprovalTimeout(id, 'r1');
  assert.deepEqual(gate.listPendingApprovals(), []);
  assert.deepEqual(desk.lines(), ['approval-decision: 等待确认「运行命令」超时，已按默认处理']);
  assert.equal(await desk.status(), 'active');
});

test('the end of a turn closes what it had open', async () => {
  const desk = await openDesk();
  const { id, gate, permissions } = desk;
  const turn = desk.beginTurn();
  await permissions.emitPermissionRequest(id, turn, asksPeople);
  turn.state.recorder.openRequests.set('q1', 'clarify');
  await permissions.closeOpenRequests(id, turn.state, 'stopped');
  // The first call emptied openRequests, so this one announces nothing and the reason remains
  // 'stopped'. Only q1 gets an event, as r1 is an approval and is cancelled at the gate.
  await permissions.closeOpenRequests(id, turn.state, 'turn-ended');
  assert.deepEqual(gate.listPendingApprovals(), []);
  assert.deepEqual(desk.pushesOn('conversation:runtime-event'), [
    { kind: 'request-closed', conversationId: id, requestId: 'q1', requestKind: 'clarify', reason: 'stopped' },
  ]);
});

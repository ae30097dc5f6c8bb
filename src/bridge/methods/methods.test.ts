/*
 * Checks the tables of rows themselves; no bridge runs and nothing is sent. The first two tests
 * flatten `bridgeMethods` into its rows and compare them with the exports of the sibling files and
 * with the channel list. The others call a row's payload function directly, with the arguments
 * that a page would pass, and compare what comes out.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { IPC_CHANNELS } from '../channels/index.ts';
import { bridgeMethods } from './index.ts';
import type { MethodGroup, MethodRow, Payload, RequestRow } from './row.ts';

/**
 * A row's `kind` is a string. A group could have a method called `kind`, but that would be a row
 * or group object, so it is still taken for a group.
 */
const isRow = (entry: MethodRow | MethodGroup): entry is MethodRow => typeof entry.kind === 'string';
/**
 * Goes down through nested groups and returns the row objects themselves, not copies, which the
 * comparison by identity below relies on.
 */
const rowsOf = (group: MethodGroup): MethodRow[] =>
  Object.values(group).flatMap((entry) => (isRow(entry) ? [entry] : rowsOf(entry)));

test('every method of every group can be reached, none is hidden by a later one of the same name', async () => {
  // Leaves out the index, the row helpers and tests. Each value that the remaining files export is
  // taken for a group; `pageMethods.ts` exports only types and so adds none.
  const files = readdirSync(import.meta.dirname).filter((name) => !/^(index|row)\.ts|\.test\./.test(name));
  const groups = (await Promise.all(files.map((name) => import(`./${name}`)))).flatMap(Object.values<MethodGroup>);
  // A set compares by identity. Spreading a group keeps its row objects, so a row is missing here
  // exactly when no name leads to it any more, even if another row uses the same channel.
  const reached = new Set(rowsOf(bridgeMethods));
  assert.deepEqual(
    groups.flatMap(rowsOf).filter((row) => !reached.has(row)),
    [],
  );
});

test('every row names a channel that exists', () => {
  // Local rows have a name but no channel and would be reported wrongly. Planned rows keep their
  // kind and are checked too.
  const rows = rowsOf(bridgeMethods).filter((row) => row.kind !== 'local');
  assert.deepEqual(
    rows.filter(({ channel }) => !(channel in IPC_CHANNELS)),
    [],
  );
});

/**
 * Gives undefined both for a row without a payload and for a payload function that returns
 * nothing.
 */
const sentBy = ({ payload }: RequestRow, ...args: readonly unknown[]) => (payload as Payload | undefined)?.(...args);

const { billingListTopups, billingPaymentMethods, deleteRuzuridaCronJob, setUnattendedPolicy } = bridgeMethods;
const { contentTranslate, conversationRuntime, dataResidencyPolicy, dataSourceGrants, dbLoopback } = bridgeMethods;
const { intake, knowledge, legionForeground, skillSync, wechatClawbot, workFolder } = bridgeMethods;

// Each entry holds the test's name, the row, the page's arguments and the expected payload. The
// strict `deepEqual` tells a missing key from one set to undefined, so the cases about things left
// out prove real absence.
for (const [what, row, args, sent] of [
  ['a read without argument carries nothing', skillSync.routingStatus, [], undefined],
  [
    'only the two switches',
    skillSync.routingStatus,
    [{ enabled: true, judge: false, x: 1 }],
    { enabled: true, judge: false },
  ],
  ['an absent filter is an empty record', intake.list, [], {}],
  ['an empty record without being asked', wechatClawbot.listBound, [], {}],
  ['no sources at all are null', dataSourceGrants.set, [{ subPhone: '1' }], { subPhone: '1', sources: null }],
  [
    'an empty list of sources stays one',
    dataSourceGrants.set,
    [{ subPhone: '1', sources: [] }],
    { subPhone: '1', sources: [] },
  ],
  ['lists that are not given are left out', dataResidencyPolicy.set, [{}], {}],
  ['only true allows', dbLoopback.set, ['true'], { allow: false }],
  ['an absent focus is left out', conversationRuntime.compact, ['c1'], { conversationId: 'c1' }],
  [
    'options stand beside the id',
    workFolder.remove,
    ['f1', { conversations: 'delete' }],
    { id: 'f1', conversations: 'delete' },
  ],
  ['absent options add nothing', workFolder.remove, ['f1'], { id: 'f1' }],
  ["a result's own key wins", legionForeground.complete, ['a', { key: 'b', ok: true }], { key: 'b', ok: true }],
  ['a click event is no list of paths', knowledge.importDocs, [{ type: 'click' }], {}],
  [
    'not by hand unless said',
    contentTranslate.run,
    ['c', 'ar', []],
    { conversationId: 'c', locale: 'ar', items: [], manual: false },
  ],
  ['a bare id, no record', deleteRuzuridaCronJob, ['job'], 'job'],
  ['an empty list of actions stays one', setUnattendedPolicy, [[]], { preauthorized: [] }],
  ['any other scope is the subscription', billingPaymentMethods, ['TopUp'], { scope: 'subscription' }],
  ['first page of ten', billingListTopups, [], { page: 1, size: 10 }],
] as const) {
  test(`what is sent: ${what}`, () => assert.deepEqual(sentBy(row, ...args), sent));
}

test("a sent copy doesn't follow later changes of the page's list", () => {
  const regions = ['cn'];
  const sent = sentBy(bridgeMethods.processGov.setRegions, regions);
  // Changed only after the payload was made: if that held the page's own array, it would now be
  // ['cn', 'ae'].
  regions.push('ae');
  assert.deepEqual(sent, { regions: ['cn'] });
});

test('a message keeps the id of its first try and else gets a new one; the page keeps its own record', () => {
  const send = (said: unknown) => sentBy(bridgeMethods.sendMessage, said);
  // An empty id counts as none, because `withRequestId` tests with `||`; `??` would keep the empty
  // string.
  const message = { content: 'hi', requestId: '' };
  const [first, second] = [send(message), send(message)] as { requestId: string }[];
  assert.match(first?.requestId ?? '', /^[0-9a-f-]{36}$/);
  assert.notEqual(first?.requestId, second?.requestId);
  assert.equal(message.requestId, '');
  // `first` already has an id, so sending it again, as a retry does, must not change it.
  assert.deepEqual(send(first), first);
});

import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdtempSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { whileSystemRefuses } from '../testing/refusingSystem.ts';
import { audit, exportAuditTo, listAudit, openAuditTrail, readLinesBackward } from './auditTrail.ts';

let folder: string;
let clock: number;
let close: () => void;

beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'audit-')), 'audit');
  clock = 1000;
  close = openAuditTrail(folder, () => clock++);
});
afterEach(() => close());

const inTrail = (name: string) => join(folder, name);
const actions = (request = {}) => listAudit(request).map(({ action }) => action);

test('an entry is bounded, complete and free of secrets', () => {
  const reason = `api_key=${'k'.repeat(40)} ${'r'.repeat(2000)}`;
  audit({ result: 'maybe' as 'ok', reason, subject: 'https://a:secret1@b.example' });
  const [entry] = listAudit();
  const { reason: kept = '', ...rest } = entry ?? {};
  assert.deepEqual(rest, {
    at: 1000,
    actor: 'system',
    action: 'unknown',
    result: 'ok',
    subject: 'https://a:***@b.example',
  });
  assert.match(kept, /^api_key=\*\*\* r+$/);
  assert.equal(kept.length, 1024);
  if (process.platform !== 'win32') assert.equal(statSync(inTrail('audit.jsonl')).mode & 0o777, 0o600);
});

test('lists newest first across rotated files, by action and age, skipping broken lines', () => {
  audit({ action: 'policy.set' });
  appendFileSync(inTrail('audit.jsonl'), `\n{"at":\n[1]\n${' '.repeat(20 * 1_048_576)}\n`);
  audit({ action: 'audit.export' });
  audit({ action: 'policy.clear' });
  assert.equal(existsSync(inTrail('audit.1.jsonl')), true);
  assert.deepEqual(actions(), ['policy.clear', 'audit.export', 'policy.set']);
  assert.deepEqual(actions({ action: ' policy ' }), ['policy.clear', 'policy.set']);
  assert.deepEqual(actions({ since: 1001 }), ['policy.clear', 'audit.export']);
  assert.deepEqual(actions({ limit: 1 }), ['policy.clear']);
  assert.equal(actions({ limit: 0 }).length, 3);
});

test('older files stay while another program keeps the full one from moving', () => {
  audit({ action: 'now' });
  const full = `{"at":3,"action":"full"}\n${' '.repeat(20 * 1_048_576)}\n`;
  writeFileSync(inTrail('audit.jsonl'), full);
  writeFileSync(inTrail('audit.1.jsonl'), '{"at":2,"action":"older"}\n');
  writeFileSync(inTrail('audit.2.jsonl'), '{"at":1,"action":"oldest"}\n');
  const when = (from: string) => from === inTrail('audit.jsonl');
  whileSystemRefuses({ call: 'renameSync', code: 'EBUSY', when }, () => {
    audit({ action: 'one' });
    audit({ action: 'two' });
  });
  assert.deepEqual(actions(), ['two', 'one', 'full', 'older', 'oldest']);
});

test('reads lines backwards across chunks without breaking a character', () => {
  const lines = Array.from({ length: 9000 }, (_, number) => `${number} 审计`);
  const file = join(folder, '..', 'lines');
  writeFileSync(file, lines.join('\n'));
  const found: string[] = [];
  assert.equal(
    readLinesBackward(file, (line) => found.push(line) > 0),
    true,
  );
  assert.deepEqual(found, lines.toReversed());
  assert.equal(
    readLinesBackward(file, () => false),
    false,
  );
});

test('exports oldest first', () => {
  audit({ action: 'one' });
  const before = readFileSync(inTrail('audit.jsonl'), 'utf8');
  writeFileSync(inTrail('audit.2.jsonl'), '{"at":1,"action":"zero"}\n\n');
  const target = join(folder, '..', 'new', 'trail.jsonl');
  assert.deepEqual(exportAuditTo(target), { ok: true, path: target, lines: 2 });
  assert.equal(readFileSync(target, 'utf8'), `{"at":1,"action":"zero"}\n\n${before}`);
});

test('an export never harms the trail', () => {
  audit({ action: 'one' });
  const before = readFileSync(inTrail('audit.jsonl'), 'utf8');
  const link = join(folder, '..', 'link');
  symlinkSync(folder, link, 'junction');
  for (const target of [inTrail('audit.jsonl'), join(link, 'audit.jsonl'), inTrail('sub/x.jsonl')]) {
    assert.equal(exportAuditTo(target).ok, false);
  }
  assert.equal(readFileSync(inTrail('audit.jsonl'), 'utf8'), before);
});

test('without a folder there is no trail and no failure', () => {
  close();
  audit({ action: 'lost' });
  assert.deepEqual(listAudit(), []);
  assert.deepEqual(exportAuditTo('/anywhere'), { ok: false, message: '审计目录暂不可用，无法导出' });
});

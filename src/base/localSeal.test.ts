import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import {
  decryptLocalConfigString,
  encryptLocalConfigString,
  isLocalConfigEncEnvelope,
  localConfigKeyPath,
} from './localSeal.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'seal-'));

for (const plain of ['', 'sk-密钥-🔑']) {
  test(`"${plain}" can be sealed twice, differently, and opened again`, () => {
    const folder = emptyFolder();
    const [first, second] = [encryptLocalConfigString(plain, folder), encryptLocalConfigString(plain, folder)];
    assert.notEqual(first.iv, second.iv);
    assert.ok(isLocalConfigEncEnvelope(JSON.parse(JSON.stringify(first))));
    assert.deepEqual(
      [first, second].map((envelope) => decryptLocalConfigString(envelope, folder)),
      [plain, plain],
    );
    assert.deepEqual(readdirSync(folder), ['local-config-crypto-v1.key']);
    const key = statSync(localConfigKeyPath(folder));
    assert.equal(key.size, 32);
    if (process.platform !== 'win32') assert.equal(key.mode & 0o777, 0o600);
  });
}

test('a changed envelope does not open', () => {
  const folder = emptyFolder();
  const envelope = encryptLocalConfigString('secret', folder);
  const flipped = (field: string) => {
    const bytes = Buffer.from(field, 'base64');
    bytes.writeUInt8(bytes.readUInt8(0) ^ 1, 0);
    return bytes.toString('base64');
  };
  for (const changed of [
    { ...envelope, data: flipped(envelope.data) },
    { ...envelope, tag: flipped(envelope.tag) },
    { ...envelope, iv: envelope.iv.slice(0, 8) },
    { ...envelope, tag: envelope.tag.slice(0, 8) },
  ]) {
    assert.throws(() => decryptLocalConfigString(changed, folder));
  }
});

for (const damaged of ['', 'x'.repeat(31)]) {
  test(`a key of ${damaged.length} bytes is set aside for a new one`, () => {
    const folder = emptyFolder();
    writeFileSync(localConfigKeyPath(folder), damaged);
    assert.equal(decryptLocalConfigString(encryptLocalConfigString('secret', folder), folder), 'secret');
    const aside = readdirSync(folder).find((name) => name.includes('.corrupt-')) ?? '';
    assert.equal(readFileSync(join(folder, aside), 'utf8'), damaged);
  });
}

test('processes that make the key at the same moment end with one', async () => {
  const folder = emptyFolder();
  const script = `
    import { loadOrCreateLocalConfigKey } from '${new URL('./localSeal.ts', import.meta.url)}';
    console.log(loadOrCreateLocalConfigKey(process.argv[1]).toString('hex'));`;
  const run = () => promisify(execFile)(process.execPath, ['--input-type=module', '-e', script, folder]);
  const keys = await Promise.all(Array.from({ length: 4 }, run));
  assert.equal(new Set(keys.map(({ stdout }) => stdout)).size, 1);
});

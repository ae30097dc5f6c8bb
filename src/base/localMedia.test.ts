import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createLocalMediaResponse, localMediaAddress } from './localMedia.ts';

const folder = mkdtempSync(join(tmpdir(), 'media-'));
const film = join(folder, 'a b？#.MP4');
writeFileSync(film, Buffer.from(Array.from({ length: 1000 }, (_, at) => at % 256)));

for (const [range, status, told] of [
  ['', 200, null],
  ['bytes=0-', 206, 'bytes 0-999/1000'],
  ['bytes=-500', 206, 'bytes 500-999/1000'],
  ['bytes=10-5000', 206, 'bytes 10-999/1000'],
  ['bytes=1000-', 416, 'bytes */1000'],
  ['bytes=500-100', 416, 'bytes */1000'],
  ['bytes=-0', 416, 'bytes */1000'],
  ['bytes=0-1,5-6', 200, null],
] as const) {
  test(`a film is given for the range "${range}" with ${status}`, async () => {
    const answer = await createLocalMediaResponse(localMediaAddress(film), range);
    assert.deepEqual([answer.status, answer.headers.get('content-range')], [status, told]);
    assert.equal(answer.headers.get('access-control-allow-origin'), '*');
    const { byteLength } = await answer.arrayBuffer();
    assert.equal(byteLength, status === 416 ? 0 : Number(answer.headers.get('content-length')));
  });
}

mkdirSync(join(folder, 'folder.mp4'));
writeFileSync(join(folder, 'empty.mp3'), '');
writeFileSync(join(folder, 'secret.json'), '{}');
for (const [address, status] of [
  [localMediaAddress(join(folder, 'secret.json')), 403],
  [localMediaAddress(join(folder, 'gone.mp4')), 404],
  [localMediaAddress(join(folder, 'empty.mp3')), 404],
  [localMediaAddress(join(folder, 'folder.mp4')), 404],
  ['quorvane-media://local/%', 400],
  ['quorvane-media://local/relative.png', 400],
] as const) {
  test(`refuses ${address.split('%2F').at(-1)} with ${status}`, async () => {
    assert.equal((await createLocalMediaResponse(address)).status, status);
  });
}

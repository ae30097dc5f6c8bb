import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { holdsPackage, removePackage } from './packageFolder.ts';

function folderWith(...paths: readonly string[]): string {
  const folder = join(mkdtempSync(join(tmpdir(), 'packages-')), 'cp311');
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
  return folder;
}

for (const [path, module, holds] of [
  ['sherpa_onnx/__init__.py', 'sherpa_onnx', true],
  ['six.py', 'six', true],
  ['Foo_Bar-1.0.dist-info/METADATA', 'foo-bar', true],
  ['sherpa_onnx_core-1.12.dist-info/METADATA', 'sherpa_onnx', false],
  ['six.py', '', false],
] as const) {
  test(`"${path}" ${holds ? 'proves' : "doesn't prove"} the package "${module}"`, () => {
    assert.equal(holdsPackage(folderWith(path), module), holds);
  });
}

test('removing a package takes all that it brought and nothing else', () => {
  const folder = folderWith('speech/model.py', '_speech.so', 'speech.libs/a.so', 'bin/speak', 'other/x.py');
  const outside = join(dirname(folder), 'precious.txt');
  writeFileSync(outside, 'mine');
  mkdirSync(join(folder, 'speech-1.0.dist-info'));
  const rows = [
    'speech/model.py,sha256=x,3',
    'speech.libs/a.so,,',
    'bin/speak,,',
    '../precious.txt,,',
    `${outside},,`,
    '.,,',
    '',
  ];
  writeFileSync(join(folder, 'speech-1.0.dist-info', 'RECORD'), rows.join('\r\n'));
  removePackage(folder, 'speech');
  assert.deepEqual(readdirSync(folder).toSorted(), ['bin', 'other', 'speech.libs']);
  assert.deepEqual(readdirSync(join(folder, 'bin')), []);
  assert.ok(existsSync(outside));
});

import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { whileSystemRefuses } from '../testing/refusingSystem.ts';
import type { LogEntry } from './log.ts';
import { Logger } from './logger.ts';

const emptyFolder = () => mkdtempSync(join(tmpdir(), 'log-'));
const written = (folder: string, name = 'app.log'): LogEntry[] =>
  readFileSync(join(folder, name), 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));

test('writes what passes the level, in order, with its context and without secrets', () => {
  const folder = emptyFolder();
  const heard: LogEntry[] = [];
  const log = new Logger({ logDir: folder, onEntry: (entry) => heard.push(entry) });
  const run = log.child({ traceId: 't1', sessionId: 's1' }).child({ runId: 'r1' });
  log.debug('quiet', 'not this one');
  run.warn('workflow', '密钥 password=hunter22', { apiKey: 'x', at: 3 }, { sessionId: 's2' });
  log.audit('billing', 'checked');
  log.flushSync();
  const entries = written(folder);
  const shown = entries.map(({ timestamp, ...rest }) => rest);
  assert.deepEqual(shown, [
    {
      level: 'warn',
      source: 'workflow',
      message: '密钥 password=***',
      traceId: 't1',
      sessionId: 's2',
      runId: 'r1',
      data: { apiKey: '***', at: 3 },
    },
    { level: 'info', source: 'audit:billing', message: 'checked' },
  ]);
  assert.deepEqual(JSON.parse(JSON.stringify(heard)), entries);
  assert.equal(log.getRecentLogs({ level: 'warn', source: 'WORK' }).length, 1);
});

test('keeps lines readable whatever the data is', () => {
  const folder = emptyFolder();
  const log = new Logger({ logDir: folder });
  const trap = {
    get value() {
      throw new Error('no');
    },
  };
  for (const data of [{ text: '字'.repeat(9000) }, { big: 1n }, trap]) log.info('test', 'data', data);
  log.flushSync();
  const [large, ...odd] = written(folder).map(({ data }) => data) as [{ truncated: string; preview: string }, unknown];
  assert.equal(large.truncated, `已截断 ${27_011 - 8192} 字节`);
  assert.match(large.preview, /^\{"text":"字+\uFFFD$/);
  assert.deepEqual(odd, [{ unserializable: true }, { unserializable: true }]);
});

test('starts a new file at the size limit and keeps the newest copies', () => {
  const folder = emptyFolder();
  const log = new Logger({ logDir: folder, maxFileSizeMB: 200 / 1_048_576, maxFiles: 3 });
  for (let number = 0; number < 12; number++) log.info('test', `line ${number} ${'x'.repeat(60)}`);
  log.flushSync();
  assert.deepEqual(readdirSync(folder).sort(), ['app.1.log', 'app.2.log', 'app.log']);
  const numbers = ['app.2.log', 'app.1.log', 'app.log'].flatMap((name) =>
    written(folder, name).map(({ message }) => Number(message.split(' ')[1])),
  );
  assert.deepEqual(numbers, [6, 7, 8, 9, 10, 11]);
});

test('older copies stay while another program keeps the full file from moving', (context) => {
  const folder = emptyFolder();
  context.mock.method(process.stderr, 'write', () => true);
  writeFileSync(join(folder, 'app.1.log'), 'older');
  writeFileSync(join(folder, 'app.2.log'), 'oldest');
  const log = new Logger({ logDir: folder, maxFileSizeMB: 200 / 1_048_576, maxFiles: 3 });
  const when = (from: string) => from === join(folder, 'app.log');
  whileSystemRefuses({ call: 'renameSync', code: 'EBUSY', when }, () => {
    for (let number = 0; number < 12; number++) log.info('test', `line ${number} ${'x'.repeat(60)}`);
  });
  log.flushSync();
  assert.equal(written(folder).length, 12);
  assert.equal(readFileSync(join(folder, 'app.2.log'), 'utf8'), 'oldest');
});

test('keeps a bounded number of recent entries', () => {
  const log = new Logger({ logDir: emptyFolder() });
  for (let number = 0; number <= 2000; number++) log.info('test', String(number));
  const recent = log.getRecentLogs({ limit: 5000 });
  assert.deepEqual([recent.length, recent[0]?.message, recent.at(-1)?.message], [1500, '501', '2000']);
  assert.deepEqual(
    log.getRecentLogs({ limit: 2 }).map(({ message }) => message),
    ['1999', '2000'],
  );
});

test('never fails its caller, and writes again once it can', (context) => {
  const folder = emptyFolder();
  const complaints: string[] = [];
  context.mock.method(process.stderr, 'write', (line: string) => complaints.push(line) > 0);
  const log = new Logger({
    logDir: folder,
    onEntry: () => {
      throw new Error('hook');
    },
  });
  rmSync(folder, { recursive: true });
  writeFileSync(folder, 'in the way');
  new Logger({ logDir: folder });
  log.info('test', 'lost');
  rmSync(folder);
  new Logger({ logDir: folder });
  log.info('test', 'kept');
  log.flushSync();
  assert.deepEqual(
    written(folder).map(({ message }) => message),
    ['kept'],
  );
  assert.match(complaints.join(''), /^\[logger\] 日志写入失败: .+\n$/);
});

test('a process that exits after flushing has lost nothing', () => {
  const folder = emptyFolder();
  const script = `
    import { Logger } from ${JSON.stringify(import.meta.resolve('./logger.ts'))};
    const log = new Logger({ logDir: ${JSON.stringify(folder)} });
    for (let number = 0; number < 3000; number++) log.info('test', String(number));
    log.flushSync();
    process.exit();`;
  execFileSync(process.execPath, ['--input-type=module', '-e', script]);
  assert.equal(written(folder).length, 3000);
});

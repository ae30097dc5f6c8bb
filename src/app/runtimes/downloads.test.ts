/*
 * Drives the download handlers as a page would, with a made-up program source whose download ends
 * only when the test settles `end`. The first test covers joining, refusing and beginning anew;
 * the second covers what the status says after a failure. Pushes are collected in `told`, so their
 * order can be checked too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onPush } from '../../bridge/pushes.ts';
import type { EngineProgramDownload } from '../../bridge/requests/enginePrograms.ts';
import { openRegistry } from '../../bridge/testing/askAsPage.ts';
import type { DownloadProgress } from '../../core/engines/outside/download.ts';
import { type ProgramDownloadNeeds, registerRuntimeHandlers } from './downloads.ts';

function open() {
  const { registry, ask } = openRegistry();
  const asked: string[] = [];
  const end = Promise.withResolvers<void>();
  // Does nothing until a download begins and hands over its own callback.
  let tell: (progress: DownloadProgress) => void = () => {};
  const nodeRuntime = {
    resolveExecutable: () => process.execPath,
    resolveDownloadedExecutable: () => undefined,
    downloadScriptRuntime(version: string, onProgress: typeof tell) {
      asked.push(version);
      tell = onProgress;
      return end.promise;
    },
  };
  const ruzuridaRuntime = { findActivation: () => undefined } as unknown as ProgramDownloadNeeds['ruzuridaRuntime'];
  registerRuntimeHandlers(registry, { nodeRuntime, ruzuridaRuntime });
  const told: EngineProgramDownload[] = [];
  onPush('RUNTIME_DOWNLOAD_PROGRESS', (download) => told.push(download));
  // `tell` is wrapped because the variable changes later; passed directly, it would stay the empty
  // function from above.
  return { ask, asked, end, told, tell: (progress: DownloadProgress) => tell(progress) };
}

test('who asks for the same version joins its download, and another version has to wait', async () => {
  const { ask, asked, end, tell, told } = open();
  // Both are asked before `end` settles, so the second finds the first still running.
  const both = ['v1.0.0', 'v1.0.0'].map((version) => ask('RUNTIME_NODE_DOWNLOAD', { version }));
  await assert.rejects(ask('RUNTIME_NODE_DOWNLOAD', { version: 'v2.0.0' }), { code: 'DOWNLOAD_RUNNING' });
  tell({ percent: 40, bytesDownloaded: 4, totalBytes: 10 });
  end.resolve();
  assert.deepEqual(await Promise.all(both), [{ success: true }, { success: true }]);
  assert.deepEqual(asked, ['v1.0.0']);
  // Three pushes for two askers: joining publishes nothing of its own. The last 100 comes from
  // completion, not from the source.
  assert.deepEqual(
    told.map(({ percent, status }) => `${status} ${percent}`),
    ['downloading 0', 'downloading 40', 'completed 100'],
  );
  // The next one begins anew.
  await ask('RUNTIME_NODE_DOWNLOAD', { version: 'v2.0.0' });
  // `end` is already resolved, so this download finishes at once. It could begin only because the
  // first had left the running ones.
  assert.deepEqual(asked, ['v1.0.0', 'v2.0.0']);
});

test('a window that opens later sees why a download failed, and what is in use', async () => {
  const { ask, end } = open();
  end.reject(new Error('connect ECONNREFUSED'));
  await assert.rejects(ask('RUNTIME_NODE_DOWNLOAD', { version: 'v1.0.0' }));
  const { downloads, nodeRuntime, ruzuridaRuntime } = await ask('RUNTIME_STATUS');
  assert.equal(downloads[0]?.status, 'failed');
  // The pattern matches an empty text or the raw network code, so the message must be there and
  // must be readable.
  assert.doesNotMatch(downloads[0]?.error ?? '', /^$|ECONN/);
  assert.partialDeepStrictEqual(nodeRuntime, { version: process.version, source: 'bundled' });
  assert.equal(ruzuridaRuntime.version, 'system');
});

// The web page that a step has made, if any: people look at it rather than at its source.

import { record, text } from '../../src/base/loose.ts';
import type { ToolCall } from '../bridge.ts';

const WRITES = /^write_?file$/i;
const PAGE = /\.html?$/i;
const PATHS = ['path', 'filePath', 'file_path', 'filename'];

/** Its path as the employee wrote it. */
export function findLatestWrittenHtmlArtifact(
  calls: readonly Pick<ToolCall, 'toolName' | 'toolInput' | 'status' | 'isError'>[],
): string | undefined {
  const written = calls.filter(
    ({ isError, status, toolName }) => status === 'completed' && !isError && WRITES.test(toolName.trim()),
  );
  const paths = written.map(({ toolInput }) => PATHS.map((key) => text(record(toolInput)[key]).trim()).find(Boolean));
  return paths.findLast((path) => path !== undefined && PAGE.test(path));
}

// Employees name files as they stand in the run's own folder, which pages don't know.

import { quorvane } from '../bridge.ts';

const slashed = (path: string) => path.replaceAll('\\', '/').replace(/^\.\//, '');

/** Where the file lies; the path as it is when the run has none of that name. */
export async function placeInRun(runId: string | undefined, path: string): Promise<string> {
  if (!runId || path === '') return path;
  const { deliverables, intermediates } = await quorvane.workspaceTaskRunFiles(runId);
  const files = [...deliverables, ...intermediates].map((file) => file.path);
  return files.find((file) => `/${slashed(file)}`.endsWith(`/${slashed(path)}`)) ?? path;
}

// The record that a build puts beside its runtime: what it is, and what the build has already tried of it.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Loose, list, record, text } from '../../../base/loose.ts';
import { isWindowsKey, RELEASE_FILE } from './archivePaths.ts';

export const LAYOUT = 'vendor-root-v1';
/** The agent uses the application's own browser; another one is downloaded when it is needed. */
export const BROWSER_ON_DEMAND = 'electron-with-on-demand-chromium';

export const SMOKE_CHECKS: readonly string[] = ['image_decode', 'ocr_tool_zh_en', 'docx_roundtrip', 'cairo_svg_render'];
const PYTHON_CHECKS = ['docx_roundtrip', 'xlsx_roundtrip', 'pptx_roundtrip', 'pdf_native_render'];
const FROZEN_CHECKS = ['sdk_offline_clients', ...SMOKE_CHECKS];
const BROWSER_CHECKS = ['browser_launch', 'click', 'unicode', 'javascript', 'screenshot', 'pdf_export'];

/** Fails when there is none that can be read. */
export const readRelease = (directory: string): Loose =>
  record(JSON.parse(readFileSync(join(directory, RELEASE_FILE), 'utf8')));

/** Whether a report says that all of these worked. */
export function passed(report: unknown, checks: readonly string[]): boolean {
  const { ok, checks: done } = record(report);
  return ok === true && checks.every((check) => list(done).includes(check));
}

/** Whether the build tried everything that a check here would try. */
export function buildChecksPassed(release: Loose, platform: string): boolean {
  const { schemaVersion, kind, layout } = release;
  const { python, frozen, yelvoApi, browser, optionalBrowser, ...tools } = record(release.reports);
  return (
    schemaVersion === 1 &&
    kind === 'quorvane-runtime' &&
    release.platform === platform &&
    layout === LAYOUT &&
    passed(python, PYTHON_CHECKS) &&
    passed(frozen, FROZEN_CHECKS) &&
    [tools.node, tools.uv, tools.ffmpeg, tools.ffprobe].every((version) => text(version) !== '') &&
    record(yelvoApi).ok === true &&
    (isWindowsKey(platform) ? text(optionalBrowser) !== '' : passed(browser, BROWSER_CHECKS))
  );
}

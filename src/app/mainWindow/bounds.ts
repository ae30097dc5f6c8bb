// Where the main window stood last, so that it comes back there. A place on a display that is gone doesn't count.

import { readFileSync } from 'node:fs';
import { writeJsonAtomic } from '../../base/files/atomicWrite.ts';
import { record } from '../../base/loose.ts';
import type { Rect, Screen, Window } from '../../host/index.ts';

export interface InitialBounds {
  readonly width: number;
  readonly height: number;
  /** Without a place the system chooses one. */
  readonly x?: number;
  readonly y?: number;
  readonly maximized: boolean;
}

const SAVE_DELAY_MS = 400;
const SHARE_OF_WORK_AREA = 0.9;
const defaults = { width: { least: 1200, most: 1720 }, height: { least: 800, most: 1120 } };
const leastSaved = { width: 960, height: 640 };
/** So much of the window's corner must lie on a display, or nobody could take hold of it. */
const corner = { width: 80, height: 40 };

export function resolveInitialWindowBounds(stateFile: string, screens: readonly Screen[]): InitialBounds {
  const { width, height, x, y, maximized } = readSaved(stateFile);
  const main = screens.find(({ primary }) => primary);
  if (!isAtLeast(width, leastSaved.width) || !isAtLeast(height, leastSaved.height)) {
    const usual = (side: 'width' | 'height') =>
      Math.min(
        Math.max(Math.round((main?.workArea[side] ?? 0) * SHARE_OF_WORK_AREA), defaults[side].least),
        defaults[side].most,
      );
    return { width: usual('width'), height: usual('height'), maximized: false };
  }
  const place = typeof x === 'number' && typeof y === 'number' ? { x, y } : undefined;
  const screen = place && screens.find(({ workArea }) => showsCorner(workArea, place));
  // The display may have become smaller, and a window far larger than any never comes up.
  const area = (screen ?? main)?.workArea ?? { width: defaults.width.most, height: defaults.height.most };
  const size = { width: Math.min(width, area.width), height: Math.min(height, area.height) };
  return { ...size, ...(screen && place), maximized: maximized === true };
}

function readSaved(stateFile: string) {
  try {
    return record(JSON.parse(readFileSync(stateFile, 'utf8')));
  } catch {
    return {}; // the window opens at its usual size
  }
}

const isAtLeast = (value: unknown, least: number): value is number => Number.isFinite(value) && Number(value) >= least;

const showsCorner = (area: Rect, { x, y }: { readonly x: number; readonly y: number }) =>
  x < area.x + area.width - corner.width &&
  x + corner.width > area.x &&
  y < area.y + area.height - corner.height &&
  y + corner.height > area.y;

/** Saves the window's place soon after its last change. */
export function persistWindowBounds(window: Window, stateFile: string): void {
  let timer: NodeJS.Timeout | undefined;
  window.on('state', () => {
    clearTimeout(timer);
    timer = setTimeout(() => save(window, stateFile), SAVE_DELAY_MS).unref();
  });
}

function save({ alive, state: { normal, maximized } }: Window, stateFile: string): void {
  if (!alive) return;
  try {
    writeJsonAtomic(stateFile, { ...normal, maximized });
  } catch {
    // The window will open at an older place.
  }
}

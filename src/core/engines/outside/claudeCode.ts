// Whether people have Claude Code on this computer, wherever it was installed.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { findOnPath } from '../../../base/programOnPath.ts';

export const isClaudeCodeActuallyInstalled = (home = homedir(), folder = process.cwd()): boolean =>
  existsSync(join(home, '.claude')) ||
  existsSync(join(folder, 'node_modules', '.bin', 'claude')) ||
  findOnPath('claude') !== null;

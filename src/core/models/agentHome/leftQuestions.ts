// Single questions to the agent may quote whole chats. Their histories go with the answers; what a killed agent has left is
// removed here, before any agent starts.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { SINGLE_QUESTIONS } from '../../../../agent/contract.ts';

export const removeLeftQuestions = (home: string): void =>
  rmSync(join(home, SINGLE_QUESTIONS.folder), { recursive: true, force: true, maxRetries: 3 });

// Reads in a thread of its own: sessions and databases of other assistants may be huge.

import { answerCalls } from '../../../base/callThread.ts';
import { countArtifacts } from './artifacts.ts';
import { listClaudeCodeProjects } from './claudeCode.ts';
import { listProjectFolders } from './projectFolders.ts';
import { listSessionFiles, readSession } from './reader.ts';

const reader = { countArtifacts, listClaudeCodeProjects, listProjectFolders, listSessionFiles, readSession };
export type Reader = typeof reader;

answerCalls(reader);

// Starts the agent from code that was compiled at an earlier start, which takes half the time.

import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

enableCompileCache(join(import.meta.dirname, '..', 'node_modules', '.cache', 'agent'));
await import('./main.ts');

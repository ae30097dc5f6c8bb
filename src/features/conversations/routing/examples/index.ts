// What people say, and where it leads.

import type { ExampleFile } from '../semanticMatcher.ts';
import { applications } from './applications.ts';
import { experts } from './experts.ts';
import { groups } from './groups.ts';
import { solutions } from './solutions.ts';

export const DEFAULT_EXAMPLE_FILES: readonly ExampleFile[] = [experts, groups, applications, solutions];

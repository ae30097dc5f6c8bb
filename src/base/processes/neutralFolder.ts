// Where programs start that read what lies in their folder: Python loads modules from there, uv takes sources of packages. The
// application itself may have been started in anybody's folder, such as the one of a file that was opened with it.

import { dirname } from 'node:path';

export const neutralFolder: string = dirname(process.execPath);

import { homedir } from 'node:os';

/** A path as people write it, with the home folder in place of "~". */
export const expandHome = (path: string): string => path.replace(/^~(?=[\\/])/, () => homedir());

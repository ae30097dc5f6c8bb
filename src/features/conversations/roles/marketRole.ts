// Employees from the market are files like the account's own. Some don't say to which department they belong, and would get
// another id by that: their catalog says it.

import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '../../../base/files/atomicWrite.ts';
import { headerText, parseMdFile } from './roleFile.ts';

/** In every file of the package. */
export async function addDepartment(folder: string, department: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.md'));
  for (const path of names.map((name) => join(folder, name))) {
    const text = await readFile(path, 'utf8');
    const { frontmatter } = parseMdFile(text);
    if (frontmatter.size === 0 || headerText(frontmatter.get('department')).trim() !== '') continue;
    await writeFileAtomic(
      path,
      text.replace(/^---[ \t]*\r?\n/, (fence) => `${fence}department: ${department}\n`),
    );
  }
}

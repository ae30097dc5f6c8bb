// Writes the first instructions of a project for people to complete. A file that is there already is never touched.

import { statSync, writeFileSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import { candidateIn, type FileNames, PROJECT_INSTRUCTIONS_FILE } from './instructionFiles.ts';
import { collectFacts } from './projectFacts.ts';

export interface StarterFile {
  readonly created: boolean;
  readonly path: string;
}

/**
 * Settles on one path in three steps: check the folder, look for a file that candidateIn accepts
 * under the given names, and write the template if there is none. A file that was found can have
 * another name than PROJECT_INSTRUCTIONS_FILE, so callers should use the returned path rather than
 * build it themselves.
 */
export function initProjectInstructions(workingDirectory: string, names: FileNames): StarterFile {
  const dir = workingDirectory.trim();
  if (!isAbsolute(dir)) throw new CodedError('NOT_ABSOLUTE', t('工作目录必须是绝对路径'));
  // With throwIfNoEntry off, a missing path gives undefined instead of an exception, which leaves
  // room for the translated error below.
  const entry = statSync(dir, { throwIfNoEntry: false });
  if (!entry) throw new CodedError('FOLDER_NOT_FOUND', t('工作目录不存在：{p0}', { p0: dir }));
  if (!entry.isDirectory()) throw new CodedError('NOT_A_FOLDER', t('工作目录不是文件夹：{p0}', { p0: dir }));
  const existing = candidateIn(dir, names);
  if (existing) return { created: false, path: existing };
  const path = join(dir, PROJECT_INSTRUCTIONS_FILE);
  try {
    // The wx flag makes the write fail if the path exists by now. Without it, a file created since
    // the candidateIn check would be overwritten.
    writeFileSync(path, renderInstructionsTemplate(dir), { flag: 'wx' });
    return { created: true, path };
  } catch (error) {
    // Somebody else was faster: their file stays, and the caller gets the same answer as for one
    // found at the start.
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return { created: false, path };
    throw error;
  }
}

export function renderInstructionsTemplate(dir: string): string {
  const { name, readme, stacks, topDirs, commands } = collectFacts(dir);
  // Gives each section at least one bullet: with no stacks, the list is the single line "- （待补充）".
  const points = (entries: readonly string[], none: string) =>
    (entries.length > 0 ? entries : [none]).map((entry) => `- ${entry}`);
  return [
    `# ${name}`,
    '',
    t('> 本文件会在此目录下的对话中自动提供给 AI。请写清项目约定，保持简短。'),
    '',
    `## ${t('项目简介')}`,
    '',
    readme ?? t('（用一两句话说明这个项目做什么）'),
    '',
    `## ${t('技术栈')}`,
    '',
    ...points(stacks, t('（待补充）')),
    '',
    `## ${t('目录结构')}`,
    '',
    ...points(
      topDirs.map((folder) => `\`${folder}/\` — ${t('（用途）')}`),
      t('（待补充）'),
    ),
    '',
    `## ${t('常用命令')}`,
    '',
    ...points(
      commands.map((command) => `\`${command}\``),
      t('（构建、测试、运行命令）'),
    ),
    '',
    `## ${t('约定')}`,
    '',
    `- ${t('代码风格：')}`,
    `- ${t('修改后必须通过的检查：')}`,
    `- ${t('不要改动的文件或目录：')}`,
    '',
  ].join('\n');
}

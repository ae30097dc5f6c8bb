// The folder that the tasks and jobs of one plan share. A plan names folders of its author's machine; in steps and jobs a
// placeholder stands for them, which whoever runs these fills.

export const PLAN_FOLDER = '{{plan-data}}';

const IN_PATH = '[^\\s`|，。；、（）()]';
const ROOT = new RegExp(`[A-Za-z]:\\\\${IN_PATH}+|~/${IN_PATH}+|(?<![\\w/.:])/[A-Za-z]${IN_PATH}*/`);
const FOREIGN = new RegExp(`(?<!\\w)(?:[A-Za-z]:\\\\|~/)${IN_PATH}*`, 'g');

/** The first folder that the text names. */
export function contractRootsIn(text: string): readonly string[] {
  const [path] = ROOT.exec(text) ?? [];
  // Of a file it is the folder that counts.
  return path === undefined ? [] : [path.replace(/[^/\\]*\.\w{1,5}$/, '').replace(/(?<=.)[/\\]$/, '')];
}

export function mapContractRoots(text: string, roots: readonly string[]): string {
  const mapped = roots.reduce((rest, root) => {
    const parts = rest.split(root);
    return parts.reduce((whole, part) => whole + (/^[\w-]/.test(part) ? root : PLAN_FOLDER) + part);
  }, text);
  return mapped
    .replace(FOREIGN, (path) => [PLAN_FOLDER, path.split(/[/\\]/).findLast((part) => part !== '')].join('/'))
    .replace(new RegExp(`${PLAN_FOLDER}${IN_PATH}*`, 'g'), (path) => path.replaceAll('\\', '/'));
}

export const withPlanFolder = (text: string, folder: string): string => text.replaceAll(PLAN_FOLDER, () => folder);

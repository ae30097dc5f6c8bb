// Opens files with the system's programs. Paths come from agents, attachments and stored records too, so nothing that
// would run as a program is ever opened.

import { realpathSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { t } from '../texts/translate.ts';

const executableExtensions = new Set(
  `exe com bat cmd ps1 psm1 psd1 vbs vbe js jse mjs cjs wsf wsh wsc msi msp mst scr pif hta cpl reg lnk url inf sct jar
  py pyw pyc rb pl php sh bash zsh fish csh ksh command tool app pkg mpkg dmg scpt applescript workflow action terminal
  desktop appimage deb rpm run bin elf apk ipa xpi crx gadget application appref-ms diagcab library-ms
  settingcontent-ms ws msc jnlp chm xll ps1xml appinstaller inetloc fileloc`.split(/\s+/),
);

/** Windows leaves trailing dots and blanks out of a name: "setup.exe." runs too. */
export function isExecutableLikePath(path: string): boolean {
  const name = path.replace(/[. ]+$/, '');
  return executableExtensions.has(name.slice(name.lastIndexOf('.') + 1).toLowerCase());
}

export const toNativePath = (path: string, platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' ? path.replaceAll('/', '\\') : path;

/** Whether opening it, or what it leads to, would start a program. */
export function wouldRun(path: string): boolean {
  const target = targetOf(path);
  return [path, target].some(isExecutableLikePath) || isProgramWithoutExtension(target);
}

/** Gives what went wrong, in words for people; empty when the file was opened. `open` is the host's opener. */
export async function openPathGuarded(path: string, open: (path: string) => Promise<string>): Promise<string> {
  const native = toNativePath(path);
  if (wouldRun(native)) return t('为了安全，不能直接打开可执行文件');
  return open(native);
}

/** Without an extension the system goes by the right to run a file. Windows knows no such right. */
function isProgramWithoutExtension(path: string): boolean {
  if (process.platform === 'win32' || extname(path) !== '') return false;
  try {
    const status = statSync(path);
    return status.isFile() && (status.mode & 0o111) !== 0;
  } catch {
    return false; // whoever opens it learns what is wrong
  }
}

/** A harmless name may be a link to a program. */
function targetOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

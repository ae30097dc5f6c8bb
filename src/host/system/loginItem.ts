// Starts the application when the user signs in to the computer.

import { execFile } from 'node:child_process';
import { mkdir, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';

export interface LoginItem {
  /** As the system lists it. */
  readonly name: string;
  readonly command: readonly [program: string, ...args: string[]];
}

const run = promisify(execFile);
const windowsKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

/** Adds or removes it where `on` is given; tells how it is now. */
export async function loginItem(item: LoginItem, on?: boolean): Promise<boolean> {
  if (process.platform === 'win32') return windowsLoginItem(item, on);
  const [file, content] = process.platform === 'darwin' ? launchAgent(item) : autostartEntry(item);
  if (on) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, content);
  } else if (on === false) {
    await rm(file, { force: true });
  }
  return stat(file).then(
    () => true,
    () => false,
  );
}

async function windowsLoginItem({ name, command }: LoginItem, on?: boolean): Promise<boolean> {
  const read = () =>
    run('reg', ['query', windowsKey, '/v', name]).then(
      () => true,
      () => false,
    );
  const quoted = command.map((part) => `"${part}"`).join(' ');
  if (on) await run('reg', ['add', windowsKey, '/v', name, '/t', 'REG_SZ', '/d', quoted, '/f']);
  else if (on === false && (await read())) await run('reg', ['delete', windowsKey, '/v', name, '/f']);
  return read();
}

type EntryFile = readonly [path: string, content: string];

const fileNameOf = (name: string) => name.replace(/[^\p{L}\p{N}]+/gu, '-');

function autostartEntry({ name, command }: LoginItem): EntryFile {
  // Quotes, dollars and the like keep their meaning for this file's readers unless they stand behind a backslash, which
  // itself is doubled once more as in any value there.
  const quoted = command.map(
    (part) =>
      `"${part
        .replace(/["`$\\]/g, '\\$&')
        .replaceAll('\\', '\\\\')
        .replaceAll('%', '%%')}"`,
  );
  const folder = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name.replace(/\s+/g, ' ')}`,
    `Exec=${quoted.join(' ')}`,
  ];
  return [join(folder, 'autostart', `${fileNameOf(name)}.desktop`), `${lines.join('\n')}\n`];
}

function launchAgent({ name, command }: LoginItem): EntryFile {
  const text = (value: string) => `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`;
  const content = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
  <key>Label</key>${text(fileNameOf(name))}
  <key>ProgramArguments</key><array>${command.map(text).join('')}</array>
  <key>RunAtLoad</key><true/>
</dict></plist>
`;
  return [join(homedir(), 'Library', 'LaunchAgents', `${fileNameOf(name)}.plist`), content];
}

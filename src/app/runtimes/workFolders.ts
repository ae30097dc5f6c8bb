// Where AI employees work when nobody chose a folder for them: the account's own, among the user's documents.

import { execFileSync } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getBrand } from '../../base/brand/current.ts';
import { decodeTextBytes } from '../../base/documents/textDecoding.ts';
import { createDocumentsRoot } from '../../base/places/documents.ts';
import { createAccountWorkDir } from '../../base/places/workFolder.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const FOLDER_NAME = 'Quorvane';
const SHELL_FOLDERS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders';

export function openWorkFolders({ desktop, scope }: Pick<RuntimeNeeds, 'desktop' | 'scope'>) {
  const homeDir = homedir();
  // On a network drive that doesn't answer, a mere look would hold up the start: that is for the background.
  const documentsDir = movedDocuments() ?? join(homeDir, 'Documents');
  const documents = createDocumentsRoot({
    documentsDir,
    homeDir,
    dataDir: scope.deviceRoot(),
    folderName: getBrand()?.dataName ?? FOLDER_NAME,
    log: desktop.log,
  });
  void documents.prime();
  return createAccountWorkDir({
    rootDir: () => documents.resolve().dir,
    isRootAway: () => documents.resolve().fallback,
    activeKey: () => scope.getActiveAccountKey(),
    accountKeys: () => Object.keys(scope.registry.readRegistry().accounts),
    ownersFile: scope.devicePath('accounts', 'documents-legacy-owners.json'),
  });
}

/** On Windows OneDrive or an administrator may have moved the documents. */
function movedDocuments(): string | undefined {
  if (process.platform !== 'win32') return undefined;
  try {
    const output = execFileSync('reg', ['query', SHELL_FOLDERS, '/v', 'Personal'], {
      timeout: 2000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    return /REG_\w+\s+(.+?)\s*$/m.exec(decodeTextBytes(output).text)?.[1];
  } catch {
    return undefined; // then they are where they usually are
  }
}

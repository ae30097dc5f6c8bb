// Where AI employees work when nobody chose a folder for them: the account's own, among the user's documents.

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getBrand } from '../../base/brand/current.ts';
import { createDocumentsRoot } from '../../base/places/documents.ts';
import { createAccountWorkDir } from '../../base/places/workFolder.ts';
import type { RuntimeNeeds } from './context.ts';

const FOLDER_NAME = 'Quorvane';

export function openWorkFolders({ desktop, scope }: Pick<RuntimeNeeds, 'desktop' | 'scope'>) {
  const homeDir = homedir();
  const documentsDir = join(homeDir, 'Documents');
  const documents = createDocumentsRoot({
    documentsDir: existsSync(documentsDir) ? documentsDir : homeDir,
    homeDir,
    dataDir: scope.deviceRoot(),
    folderName: getBrand()?.dataName ?? FOLDER_NAME,
    log: desktop.log,
  });
  void documents.prime();
  return createAccountWorkDir({
    rootDir: () => documents.resolve().dir,
    activeKey: () => scope.getActiveAccountKey(),
    accountKeys: () => Object.keys(scope.registry.readRegistry().accounts),
    ownersFile: scope.devicePath('accounts', 'documents-legacy-owners.json'),
  });
}

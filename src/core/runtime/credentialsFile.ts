// What the desktop hands to the runtime beside its settings: accounts of mail and chat programs, as variables by section.
// The service reads the file when it starts. Damaged content is set aside; a file that can't be read now is never replaced.

import { StateFile } from '../../base/files/stateFile.ts';
import { isRecord, type Loose, record, text } from '../../base/loose.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

const CREDENTIALS_FILE = 'yelvo-api/platform-credentials.json';

/** `EMAIL_ADDRESS` and the like. */
export type Credentials = Readonly<Record<string, string>>;

type Scope = Pick<AccountScope, 'accountPath'>;

/** Each use reads anew: several parts of the application write sections of their own. */
const fileIn = (scope: Scope) => new StateFile(scope.accountPath(CREDENTIALS_FILE), parse, { isForPeople: true });

function parse(stored: unknown): Loose {
  if (stored !== undefined && !isRecord(stored)) throw new Error('not a record');
  return record(stored);
}

/** "email", "runtime", or the id of a chat program. Empty when there is none. Fails while the file can't be read. */
export function readCredentials(scope: Scope, section: string): Credentials {
  const file = fileIn(scope);
  const sections = file.read();
  if (!file.isReadable()) throw new Error('The credentials file cannot be read');
  const stored = Object.hasOwn(sections, section) ? record(sections[section]) : {};
  return Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, text(value)]));
}

/** Replaces the section; without credentials it goes. Other sections stay as they are. */
export function writeCredentials(scope: Scope, section: string, credentials: Credentials | undefined): void {
  const file = fileIn(scope);
  const { [section]: _, ...others } = file.read();
  file.write(credentials ? { ...others, [section]: credentials } : others);
}

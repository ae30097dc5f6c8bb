// Which chats were told what was remembered of others: their agents write it down. Once it is forgotten here, it has to be
// forgotten there as well.

import { list, record } from '../../base/loose.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { Fragments, MemoryFragment } from './fragments.ts';

/** By chat: where what it was told came from. */
type Told = Readonly<Record<string, readonly string[]>>;

/** Fragments are merged with others; the chats that they came from stay the same. What people wrote came from nowhere else. */
const sourcesOf = ({ distillLevel, id, parts = [], sessionId = '' }: MemoryFragment): readonly string[] => {
  if (distillLevel === 0) return [id];
  return distillLevel === 1 ? [sessionId] : parts.map((part) => part.sessionId ?? '');
};

export class ToldChats {
  readonly #file: AccountFile<Told>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'memory-told.json', (stored) =>
      Object.fromEntries(Object.entries(record(stored)).map(([chat, sources]) => [chat, list(sources).map(String)])),
    );
  }

  note(chat: string, fragments: Fragments): void {
    const told = this.#file.read();
    const known = new Set(told[chat]);
    const sources = known.union(new Set(fragments.flatMap(sourcesOf)));
    if (sources.size > known.size) this.#file.write({ ...told, [chat]: [...sources] });
  }

  /** What came from this chat is forgotten. Gives the others that were told of it, and counts them as never told anything. */
  takeToldOf(chat: string): readonly string[] {
    return this.#take([chat], chat);
  }

  takeTold(fragment: MemoryFragment): readonly string[] {
    return this.#take(sourcesOf(fragment));
  }

  #take(sources: readonly string[], gone?: string): readonly string[] {
    const told = Object.entries(this.#file.read());
    const had = told.filter(([, from]) => from.some((source) => sources.includes(source))).map(([chat]) => chat);
    const others = told.filter(([chat]) => chat !== gone && !had.includes(chat));
    if (others.length < told.length) this.#file.write(Object.fromEntries(others));
    return had.filter((chat) => chat !== gone);
  }
}

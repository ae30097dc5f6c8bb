// The account's saved prompts, the newest first. Where there are too many, the oldest go.

import { randomInt } from 'node:crypto';
import { list, number, record, text } from '../../base/loose.ts';
import type { PromptFavorite } from '../../bridge/requests/prompts.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';

const MAX_FAVORITES = 100;
const MAX_NAME = 80;
const MAX_PROMPT = 4000;
const MAX_CATEGORY = 32;
const USUAL_CATEGORY = '日常';

interface Snapshot {
  readonly favorites: readonly PromptFavorite[];
}

/**
 * Holds no list of its own: each method reads through the file and hands back the whole list as it
 * then stands, so a page can replace what it shows.
 */
export class PromptFavorites {
  readonly #file: AccountFile<Snapshot>;
  readonly #now: () => number;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    // What was stored is checked entry by entry. An entry that can't be used is left out, and the
    // others stay.
    this.#file = new AccountFile(scope, 'prompt-favorites.json', (stored) => ({
      favorites: list(record(stored).favorites).flatMap(storedFavorite),
    }));
    this.#now = now;
  }

  all(): Snapshot {
    return this.#file.read();
  }

  /**
   * Takes whatever a page sends and builds the entry field by field, so unknown fields aren't
   * stored. The id joins the time and a random part, both in base 36; 35 becomes "000z", which
   * keeps that part four characters long.
   */
  add(input: unknown): Snapshot & { readonly item: PromptFavorite } {
    const { name, prompt, category, kind, roles, fromConversationId } = record(input);
    const now = this.#now();
    const item: PromptFavorite = {
      id: `fav_${now.toString(36)}_${randomInt(36 ** 4)
        .toString(36)
        .padStart(4, '0')}`,
      kind: kind === 'discussion' ? kind : 'prompt',
      name: cut(name, MAX_NAME),
      prompt: cut(prompt, MAX_PROMPT),
      ...(list(roles).length > 0 && { roles: list(roles).map(String) }),
      category: cut(category, MAX_CATEGORY) || USUAL_CATEGORY,
      ...(text(fromConversationId) && { fromConversationId: text(fromConversationId) }),
      createdAt: new Date(now).toISOString(),
      useCount: 0,
    };
    // The new entry goes in front before the cut, so with 100 saved it is the last one that goes.
    return { item, ...this.#keep([item, ...this.all().favorites].slice(0, MAX_FAVORITES)) };
  }

  remove(id: string): Snapshot {
    const { favorites } = this.all();
    const left = favorites.filter((favorite) => favorite.id !== id);
    // Nothing is written when no entry has the id.
    return left.length < favorites.length ? this.#keep(left) : { favorites };
  }

  markUsed(id: string): Snapshot {
    const { favorites } = this.all();
    if (!favorites.some((favorite) => favorite.id === id)) return { favorites };
    return this.#keep(favorites.map((one) => (one.id === id ? { ...one, useCount: one.useCount + 1 } : one)));
  }

  #keep(favorites: readonly PromptFavorite[]): Snapshot {
    this.#file.write({ favorites });
    return { favorites };
  }
}

/**
 * Trims before it cuts, so leading blanks don't use up the limit. A blank category ends up empty
 * and gets the usual one.
 */
const cut = (value: unknown, max: number) => text(value).trim().slice(0, max);

/**
 * An array of one or none, for flatMap. Only id, name and prompt are required. The stored entry is
 * spread first, so that the checked values win over it while fields such as `roles` are kept.
 */
function storedFavorite(stored: unknown): PromptFavorite[] {
  const one = record(stored);
  const [id, name, prompt] = [one.id, one.name, one.prompt];
  if (typeof id !== 'string' || typeof name !== 'string' || typeof prompt !== 'string') return [];
  const kind = one.kind === 'discussion' ? 'discussion' : 'prompt';
  const known = { category: text(one.category, USUAL_CATEGORY), createdAt: text(one.createdAt) };
  return [{ ...one, id, name, prompt, kind, ...known, useCount: number(one.useCount) }];
}

// Shows what the vendor has to tell the users of this version, each announcement until somebody has dismissed it on this
// computer. Nothing that goes wrong here is worth telling people.

import { StateFile } from '../../base/files/stateFile.ts';
import type { Log } from '../../base/log/log.ts';
import { type Loose, list, record, text } from '../../base/loose.ts';
import type { Announcement } from '../../bridge/requests/announcements.ts';
import { cmpVersion } from './versions.ts';

const PATIENCE_MS = 8000;
const MAX_SEEN = 50;

export interface AnnouncementsNeeds {
  /** Where the announcement lies. */
  readonly address: string;
  readonly fetch: typeof fetch;
  readonly seenFile: string;
  /** Of the code that runs. */
  readonly version: string;
  readonly show: (announcement: Announcement) => void;
  readonly log: Pick<Log, 'info'>;
  readonly now?: () => number;
}

export class Announcements {
  readonly #needs: AnnouncementsNeeds;
  readonly #seen: StateFile<{ readonly seen: readonly string[] }>;
  #pending: Announcement | undefined;

  constructor(needs: AnnouncementsNeeds) {
    this.#needs = needs;
    this.#seen = new StateFile(needs.seenFile, (stored) => ({
      seen: list(record(stored).seen).filter((id) => typeof id === 'string'),
    }));
  }

  /** Shown and not dismissed. */
  pending(): Announcement | undefined {
    return this.#pending;
  }

  async check(): Promise<void> {
    const { version, show, log } = this.#needs;
    const found = await this.#fetch().catch(() => ({}) as Loose);
    const [id, title] = [text(found.id), text(found.title)];
    if (!id || !title || !isTargeted(found, version) || this.#seen.read().seen.includes(id)) return;
    const [more, address] = [text(found.text), text(found.address)];
    this.#pending = { id, title, ...(more && { text: more }), ...(/^https:\/\//i.test(address) && { address }) };
    show(this.#pending);
    log.info('announcement', '公告已推送', { id, version: text(found.version) });
  }

  markSeen(id: string): void {
    if (id === '') return;
    if (this.#pending?.id === id) this.#pending = undefined;
    const { seen } = this.#seen.read();
    if (seen.includes(id)) return;
    try {
      this.#seen.write({ seen: [...seen, id].slice(-MAX_SEEN) });
    } catch {
      // Then it comes once more.
    }
  }

  /** No cache on the way may have an old one. */
  async #fetch(): Promise<Loose> {
    const { address, fetch, now = Date.now } = this.#needs;
    const fresh = `${address}${address.includes('?') ? '&' : '?'}_=${now()}`;
    const answer = await fetch(fresh, { signal: AbortSignal.timeout(PATIENCE_MS) });
    return answer.ok ? record(await answer.json()) : {};
  }
}

/** Without limits it is for everybody. */
function isTargeted({ minVersion, maxVersion }: Loose, version: string): boolean {
  const [least, most] = [text(minVersion), text(maxVersion)];
  return (!least || cmpVersion(version, least) >= 0) && (!most || cmpVersion(version, most) <= 0);
}

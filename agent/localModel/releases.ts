// What the vendor publishes for the model on this computer: versions, each with the models that belong to it. One is in
// use; the one before it can come back, with its models.

import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { isSha256 } from '../../src/base/digest.ts';
import { getUpdateResponse } from '../../src/base/files/download.ts';
import { StateFile } from '../../src/base/files/stateFile.ts';
import { list, number, record, text } from '../../src/base/loose.ts';
import { compareLooseVersion } from '../../src/base/looseVersion.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { ENVIRONMENT, LOCAL_MODEL_FOLDER } from '../contract.ts';
import { Problem } from './problem.ts';

export interface Model {
  readonly id: string;
  readonly name: string;
  readonly address: string;
  readonly size: number;
  readonly sha256: string;
  /** In tokens; 0 when the vendor doesn't say. */
  readonly context_size: number;
}

export interface Release {
  readonly version: string;
  readonly models: readonly Model[];
}

interface Installed {
  readonly current?: Release | undefined;
  readonly previous?: Release | undefined;
  /** The newest that was seen. */
  readonly latest: string;
}

/** Ids become names of files. */
const plainName = /^[a-z\d][\w.-]{0,99}$/i;

export class Releases {
  readonly #file: StateFile<Installed>;
  readonly #feed: string;

  constructor(home: string, feed = process.env[ENVIRONMENT.localModelFeed] ?? '') {
    this.#file = new StateFile(join(home, ...LOCAL_MODEL_FOLDER, 'releases.json'), parseInstalled);
    this.#feed = feed;
  }

  installed(): Installed {
    return this.#file.read();
  }

  /** Asks the vendor what there is. */
  async refresh(): Promise<readonly Release[]> {
    const published = await this.#published();
    const { current, ...others } = this.#file.read();
    // Files may have moved since.
    const renewed = published.find(({ version }) => version === current?.version) ?? current;
    this.#file.write({ ...others, current: renewed, latest: published[0]?.version ?? '' });
    return published;
  }

  /** Without a version, to the newest. False when it is in use already. */
  async upgrade(version: string): Promise<boolean> {
    const published = await this.refresh();
    const wanted = version ? published.find((release) => release.version === version) : published[0];
    if (!wanted) throw new Problem(i18nKey('没有找到可以安装的智脑版本'));
    const { current, previous, latest } = this.#file.read();
    if (current?.version === wanted.version) return false;
    this.#file.write({ current: wanted, previous: current ?? previous, latest });
    return true;
  }

  rollback(): void {
    const { current, previous, latest } = this.#file.read();
    if (!previous) throw new Problem(i18nKey('没有可以退回的上一个版本'));
    this.#file.write({ current: previous, previous: current, latest });
  }

  /** The newest first. */
  async #published(): Promise<readonly Release[]> {
    if (!this.#feed) throw new Problem(i18nKey('没有找到可以安装的智脑版本'));
    const { body } = await getUpdateResponse(this.#feed);
    const releases = list(record(await json(body)).releases);
    return releases
      .map((release) => parseRelease(release, this.#feed))
      .filter((release) => release !== undefined)
      .toSorted((one, other) => compareLooseVersion(other.version, one.version));
  }
}

function parseInstalled(stored: unknown): Installed {
  const { current, previous, latest } = record(stored);
  return { current: parseRelease(current), previous: parseRelease(previous), latest: text(latest) };
}

/** Addresses are relative to `base`. A model that can't be checked is left out. */
function parseRelease(stored: unknown, base?: string): Release | undefined {
  const { version, models } = record(stored);
  if (!text(version)) return undefined;
  const parsed = list(models)
    .map(record)
    .map(
      (model): Model => ({
        id: text(model.id),
        name: text(model.name) || text(model.id),
        address: URL.parse(text(model.address), base)?.href ?? '',
        size: number(model.size),
        sha256: text(model.sha256).toLowerCase(),
        context_size: number(model.context_size),
      }),
    )
    .filter(({ address, id, sha256, size }) => address && plainName.test(id) && size > 0 && isSha256(sha256));
  return { version: text(version), models: parsed };
}

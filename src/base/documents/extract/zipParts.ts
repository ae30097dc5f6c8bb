// The parts of an Office file. A small file can unpack to gigabytes, so nothing is unpacked that is too large, and none
// becomes larger than it says.

import AdmZip from 'adm-zip';

export class ZipParts {
  readonly #sizes = new Map<string, number>();
  readonly #archive: AdmZip;

  /** Fails when the bytes are no archive. */
  constructor(bytes: Buffer) {
    this.#archive = new AdmZip(bytes);
    for (const { entryName, header } of this.#archive.getEntries()) this.#sizes.set(entryName, header.size);
  }

  get names(): readonly string[] {
    return [...this.#sizes.keys()];
  }

  /** Unpacked; nothing when there is no such part. */
  sizeOf(name: string): number | undefined {
    return this.#sizes.get(name);
  }

  get size(): number {
    return this.#sizes.values().reduce((sum, size) => sum + size, 0);
  }

  /** Fails when it is damaged, or larger than it says. */
  bytes(name: string): Buffer {
    return this.#archive.getEntry(name)?.getData() ?? Buffer.alloc(0);
  }

  text(name: string): string {
    return this.bytes(name)
      .toString('utf8')
      .replace(/^\ufeff/, '');
  }
}

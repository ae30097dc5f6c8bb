// What a command has printed, within fixed bounds whatever it prints: its beginning and its end.

import { redactSecrets } from '../../../base/log/redaction.ts';
import { t } from '../../../base/texts/translate.ts';

const OUTPUT_HEAD_CHARS = 20_000;
const OUTPUT_TAIL_CHARS = 40_000;
/** Kept beyond what is shown: a secret at the edge can only be recognised whole. */
const EDGE_CHARS = 4000;

export class OutputCollector {
  readonly #headChars: number;
  readonly #tailChars: number;
  #head = '';
  #tail = '';
  #total = 0;

  constructor(headChars = OUTPUT_HEAD_CHARS, tailChars = OUTPUT_TAIL_CHARS) {
    this.#headChars = headChars;
    this.#tailChars = tailChars;
  }

  push(piece: string): void {
    this.#total += piece.length;
    const room = this.#headChars + EDGE_CHARS - this.#head.length;
    this.#head += piece.slice(0, room);
    this.#tail = (this.#tail + piece.slice(room)).slice(-this.#tailChars - EDGE_CHARS);
  }

  /** Secrets are masked. */
  result(): { readonly output: string; readonly truncated: boolean } {
    const isAllKept = this.#total === this.#head.length + this.#tail.length;
    const end = redactSecrets(isAllKept ? this.#head + this.#tail : this.#tail);
    if (this.#total <= this.#headChars + this.#tailChars) return { output: end, truncated: false };
    const head = redactSecrets(this.#head).slice(0, this.#headChars);
    const output = `${head}\n${t('…（中间输出已省略）…')}\n${end.slice(-this.#tailChars)}`;
    return { output, truncated: true };
  }
}

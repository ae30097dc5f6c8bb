// Puts the texts of a long file together, each time in the same memory: fresh memory costs more than filling it.

const MAX_BYTES_PER_UNIT = 3;

/** Texts that are already UTF-8 are ten times as fast. */
type Piece = string | Uint8Array;

export class TextBuffer {
  #bytes = Buffer.alloc(0);

  /** As UTF-8. It holds until the next call. */
  join(pieces: readonly Piece[]): Uint8Array {
    const longest = pieces.reduce((sum, piece) => sum + longestOf(piece), 0);
    if (this.#bytes.length < longest) this.#bytes = Buffer.allocUnsafe(longest * 2);
    let length = 0;
    for (const piece of pieces) {
      if (typeof piece === 'string') length += this.#bytes.write(piece, length);
      else {
        this.#bytes.set(piece, length);
        length += piece.length;
      }
    }
    return this.#bytes.subarray(0, length);
  }
}

const longestOf = (piece: Piece) => piece.length * (typeof piece === 'string' ? MAX_BYTES_PER_UNIT : 1);

// Some models think aloud at the head of their reply, between `<think>` tags. Tells these thoughts from the reply while
// both arrive in pieces.

const OPENING = '<think>';
const CLOSING = '</think>';

export interface Piece {
  readonly thought: string;
  readonly said: string;
}

export class ThoughtTags {
  #place: 'head' | 'thoughts' | 'gap' | 'reply' = 'head';
  /** What may still turn out to be a tag. */
  #held = '';

  take(text: string): Piece {
    if (this.#place === 'reply') return { thought: '', said: text };
    const held = this.#held + text;
    this.#held = '';
    if (this.#place === 'head') return this.#begin(held);
    return this.#place === 'thoughts' ? this.#think(held) : this.#speak(held);
  }

  /** What was held back when the reply ended. */
  end(): Piece {
    const rest = this.#held;
    this.#held = '';
    return this.#place === 'thoughts' ? { thought: rest, said: '' } : { thought: '', said: rest };
  }

  #begin(text: string): Piece {
    const head = text.trimStart();
    if (head.startsWith(OPENING)) {
      this.#place = 'thoughts';
      return this.#think(head.slice(OPENING.length));
    }
    if (OPENING.startsWith(head)) {
      this.#held = text;
      return { thought: '', said: '' };
    }
    this.#place = 'reply';
    return { thought: '', said: text };
  }

  #think(text: string): Piece {
    const end = text.indexOf(CLOSING);
    if (end >= 0) {
      this.#place = 'gap';
      return { thought: text.slice(0, end), said: this.#speak(text.slice(end + CLOSING.length)).said };
    }
    const last = text.lastIndexOf('<');
    const begun = last >= 0 && CLOSING.startsWith(text.slice(last)) ? last : text.length;
    this.#held = text.slice(begun);
    return { thought: text.slice(0, begun), said: '' };
  }

  /** The blank lines behind the thoughts belong to neither. */
  #speak(text: string): Piece {
    const said = text.trimStart();
    if (said) this.#place = 'reply';
    return { thought: '', said };
  }
}

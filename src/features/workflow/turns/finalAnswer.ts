// Tells an employee's answer from what it says while it works: the answer is what it writes after its last tool call. What it had
// finished before a person's words joined the turn belongs to it as well.

export class FinalAnswerFold {
  /** All that was said, in the order of saying. */
  written = '';
  #finished: readonly string[] = [];
  /** Where in it the current part begins. */
  #start = 0;
  /** What stood before the last tool: an agent that adds nothing after it has said all there. */
  #beforeTool = '';

  text(piece: string): void {
    this.written += piece;
  }

  toolCall(): void {
    this.#beforeTool = this.#current || this.#beforeTool;
    this.#start = this.written.length;
  }

  steerApplied(): void {
    if (!this.#current) return;
    this.#finished = [...this.#finished, this.#current];
    this.#beforeTool = '';
    this.#start = this.written.length;
  }

  /** The agent says the current part anew. */
  restart(): void {
    this.written = this.written.slice(0, this.#start);
  }

  collect(): string {
    return [...this.#finished, this.#current || this.#beforeTool].filter(Boolean).join('\n\n');
  }

  get #current(): string {
    return this.written.slice(this.#start).trim();
  }
}

// What the user is about to say in a conversation: the text in the box, and the files that go with it. It survives a reload of
// the page.

import { shallowRef, watch } from 'vue';
import { type Attachment, attachmentLine, withoutAttachments } from '../../src/bridge/vocabulary/attachments.ts';

export class Draft {
  readonly text = shallowRef('');
  readonly files = shallowRef<readonly Attachment[]>([]);
  /** To be called when the conversation closes. */
  readonly stop: () => void;

  constructor(conversationId: string) {
    const name = `draft:${conversationId}`;
    this.putBack(sessionStorage.getItem(name) ?? '');
    this.stop = watch([this.text, this.files], () => sessionStorage.setItem(name, this.#message()));
  }

  /** The message as it is sent; nothing of it stays in the box. */
  take(): string {
    const message = this.#message().trim();
    this.text.value = '';
    this.files.value = [];
    return message;
  }

  /** Before what stands there. */
  putBack(message: string): void {
    const { text, attachments } = withoutAttachments(message);
    this.text.value = joined(text, this.text.value);
    this.attach(attachments);
  }

  attach(files: readonly Attachment[]): void {
    const isNew = ({ path }: Attachment) => !this.files.value.some((known) => known.path === path);
    this.files.value = [...this.files.value, ...files.filter(isNew)];
  }

  #message(): string {
    return joined(this.text.value, this.files.value.map(attachmentLine).join('\n'));
  }
}

const joined = (...parts: readonly string[]) => parts.filter((part) => part !== '').join('\n\n');

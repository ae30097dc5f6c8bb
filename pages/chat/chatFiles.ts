// The files that an employee's tools worked with, and what its tools said at full length: they belong to a chat, also where
// another page shows the calls.

import { type InjectionKey, inject, provide } from 'vue';
import { quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';

export class ChatFiles {
  readonly #chatId: () => string;
  readonly #placeOf: (path: string) => Promise<string>;

  /** `placeOf` finds files that don't lie in the chat's own folder. */
  constructor(chatId: () => string, placeOf = async (path: string) => path) {
    this.#chatId = chatId;
    this.#placeOf = placeOf;
  }

  /** `reveal` shows where it lies. */
  async openFile(path: string, reveal = false): Promise<void> {
    const open = async () => quorvane.conversationRuntime.openFile(this.#chatId(), await this.#placeOf(path), reveal);
    await succeeds(open());
  }

  async wholeOutput(toolUseId: string): Promise<string> {
    const { toolOutput = '' } = await quorvane.conversation.open(this.#chatId(), { toolUseId });
    return toolOutput;
  }
}

const filesKey: InjectionKey<ChatFiles> = Symbol('chat files');

/** For what stands inside the calling component. */
export const offerFiles = (files: ChatFiles): void => provide(filesKey, files);

export function theFiles(): ChatFiles {
  const files = inject(filesKey);
  if (!files) throw new Error('There is no chat around this component');
  return files;
}

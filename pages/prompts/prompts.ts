// The prompts that are being polished and the templates: their lists, kept up to date as long as the place is open.

import { shallowRef } from 'vue';
import type {
  PromptStudioSession,
  PromptStudioSummary,
  PromptTemplate,
} from '../../src/bridge/requests/promptStudio.ts';
import { PROMPTS_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { openPlace } from '../place.ts';

export const polished = shallowRef<readonly PromptStudioSummary[]>([]);
export const templates = shallowRef<readonly PromptTemplate[]>([]);

export const addressOfPrompt = (id: string): string => `${PROMPTS_PLACE}?id=${id}`;
export const addressOfTemplate = (id: string): string => `${PROMPTS_PLACE}?template=${id}`;

export async function readPrompts(): Promise<void> {
  const { promptStudio } = quorvane;
  [polished.value, templates.value] = await Promise.all([promptStudio.list(), promptStudio.templates()]);
}

/** Its row follows what is shown of it. */
export function noteSession({ id, title, status, rounds, versions, updatedAt }: PromptStudioSession): void {
  const row = { id, title, status, rounds: rounds.length, versions: versions.length, updatedAt };
  const others = polished.value.filter((one) => one.id !== id);
  polished.value = [row, ...others].sort((one, other) => other.updatedAt - one.updatedAt);
}

/** Written elsewhere, such as in a message box. */
let request = '';

export function polishText(text: string): void {
  request = text;
  openPlace(PROMPTS_PLACE);
}

export function takeRequest(): string {
  const taken = request;
  request = '';
  return taken;
}

// A question that somebody wrote elsewhere and wants to put to several models.

import { COUNCIL_PLACE } from '../../src/bridge/vocabulary/places.ts';
import { openPlace } from '../place.ts';

let question = '';

export function discuss(text: string): void {
  question = text;
  openPlace(COUNCIL_PLACE);
}

export function takeQuestion(): string {
  const taken = question;
  question = '';
  return taken;
}

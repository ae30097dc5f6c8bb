// A turn as it begins to speak: which turn it is and who started it, and the pieces of its reply.

import { TURN_KINDS, type TurnKind } from '../../../../agent/contract.ts';
import { type Loose, text } from '../../../base/loose.ts';
import { frameTurnId } from './fields.ts';

/** Nothing without a turn id and a known kind. */
export function mapTurnStarted(frame: Loose): { readonly turnId: string; readonly kind: TurnKind } | undefined {
  const turnId = frameTurnId(frame);
  const kind = TURN_KINDS.find((known) => known === frame.turn_kind);
  return turnId && kind ? { turnId, kind } : undefined;
}

/** Nothing for a frame without text. */
export function mapTokenPayload(frame: Loose): { readonly text: string; readonly turnId?: string } | undefined {
  const said = text(frame.text);
  const turnId = frameTurnId(frame);
  if (said === '') return undefined;
  return turnId ? { text: said, turnId } : { text: said };
}

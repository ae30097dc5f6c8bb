// Dictation, voice models, and the voice display.

import { ask, copied, fields, type MethodGroup, planned, unchanged } from './row.ts';

/**
 * Planned, so callable but not in the pages' types.
 */
export const voiceMethods = {
  voiceDictate: planned.ask('VOICE_DICTATE', unchanged),
} satisfies MethodGroup;

/**
 * `modelPackExport(true)` sends { includeLarge: true }; the import sends nothing.
 */
export const voiceControl = {
  modelPackExport: ask('VOICE_MODEL_PACK_EXPORT', fields('includeLarge')),
  modelPackImport: ask('VOICE_MODEL_PACK_IMPORT'),
} satisfies MethodGroup;

/**
 * Wholly planned, so pages don't see the group either.
 */
export const voiceHud = {
  mirror: planned.ask('VOICE_HUD_MIRROR', copied),
  onAction: planned.hear('VOICE_HUD_ACTION'),
} satisfies MethodGroup;

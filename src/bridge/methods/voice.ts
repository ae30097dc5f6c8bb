// Dictation, voice models, and the voice display.

import { ask, copied, hear, type MethodGroup, unchanged } from './row.ts';

export const voiceMethods = {
  voiceDictate: ask('VOICE_DICTATE', unchanged),
} satisfies MethodGroup;

export const voiceControl = {
  modelPackExport: ask('VOICE_MODEL_PACK_EXPORT'),
  modelPackImport: ask('VOICE_MODEL_PACK_IMPORT'),
} satisfies MethodGroup;

export const voiceHud = {
  mirror: ask('VOICE_HUD_MIRROR', copied),
  onAction: hear('VOICE_HUD_ACTION'),
} satisfies MethodGroup;

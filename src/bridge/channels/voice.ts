// Dictation, voice models and the voice display.

export const VOICE_CHANNELS = {
  VOICE_DICTATE: 'voice:dictate',
  VOICE_MODEL_PACK_EXPORT: 'voice:model-pack-export',
  VOICE_MODEL_PACK_IMPORT: 'voice:model-pack-import',
  VOICE_HUD_MIRROR: 'voice-hud:mirror',

  // pushed to pages
  VOICE_HUD_ACTION: 'voice-hud:action',
} as const;

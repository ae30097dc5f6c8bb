// Speaks a text: by a speech service of the user's own, by the runtime's, or by whichever the application finds best.

import { CodedError } from '../../base/codedError.ts';
import { text } from '../../base/loose.ts';
import { notBuilt } from '../../base/notBuilt.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import type { SpokenText } from '../../bridge/requests/runtimeSettings.ts';
import type { CommandNeeds } from './register.ts';

interface Spoken {
  readonly audioBase64: string;
  /**
   * May be missing or empty; spoken() then reports audio/mpeg.
   */
  readonly mimeType?: string;
}

export interface SpeechServices {
  /** Nothing when the user has no speech service of this id. */
  customSpeech(id: string): ((order: { text: string; voice: string; format: string }) => Promise<Spoken>) | undefined;
  synthesize(order: {
    readonly text: string;
    readonly lang: string;
    readonly skipCustom: true;
    /**
     * Set when the backend is FAL and a voice was given; otherwise the key is left out altogether.
     */
    readonly falVoice?: string;
  }): Promise<
    Partial<Spoken> & {
      readonly ok: boolean;
      readonly provider?: string;
      readonly degraded?: boolean;
      readonly cached?: boolean;
      readonly error?: string;
    }
  >;
}

export interface SpeechCommandNeeds extends CommandNeeds {
  /** Absent until there are any. */
  readonly speech?: SpeechServices;
}

const SPEECH_TIMEOUT_MS = 300_000;
const USUAL_FORMAT = 'mp3';
/** The router's own. */
const FAL = 'fal';

export function registerSpeech({ handle }: Registrar, { door, speech }: SpeechCommandNeeds): void {
  handle('YELVO_API_SPEECH_TTS', async (payload) => {
    validatePayload(payload, 'YELVO_API_SPEECH_TTS', { backend: 'string', text: 'string' });
    door.ensureAuth();
    const { backend, text: said } = payload;
    const [voice, wanted, lang] = [text(payload.voice), text(payload.format), text(payload.language)];
    // The fallback goes into the answer. The user's own service gets `wanted` as it came, even
    // when that is empty.
    const format = wanted || USUAL_FORMAT;

    // Looked up first, so an id that belongs to a service of the user's wins over both ways below.
    const speakOwn = speech?.customSpeech(backend);
    if (speakOwn) return spoken(await speakOwn({ text: said, voice, format: wanted }), { format, provider: 'custom' });

    // Another name goes to the runtime with the whole payload; an empty backend and FAL go on to
    // synthesize().
    if (backend !== '' && backend !== FAL) {
      const client = door.ensureReady('speech-tts');
      const { buffer, contentType } = await client.postBinary('/v1/speech/tts', payload, SPEECH_TIMEOUT_MS);
      const answer = { audioBase64: buffer.toString('base64'), mimeType: contentType };
      return spoken(answer, { format, provider: 'yelvo' });
    }

    if (!speech) return notBuilt(i18nKey('语音合成'));
    const answer = await speech.synthesize({
      ...{ text: said, lang, skipCustom: true },
      ...(backend === FAL && voice && { falVoice: voice }),
    });
    const { audioBase64, cached = false, degraded = false, error, ok, provider = '' } = answer;
    // An answer that claims success but carries no audio fails too. The service's own error text
    // comes before the general one.
    if (!ok || !audioBase64) throw new CodedError('SPEECH_FAILED', error || t('语音合成失败'));
    // These two are reported as mp3 whatever was asked for: with "wav" in the payload, FAL gives
    // "mp3", while the runtime's other providers give "wav".
    const isMp3 = provider === FAL || provider === 'custom';
    // The flags must be spread last, since spoken() sets both to false.
    return {
      ...spoken({ ...answer, audioBase64 }, { format: isMp3 ? USUAL_FORMAT : format, provider }),
      ...{ cached, degraded },
    };
  });
}

/**
 * The size is that of the decoded audio, worked out from the text: "AAAA" counts 3 bytes and
 * "AAA=" 2.
 */
const spoken = (
  { audioBase64, mimeType }: Spoken,
  { format, provider }: Pick<SpokenText, 'format' | 'provider'>,
): SpokenText => ({
  ...{ audioBase64, mimeType: mimeType || 'audio/mpeg', format, provider, degraded: false, cached: false },
  bytes: Buffer.byteLength(audioBase64, 'base64'),
});

// The expert council. Members are the models that people have, until this machine belongs to a cluster.

import { readFile } from 'node:fs/promises';
import { extractDocument } from '../../base/documents/extract/extract.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { TokenUse } from '../../bridge/requests/usage.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiBridge } from '../../core/models/runtimeBridge/bridge.ts';
import { registerCouncilHandlers } from '../../features/council/session.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface CouncilRuntimeNeeds extends Pick<RuntimeNeeds, 'handlers' | 'settings'> {
  readonly modelCalls: LlmNeeds;
  readonly yelvoApiBridge: Pick<YelvoApiBridge, 'chatCompletionsForVision'>;
  readonly tokenTracker?: { record(use: TokenUse): void };
}

/**
 * Stands in for both the role and the session in the token records below, since no chat turn is
 * behind these calls.
 */
const PURPOSE = 'zedeved.image';

export function openCouncil(needs: CouncilRuntimeNeeds): void {
  const { handlers, modelCalls, settings, tokenTracker, yelvoApiBridge } = needs;
  // What comes back ends the council; the account reset below calls it.
  const endCouncil = registerCouncilHandlers(handlers, {
    modelCalls,
    tell: (council) => broadcast('ZEDEVED_PROGRESS', council),
    attachments: { describeImage, extractText: extractDocument },
  });
  settings.accountResets.onAccountReset(endCouncil);

  // A function declaration, so it can be handed over above before this line is reached. A file
  // that can't be read rejects before any model is asked.
  async function describeImage(path: string, prompt: string): Promise<string> {
    const startedAt = Date.now();
    // The media type comes from the file name alone: `a.JPG` gives `jpeg`, `b.svg` gives
    // `svg+xml`, and `c.PNG` gives `PNG`, which the next line lowers to `png`.
    const type = /\.jpe?g$/i.test(path) ? 'jpeg' : /\.svg$/i.test(path) ? 'svg+xml' : path.split('.').at(-1);
    const imageDataUrl = `data:image/${type?.toLowerCase()};base64,${await readFile(path, 'base64')}`;
    const { text, model, tokensIn, tokensOut } = await yelvoApiBridge.chatCompletionsForVision({
      imageDataUrl,
      prompt,
    });
    // Taken once, so that the end and the duration agree: from 1000 to 3500 makes 2500 ms, with
    // reading the file included.
    const timestamp = Date.now();
    const durationMs = timestamp - startedAt;
    // Reached only after an answer, so failed calls leave no record.
    tokenTracker?.record({ timestamp, roleId: PURPOSE, sessionId: PURPOSE, model, tokensIn, tokensOut, durationMs });
    return text;
  }
}

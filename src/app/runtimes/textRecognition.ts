// Tells the account's agent where the program lies that reads text in pictures. The start doesn't wait for it.

import { messageOf } from '../../base/errors/messageOf.ts';
import { agentVendorDir } from '../../core/engines/launch/installed.ts';
import { bindOcrRuntime } from '../../core/provisioning/ocr/binding.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export function nameTextRecognition({
  agentHome,
  desktop: { installation, log },
}: Pick<RuntimeNeeds, 'desktop'> & { readonly agentHome: () => string }): void {
  bindOcrRuntime(agentVendorDir(installation), agentHome()).catch((error) =>
    log.warn('ocr', 'The agent could not be told where text recognition lies', { error: messageOf(error) }),
  );
}

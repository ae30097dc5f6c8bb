// Long documents that people attach are read before the turn. That takes questions to models, which conversations come before:
// until `readBy` names who asks them, documents go to the agent as they are.

import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { documentReading } from '../../features/knowledge/largeDocuments/reading.ts';

export function openDocumentReading(yelvoApiProc: YelvoApiProc | null) {
  let modelCalls: LlmNeeds | undefined;
  return {
    documentReading: documentReading(() => (yelvoApiProc?.isReady() ? modelCalls : undefined)),
    readBy: (given: LlmNeeds) => {
      modelCalls = given;
    },
  };
}

// The digital human: videos, live sessions and spoken sentences.

import { ask, copied, copiedOrEmpty, hear, type MethodGroup } from './row.ts';

export const digitalHuman = {
  status: ask('DIGITAL_HUMAN_STATUS'),
  configure: ask('DIGITAL_HUMAN_CONFIGURE', copied),
  usage: ask('DIGITAL_HUMAN_USAGE'),
  synthesize: ask('DIGITAL_HUMAN_SYNTHESIZE', copied),
  query: ask('DIGITAL_HUMAN_QUERY', copied),
  liveStart: ask('DIGITAL_HUMAN_LIVE_START', copied),
  liveEnqueue: ask('DIGITAL_HUMAN_LIVE_ENQUEUE', copied),
  liveInteraction: ask('DIGITAL_HUMAN_LIVE_INTERACTION', copied),
  liveTakeover: ask('DIGITAL_HUMAN_LIVE_TAKEOVER', copied),
  livePause: ask('DIGITAL_HUMAN_LIVE_PAUSE', copied),
  liveStatus: ask('DIGITAL_HUMAN_LIVE_STATUS', copiedOrEmpty),
  liveStop: ask('DIGITAL_HUMAN_LIVE_STOP', copied),
  sessionStart: ask('DIGITAL_HUMAN_SESSION_START', copied),
  sessionSpeak: ask('DIGITAL_HUMAN_SESSION_SPEAK', copied),
  sessionInterrupt: ask('DIGITAL_HUMAN_SESSION_INTERRUPT', copied),
  sessionStop: ask('DIGITAL_HUMAN_SESSION_STOP', copied),
  sessionList: ask('DIGITAL_HUMAN_SESSION_LIST'),
  tracked: ask('DIGITAL_HUMAN_TRACKED'),
  stopAll: ask('DIGITAL_HUMAN_STOP_ALL', copiedOrEmpty),
  onEvent: hear('DIGITAL_HUMAN_EVENT'),
} satisfies MethodGroup;

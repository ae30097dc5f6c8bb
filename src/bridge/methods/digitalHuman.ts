// The digital human: videos, live sessions and spoken sentences.

import { copied, copiedOrEmpty, type MethodGroup, planned } from './row.ts';

/**
 * Declares videos, live sessions and spoken sessions as planned rows under one name. The live and
 * session methods are separate families with their own start and stop messages, so liveStop is no
 * substitute for sessionStop. liveStatus and stopAll take copiedOrEmpty, the other requests with
 * an argument take copied. One listener, onEvent, serves the whole group, so a page has to tell
 * from the event itself what it concerns.
 */
export const digitalHuman = {
  status: planned.ask('DIGITAL_HUMAN_STATUS'),
  configure: planned.ask('DIGITAL_HUMAN_CONFIGURE', copied),
  usage: planned.ask('DIGITAL_HUMAN_USAGE'),
  synthesize: planned.ask('DIGITAL_HUMAN_SYNTHESIZE', copied),
  query: planned.ask('DIGITAL_HUMAN_QUERY', copied),
  liveStart: planned.ask('DIGITAL_HUMAN_LIVE_START', copied),
  liveEnqueue: planned.ask('DIGITAL_HUMAN_LIVE_ENQUEUE', copied),
  liveInteraction: planned.ask('DIGITAL_HUMAN_LIVE_INTERACTION', copied),
  liveTakeover: planned.ask('DIGITAL_HUMAN_LIVE_TAKEOVER', copied),
  livePause: planned.ask('DIGITAL_HUMAN_LIVE_PAUSE', copied),
  liveStatus: planned.ask('DIGITAL_HUMAN_LIVE_STATUS', copiedOrEmpty),
  liveStop: planned.ask('DIGITAL_HUMAN_LIVE_STOP', copied),
  sessionStart: planned.ask('DIGITAL_HUMAN_SESSION_START', copied),
  sessionSpeak: planned.ask('DIGITAL_HUMAN_SESSION_SPEAK', copied),
  sessionInterrupt: planned.ask('DIGITAL_HUMAN_SESSION_INTERRUPT', copied),
  sessionStop: planned.ask('DIGITAL_HUMAN_SESSION_STOP', copied),
  sessionList: planned.ask('DIGITAL_HUMAN_SESSION_LIST'),
  tracked: planned.ask('DIGITAL_HUMAN_TRACKED'),
  stopAll: planned.ask('DIGITAL_HUMAN_STOP_ALL', copiedOrEmpty),
  onEvent: planned.hear('DIGITAL_HUMAN_EVENT'),
} satisfies MethodGroup;

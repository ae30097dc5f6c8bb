// The digital human: videos, live sessions and spoken sentences.

export const DIGITAL_HUMAN_CHANNELS = {
  DIGITAL_HUMAN_STATUS: 'digital-human:status',
  DIGITAL_HUMAN_CONFIGURE: 'digital-human:configure',
  DIGITAL_HUMAN_SESSION_START: 'digital-human:session-start',
  DIGITAL_HUMAN_SESSION_SPEAK: 'digital-human:session-speak',
  DIGITAL_HUMAN_SESSION_INTERRUPT: 'digital-human:session-interrupt',
  DIGITAL_HUMAN_SESSION_LIST: 'digital-human:session-list',
  DIGITAL_HUMAN_SESSION_STOP: 'digital-human:session-stop',
  DIGITAL_HUMAN_SYNTHESIZE: 'digital-human:synthesize',
  DIGITAL_HUMAN_QUERY: 'digital-human:query',
  DIGITAL_HUMAN_USAGE: 'digital-human:usage',
  DIGITAL_HUMAN_LIVE_START: 'digital-human:live-start',
  DIGITAL_HUMAN_LIVE_ENQUEUE: 'digital-human:live-enqueue',
  DIGITAL_HUMAN_LIVE_INTERACTION: 'digital-human:live-interaction',
  DIGITAL_HUMAN_LIVE_TAKEOVER: 'digital-human:live-takeover',
  DIGITAL_HUMAN_LIVE_PAUSE: 'digital-human:live-pause',
  DIGITAL_HUMAN_LIVE_STATUS: 'digital-human:live-status',
  DIGITAL_HUMAN_LIVE_STOP: 'digital-human:live-stop',
  DIGITAL_HUMAN_TRACKED: 'digital-human:tracked',
  DIGITAL_HUMAN_STOP_ALL: 'digital-human:stop-all',

  // pushed to pages
  DIGITAL_HUMAN_EVENT: 'digital-human:event',
} as const;

// Gets one whole reply from a model that may be busy, out of reach, lost for words or cut off in mid-sentence: it waits,
// asks again, and lets a broken reply go on where it stopped, so that no word is shown twice.

import { setTimeout as wait } from 'node:timers/promises';
import { isMachineOffline } from '../../src/base/machineOffline.ts';
import { CODES, WAITING_NETWORK_DETAIL } from '../contract.ts';
import { askModel } from '../model/ask.ts';
import type { Endpoint } from '../model/endpoint.ts';
import { ModelError } from '../model/failure.ts';
import type { Listener, Message, ModelRequest, Reply } from '../model/message.ts';
import type { Desk } from './desk.ts';

const MAX_ATTEMPTS = 6;
const MAX_CONTINUATIONS = 5;
const FIRST_WAIT_SECONDS = 0.5;
const LONGEST_WAIT_SECONDS = 15;
/** Whoever waits isn't helped by a provider that wants a longer pause. */
const LONGEST_ASKED_WAIT_SECONDS = 90;
const OFFLINE_LIMIT_SECONDS = 120;
const GO_ON = '[Your reply broke off here. Go on exactly where it stopped, without repeating anything.]';
const SPEAK = '[Your reply was empty. Go on with the work, or tell the user what came of it.]';
const FULL = "The model's window is full";

type Carrier = Pick<Desk, 'emit' | 'signal'>;

/** `begun` has been said already: the reply goes on from there. */
export async function patientReply(
  endpoint: Endpoint,
  request: ModelRequest,
  desk: Carrier,
  turnId: string,
  listener: Listener,
  begun = '',
): Promise<Reply> {
  let shown = begun;
  const listen: Listener = {
    ...listener,
    onText(text) {
      shown += text;
      listener.onText(text);
    },
  };
  const waitOut = pauses(desk, turnId);
  let wasEmpty = false;
  for (let continuations = 0; ; ) {
    const earlier = shown;
    const asked = continued(request, earlier, wasEmpty);
    try {
      const { original, ...reply } = await askModel(endpoint, asked, listen, desk.signal);
      if (reply.ending === 'full') {
        listener.onSpent?.(reply.usage);
        throw new ModelError({ kind: 'context_limit', compactable: true, message: FULL });
      }
      // Of a reply in several pieces the provider knows only the last one.
      const whole = { ...reply, content: shown, ...(original && !earlier && { original }) };
      if (reply.calls.length > 0 || reply.ending === 'filtered') return whole;
      if (!shown.trim()) {
        if (wasEmpty) return whole;
        wasEmpty = true;
      } else if (reply.ending === 'whole' || request.maxTokens || continuations++ === MAX_CONTINUATIONS) {
        return whole;
      }
      listener.onSpent?.(reply.usage);
    } catch (error) {
      if (!(error instanceof ModelError) || !error.mayPass) throw error;
      await waitOut(error);
    }
  }
}

function continued(request: ModelRequest, shown: string, wasEmpty: boolean): ModelRequest {
  const addition: Message[] = [];
  if (shown.trim()) addition.push({ role: 'assistant', content: shown }, { role: 'user', content: GO_ON });
  else if (wasEmpty) addition.push({ role: 'user', content: SPEAK });
  return { ...request, messages: [...request.messages, ...addition] };
}

/** The pauses between the attempts at one reply. Throws the error when waiting longer makes no sense. */
function pauses({ emit, signal }: Carrier, turnId: string): (error: ModelError) => Promise<void> {
  let attempt = 0;
  let offlineSince = 0;
  return async (error) => {
    attempt += 1;
    const { kind, retry_after_s, status } = error.failure;
    const seconds = retry_after_s ?? Math.min(LONGEST_WAIT_SECONDS, FIRST_WAIT_SECONDS * 2 ** (attempt - 1));
    if (error.mayPass === 'offline') {
      // Only a network that is there and leads nowhere is given up.
      if (!offlineSince || isMachineOffline()) offlineSince = performance.now();
      const waited = Math.round((performance.now() - offlineSince) / 1000);
      if (waited >= OFFLINE_LIMIT_SECONDS) {
        const warning = { code: CODES.networkWaitExhausted, message: error.message, waited_seconds: waited };
        emit({ type: 'warning', turn_id: turnId, ...warning });
        throw error;
      }
      emit({ type: 'stateChange', turn_id: turnId, state: 'thinking', detail: WAITING_NETWORK_DETAIL });
    } else {
      const max_attempts = error.mayPass === 'once' ? 2 : MAX_ATTEMPTS;
      if (attempt >= max_attempts || seconds > LONGEST_ASKED_WAIT_SECONDS) throw error;
      // A service that wants a pause is there.
      const reason_kind = kind === 'server_overloaded' && status === 429 ? 'rate_limit' : kind;
      const announced = { attempt, max_attempts, wait_seconds: seconds, reason_kind };
      emit({ type: 'retryStatus', turn_id: turnId, ...announced });
    }
    await wait(seconds * 1000, undefined, { signal });
  };
}

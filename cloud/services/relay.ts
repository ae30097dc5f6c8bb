// The model relay: both forms, answered by the developer's own endpoint or by the practice model. Callers differ in how
// often they put the version into the path, and those of a brand's edition name the brand before it.

import { anthropicForm } from '../forms/anthropic.ts';
import { EndpointError, type ModelForm, wholeReply } from '../forms/modelForm.ts';
import { openAiForm } from '../forms/openAi.ts';
import { type Call, eventStream, type Refusal, type Route, type Service } from '../http.ts';
import { offeredModels } from '../offeredModels.ts';
import type { PracticeModel } from '../practice/model.ts';
import type { Sessions } from '../sessions.ts';
import { ask, failureInStream, forward, type Upstream } from '../upstream.ts';

/** Where the relay answers. */
const ROOT = '/relay{/brands/:brand}?{/v1}*';

const errorTypes: Readonly<Record<number, string>> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  402: 'billing_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
  503: 'overloaded_error',
};

interface RelayParts {
  readonly sessions: Sessions;
  readonly practice: PracticeModel;
  readonly upstream: Upstream | undefined;
  readonly log: (line: string) => void;
}

export function relayService({ sessions, practice, upstream, log }: RelayParts): Service {
  /** A failure that the endpoint reports half-way is passed on like one that it reports at once. */
  async function* untilFailure(lines: AsyncIterable<string>, form: ModelForm) {
    try {
      yield* lines;
    } catch (error) {
      if (!(error instanceof EndpointError)) throw error;
      log(`The model endpoint broke off: ${error.message}`);
      yield form.writeFailure(failureInStream(error));
    }
  }

  const completions = (form: ModelForm): Route => [
    'POST',
    `${ROOT}${form.path}`,
    async (call: Call) => {
      sessions.requireModelKey(call);
      if (upstream?.form === form) return forward(upstream, call.body, call.signal, call.headers);
      const request = form.readRequest(call.body);
      const pieces = upstream ? await ask(upstream, request, call.signal) : practice.answer(request, call.signal);
      return request.stream
        ? eventStream(untilFailure(form.writeStream(pieces, request.model), form))
        : form.writeReply(await wholeReply(pieces), request.model);
    },
  ];

  return {
    routes: [
      completions(openAiForm),
      completions(anthropicForm),
      [
        'GET',
        `${ROOT}/models`,
        (call) => {
          sessions.requireModelKey(call);
          const entries = offeredModels.map(({ name, vendor }) => ({ id: name, object: 'model', owned_by: vendor }));
          return { object: 'list', data: entries };
        },
      ],
    ],
    asksForKeys: true,
    refusalBody,
  };
}

/** Clients of either form find here what they look for. */
const refusalBody = ({ status, code, message }: Refusal) => ({
  type: 'error',
  error: { type: errorTypes[status] ?? 'api_error', code, message },
});

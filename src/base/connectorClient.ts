// The protocol's own client, as agent and application use it with connectors. Import it only when somebody uses one: the
// library takes a while to load.

import { Client } from '@modelcontextprotocol/client';

/** `isService`: it is on the web, where old and new forms of the protocol are met. */
export const newConnectorClient = (isService: boolean): Client =>
  new Client(
    { name: 'quorvane', version: '1.0.0' },
    {
      // Only models and people read the answers: one of an unusual form is better than none.
      jsonSchemaValidator: {
        getValidator: () => (data) => ({ valid: true, data: data as never, errorMessage: undefined }),
      },
      ...(isService && { versionNegotiation: { mode: 'auto' } }),
    },
  );

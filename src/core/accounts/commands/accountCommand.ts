// The form of the account's commands: each needs the account client, is called only so often a minute, and gets the texts
// that it can't do without.

import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { type Checked, validatePayload } from '../../../bridge/payloadChecks.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { Asks, Gets, RequestName, Sent } from '../../../bridge/requests/index.ts';
import type { AccountContext } from '../accountContext.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';

interface CommandOptions<Field extends string> {
  readonly perMinute?: number;
  /** Texts that the payload must hold. */
  readonly texts?: readonly Field[];
}

type Run<Name extends RequestName, Field extends string> = (
  client: ServiceAuth,
  payload: Sent<Name> & Checked<Record<Field, 'string'>>,
) => Gets<Name> | Promise<Gets<Name>>;

export type DefineCommand = ReturnType<typeof accountCommands>;

/** The answer of commands whose refusals are part of the form that people fill in. */
export const refused = (code: string, msg: string) => ({ ok: false, code, msg });

export function accountCommands({ handle }: Registrar, context: Pick<AccountContext, 'serviceAuth'>) {
  return <Name extends RequestName, Field extends keyof Asks<Name> & string = never>(
    name: Name,
    { perMinute, texts = [] }: CommandOptions<Field>,
    run: Run<Name, Field>,
  ): void => {
    handle(name, async (payload) => {
      if (!context.serviceAuth) throw new Error(t('认证服务未初始化'));
      if (perMinute) rateLimit(name, perMinute);
      const fields: unknown = payload;
      validatePayload(
        fields,
        name,
        Object.fromEntries(texts.map((field) => [field, 'string'])) as Record<Field, 'string'>,
      );
      return run(context.serviceAuth, fields as Parameters<typeof run>[1]);
    });
  };
}

// The form of the account's commands: each needs the account client, is called only so often a minute, and gets the texts
// that it can't do without.

import { record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { IPC_CHANNELS } from '../../../bridge/channels/index.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { type Checked, validatePayload } from '../../../bridge/payloadChecks.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { AccountContext } from '../accountContext.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';

export type CommandName = keyof typeof IPC_CHANNELS;

interface CommandOptions<Field extends string> {
  readonly perMinute?: number;
  /** Texts that the payload must hold. */
  readonly texts?: readonly Field[];
}

type Run<Field extends string> = (client: ServiceAuth, payload: Checked<Record<Field, 'string'>>) => unknown;

export type DefineCommand = ReturnType<typeof accountCommands>;

/** The answer of commands whose refusals are part of the form that people fill in. */
export const refused = (code: string, msg: string) => ({ ok: false, code, msg });

export function accountCommands(registrar: Registrar, context: Pick<AccountContext, 'serviceAuth'>) {
  return <Field extends string = never>(
    name: CommandName,
    { perMinute, texts }: CommandOptions<Field>,
    run: Run<Field>,
  ): void => {
    registrar.handle(IPC_CHANNELS[name], async (_from, payload) => {
      if (!context.serviceAuth) throw new Error(t('认证服务未初始化'));
      if (perMinute) rateLimit(name, perMinute);
      const fields: unknown = texts ? payload : record(payload);
      const required = Object.fromEntries((texts ?? []).map((field) => [field, 'string']));
      validatePayload(fields, name, required as Record<Field, 'string'>);
      return run(context.serviceAuth, fields);
    });
  };
}

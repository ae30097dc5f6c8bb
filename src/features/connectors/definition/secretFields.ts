// Where a connector's definition holds secrets, how it gets others, and how its arguments are shown to people.

import { isSecretish } from '../../../base/secretish.ts';
import { type ConnectorDef, ENV_REF_RE, STDIO_TOKEN_ENV, secretRefsIn } from './connectorDef.ts';

type Secrets = Pick<ConnectorDef, 'transport' | 'auth'>;
type Texts = Readonly<Record<string, string>>;

const MASK = '******';

/** The places by name, each once. */
export function connectorSecretFields({ transport, auth }: Secrets): readonly string[] {
  // Only a reference to a stored secret counts. A key typed in as plain text has none, so its
  // place isn't named.
  const holdsSecret = (value: string) => secretRefsIn(value).length > 0;
  const named = (texts: Texts = {}) => Object.keys(texts).filter((name) => holdsSecret(texts[name] ?? ''));
  const isBearer = auth.kind === 'bearer';
  if (transport.kind === 'http') {
    // The bearer token travels in the Authorization header. Where the headers already name it with
    // a reference of their own, the set leaves one.
    return [...new Set([...named(transport.headers), ...(isBearer ? ['Authorization'] : [])])];
  }
  const { command, args, env } = transport;
  // Arguments have no names, so they go by position: with args `['--token', '${secret:crm}']` the
  // second is reported as `args[1]`.
  return [
    ...new Set([
      ...(holdsSecret(command) ? ['command'] : []),
      ...args.flatMap((argument, index) => (holdsSecret(argument) ? [`args[${index}]`] : [])),
      ...named(env),
      ...(isBearer ? [STDIO_TOKEN_ENV] : []),
    ]),
  ];
}

/** A copy that refers to other secrets, by the names of those before. What isn't named there stays. */
export function rewriteSecretRefs<Def extends Secrets>(def: Def, others: ReadonlyMap<string, string>): Def {
  const rewritten = (value: string) =>
    value.replace(ENV_REF_RE, (whole) => {
      // A match can also be a plain environment variable. It yields no secret name, the lookup
      // finds nothing and the text stays. Each match is looked up once, so names can be swapped (a
      // to b, b to a) without one replacement feeding the next.
      const other = others.get(secretRefsIn(whole)[0] ?? '');
      return other === undefined ? whole : `\${secret:${other}}`;
    });
  const all = (texts: Texts) =>
    Object.fromEntries(Object.entries(texts).map(([name, value]) => [name, rewritten(value)]));
  const { auth, transport } = def;
  // Headers and env are set only where the original has them, so the copy gains no empty ones.
  return {
    ...def,
    auth: auth.kind === 'bearer' ? { ...auth, secretRef: others.get(auth.secretRef) ?? auth.secretRef } : auth,
    transport:
      transport.kind === 'http'
        ? { ...transport, ...(transport.headers && { headers: all(transport.headers) }) }
        : {
            ...transport,
            command: rewritten(transport.command),
            args: transport.args.map(rewritten),
            ...(transport.env && { env: all(transport.env) }),
          },
  };
}

/** "--api-key=…", and what follows "--token". */
export const maskSecretArgs = (args: readonly string[]): readonly string[] =>
  args.map((argument, index) => {
    // Takes the option with its equals sign: "--api-key=abc" gives "--api-key=", and the value
    // after it is what the mask replaces.
    const [, option = ''] = /^(--?[\w-]+=)/.exec(argument) ?? [];
    if (option) return isSecretish(option) ? option + MASK : argument;
    const before = args[index - 1] ?? '';
    // In `['--token', 'abc']` the second is masked. In `['--token', '--verbose']` it stays, since
    // a leading dash makes it the next option and no value.
    return /^--?[\w-]+$/.test(before) && isSecretish(before) && !argument.startsWith('-') ? MASK : argument;
  });

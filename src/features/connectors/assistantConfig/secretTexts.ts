// Takes secrets out of a connector's settings that another assistant keeps in the clear. Where one stood, a reference stays;
// people enter the value anew.

import { nameHash } from '../../../base/connectorToolNames.ts';
import { findSecretSpans } from '../../../base/log/redaction.ts';
import { isSecretish } from '../../../base/secretish.ts';
import { CONNECTOR_SECRET } from '../connectorSecrets.ts';

const MAX_REF = 64;
const SECRET_FLAG_RE = /^--?[\w-]*(?:key|token|secret|passw(?:or)?d|pass(?:=|$))/i;
/** After it a shell expects a whole command line. */
const SHELL_FLAG_RE = /^(?:-\w*c|\/c)$/i;
/** Quotes keep blanks together; a shell's signs end a word. */
const WORD_RE = /(?:"[^"]*"|'[^']*'|[^\s"';&|])+/g;
/** "Bearer" may stand before it. */
const ENV_REF_ONLY_RE = /^(?:bearer\s+)?\$\{[A-Za-z_]\w{0,127}\}$/i;

const looksSecret = (value: string): boolean => findSecretSpans(value).length > 0;
const fieldOf = (name: string): string => name.replace(/^-+/, '').replace(/\W/g, '_').toUpperCase();

export class SecretTexts {
  readonly #connectorId: string;
  readonly #values = new Map<string, string>();

  constructor(connectorId: string) {
    this.#connectorId = connectorId;
  }

  /** What they are called, for people. */
  names(): readonly string[] {
    return [...this.#values.keys()];
  }

  refer(name: string, value: string): string {
    return `\${secret:${this.ref(name, value)}}`;
  }

  /** The name under which the secret will be stored. Two values never share one. */
  ref(wanted: string, value: string): string {
    let name = wanted;
    for (let count = 2; (this.#values.get(name) ?? value) !== value; count++) name = `${wanted}_${count}`;
    this.#values.set(name, value);
    const ref = `${CONNECTOR_SECRET}${this.#connectorId}.${name}`;
    return ref.length > MAX_REF ? `${ref.slice(0, MAX_REF - 9)}_${nameHash(ref)}` : ref;
  }

  /** A variable of the program. */
  variable(name: string, value: string): string {
    return isSecretish(name) || looksSecret(value) ? this.refer(name, value) : value;
  }

  header(name: string, value: string): string {
    return isSecretish(name) || looksSecret(value) ? this.refer(fieldOf(name), value) : value;
  }

  /** Only its secrets go: what stands around them is still needed. */
  commandLine(line: string): string {
    const words = this.arguments(line.match(WORD_RE) ?? []).values();
    return line.replace(WORD_RE, (word) => words.next().value ?? word);
  }

  arguments(args: readonly string[]): readonly string[] {
    return args.map((argument, index) => {
      const flag = args[index - 1] ?? '';
      if (SHELL_FLAG_RE.test(flag) && /\s/.test(argument)) return this.commandLine(argument);
      const isValue = SECRET_FLAG_RE.test(flag) && !flag.includes('=') && !argument.startsWith('-');
      return isValue ? this.#value(fieldOf(flag), argument) : this.#argument(argument, `ARG_${index}`);
    });
  }

  #value(name: string, value: string): string {
    const [, quote = '', quoted = ''] = /^(["'])(.*)\1$/s.exec(value) ?? [];
    if (quote) return quote + this.#value(name, quoted) + quote;
    return value === '' || ENV_REF_ONLY_RE.test(value) ? value : this.refer(name, value);
  }

  /** "--api-key=…", "TOKEN=…", "--env=TOKEN=…", "Authorization: …", or a secret somewhere within. */
  #argument(argument: string, name: string): string {
    const [, flag = '', given = ''] = /^(--?[\w-]+=)(.*)$/s.exec(argument) ?? [];
    if (flag)
      return (
        flag +
        (SECRET_FLAG_RE.test(flag) ? this.#value(fieldOf(flag.slice(0, -1)), given) : this.#argument(given, name))
      );
    // People enter the key alone, without "Bearer".
    const [, variable = '', sign = '', value = ''] =
      /^([\w-]+)(=|:\s*(?:(?:bearer|basic)\s+)?)(.*)$/is.exec(argument) ?? [];
    if (variable && isSecretish(variable)) return variable + sign + this.#value(fieldOf(variable), value);
    return findSecretSpans(argument).reduceRight(
      (rest, { start, end }) => rest.slice(0, start) + this.refer(name, argument.slice(start, end)) + rest.slice(end),
      argument,
    );
  }
}

/** Addresses can't hold references, so secrets go. */
export function addressWithoutSecrets(address: string): string {
  const url = URL.parse(address);
  if (!url) return address;
  // A name alone is a token.
  if (url.username || url.password) {
    url.username = '';
    url.password = '';
  }
  for (const name of [...url.searchParams.keys()].filter(isSecretish)) url.searchParams.delete(name);
  const whole = url.href === URL.parse(address)?.href ? address : url.href;
  return findSecretSpans(whole).reduceRight((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), whole);
}

// What the main process hands to a window's bridge script before the page runs.

export const BOOT_LOCALE_ARG_PREFIX = '--qv-boot-locale=';

/** The rest of the first argument that starts with the prefix. */
export const argumentAfter = (args: readonly unknown[], prefix: string): string | undefined =>
  args.find((one): one is string => typeof one === 'string' && one.startsWith(prefix))?.slice(prefix.length);

/** A record that was handed over as Base64 of its JSON text; null when it is absent or damaged. */
export function decodeArg(args: readonly unknown[], prefix: string): unknown {
  try {
    const bytes = Uint8Array.from(atob(argumentAfter(args, prefix) ?? ''), (char) => char.charCodeAt(0));
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return null; // the page then shows the product's own brand
  }
}

// Some services have an address for each company, such as "https://{{SHOP}}.shop.example": people give their part of it.

const HOST_LABEL_RE = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/i;

/** The address itself when it has no such place; null when the value can't stand there. The whole address may be pasted. */
export function fillUrlPlaceholder(url: string, key: string, raw: string): string | null {
  const token = `{{${key}}}`;
  const at = url.indexOf(token);
  if (at < 0) return url;
  const suffix = /^[^/?#]*/.exec(url.slice(at + token.length))?.[0] ?? '';
  const host = raw
    .trim()
    .replace(/^[a-z]+:\/\//i, '')
    .replace(/\/.*$/s, '');
  const hasSuffix = suffix !== '' && host.toLowerCase().endsWith(suffix.toLowerCase());
  const label = hasSuffix ? host.slice(0, -suffix.length) : host;
  return HOST_LABEL_RE.test(label) ? url.replaceAll(token, label) : null;
}

export const hasUrlPlaceholder = (url: string): boolean => /\{\{\w+\}\}/.test(url);

// Addresses where nobody but their well-known owner can put anything, and those that only stand for others.

const address =
  /(?:https?:)?\/\/[^\s"'`<>|)\]，。；、]+|(?<![\w./@~-])(?:[a-z\d-]+\.)+(?!(?:js|mjs|ts|py|txt|json|html|exe|ps1|toml)\b)[a-z]{2,}(?:\/[^\s"'`<>|)\]]*)?/gi;
const targetFile = /(?:\s-(?:o|O|outfile)|--output|>)\s*\S+/gi;

/** An address that reaches over the end of the place belongs to it. */
export function namesOnlyKnownHosts(text: string, length: number, known: readonly string[]): boolean {
  const named = [...text.replace(targetFile, (found) => ' '.repeat(found.length)).matchAll(address)]
    .filter(({ index }) => index < length)
    .map(([found]) => URL.parse(found.includes('//') ? found.replace(/^\/\//, 'https://') : `https://${found}`));
  return named.length > 0 && named.every((url) => url !== null && isKnown(url, known));
}

function isKnown({ hostname, pathname, username }: URL, known: readonly string[]): boolean {
  if (username !== '') return false;
  return known.some((each) => {
    const [host = '', ...path] = each.split('/');
    const isHost = hostname === host || (path.length === 0 && hostname.endsWith(`.${host}`));
    return isHost && (path.length === 0 || pathname.startsWith(`/${path.join('/')}`));
  });
}

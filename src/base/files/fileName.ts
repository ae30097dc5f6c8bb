// Makes a file name of any text: valid on every system, short enough for every file system, never cut inside a character.

const MAX_UNITS = 80;
const MAX_BYTES = 200;

const forbidden = /[<>:"/\\|?*\u0000-\u001f\u007f]/g;
const trailingDots = /[. ]+$/;
const extensionPattern = /(?<=.)\.[\p{L}\p{N}_-]{1,15}$/u;
const deviceName = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;
const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' });

/** Windows opens a device, not a file, under these names, whatever their extension. */
export const isReservedFileName = (name: string): boolean => deviceName.test(name);

export function safeFileName(
  raw: string | undefined,
  fallback = 'file',
  maxUnits = MAX_UNITS,
  maxBytes = MAX_BYTES,
): string {
  const cleaned = (raw ?? '').replace(forbidden, '_').trim().replace(trailingDots, '');
  const extension = extensionPattern.exec(cleaned)?.[0] ?? '';
  const stem = cut(cleaned.slice(0, cleaned.length - extension.length), extension, maxUnits, maxBytes);
  const name = extension ? stem + extension : stem.replace(trailingDots, '');
  if (!name) return fallback;
  return isReservedFileName(name) ? `_${name}` : name;
}

function cut(stem: string, extension: string, maxUnits: number, maxBytes: number): string {
  let units = extension.length;
  let bytes = Buffer.byteLength(extension);
  let end = 0;
  for (const { segment } of characters.segment(stem)) {
    units += segment.length;
    bytes += Buffer.byteLength(segment);
    if (units > maxUnits || bytes > maxBytes) break;
    end += segment.length;
  }
  return stem.slice(0, end);
}

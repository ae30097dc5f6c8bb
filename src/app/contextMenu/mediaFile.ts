// The proposed name of a picture, film or sound that is saved from a page.

import { extname } from 'node:path';
import { t } from '../../base/texts/translate.ts';
import { decoded, type MediaKind } from './items.ts';

const usualExtensions: Readonly<Record<MediaKind, string>> = { image: 'png', video: 'mp4', audio: 'mp3' };

export function defaultMediaFileName(url: string, media: MediaKind, mimeType = ''): string {
  // A data: address has no file name and an unparsable one gives null; both end as an empty
  // string.
  const path = url.startsWith('data:') ? '' : (URL.parse(url)?.pathname.split('/').at(-1) ?? '');
  // Decoding comes first, so that encoded separators are replaced too: a%3Ab becomes a:b, then
  // a_b.
  const name = decoded(path)
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .trim();
  const names = { image: t('图片'), video: t('视频'), audio: t('音频') };
  const whole = name === '' || name === '_' ? names[media] : name;
  // An extension in the address wins over the MIME type.
  return extname(whole) ? whole : `${whole}.${extensionOf(media, mimeType)}`;
}

function extensionOf(media: MediaKind, mimeType: string): string {
  // A type with parameters doesn't match and falls back to the usual extension. Otherwise
  // audio/mpeg gives mp3 and video/mpeg gives mpg.
  const [, subtype] = /^(?:image|video|audio)\/([\w.+-]+)$/i.exec(mimeType) ?? [];
  if (!subtype) return usualExtensions[media];
  return subtype
    .toLowerCase()
    .replace('jpeg', 'jpg')
    .replace('mpeg', media === 'audio' ? 'mp3' : 'mpg')
    .replace('svg+xml', 'svg')
    .replace('quicktime', 'mov');
}

// What a group is called until somebody names it: the beginning of what was asked, without long addresses and paths.

import { clampByWidth } from '../../../base/displayWidth.ts';
import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';

export const TASK_NAME_MAX_WIDTH = 40;

const ADDRESS = /\b(?:https?|ftp):\/\/[^\s，。；、）)」”]+/gi;
const FILE_PATH = /(?<![\p{L}\p{N}/\\])(?:~|[a-z]:)?[\\/](?:[^\s\\/，。；、：]+[\\/])*[^\s\\/，。；、：]*/giu;

export function taskNameFromInput(text: string, maxWidth = TASK_NAME_MAX_WIDTH): string {
  const said = withoutAttachments(text).text;
  return clampByWidth(shortenLocations(said).replace(/\s+/g, ' ').trim(), maxWidth);
}

const shortenLocations = (text: string): string =>
  text
    .replace(ADDRESS, (address) => URL.parse(address)?.hostname.replace(/^www\./, '') || address)
    .replace(FILE_PATH, (path) => {
      const last =
        path
          .split(/[\\/]/)
          .findLast((part) => part !== '')
          ?.replace(/\.+$/, '') ?? '';
      return ['', '~'].includes(last) || /^[a-z]:$/i.test(last) ? path : last;
    });

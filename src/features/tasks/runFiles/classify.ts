// Tells the files that a run was for from those that it needed on the way, by their paths alone. A reason goes with each
// verdict, for people.

import { posix } from 'node:path';
import { t } from '../../../base/texts/translate.ts';
import { belowRunFolder } from './runFolder.ts';

export interface FileClass {
  readonly kind: 'deliverable' | 'intermediate';
  readonly reason: string;
}

const IMAGE_EXTS = new Set(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.bmp', '.tif', '.tiff']);
/** Markdown and plain text aren't here: steps keep notes in them, so where such a file lies decides. */
const DELIVERABLE_EXTS = new Set([
  ...['.docx', '.doc', '.xlsx', '.xls', '.csv', '.pptx', '.ppt', '.pdf', '.odt', '.ods', '.odp', '.rtf', '.epub'],
  ...['.html', '.htm', '.zip', '.mp4', '.mov', '.webm', '.mp3', '.wav', '.m4a', '.ics', ...IMAGE_EXTS],
]);
const INTERMEDIATE_EXTS = new Set([
  '.tmp',
  '.temp',
  '.log',
  '.bak',
  '.swp',
  '.cache',
  '.pyc',
  '.pid',
  '.lock',
  '.part',
]);
/** Scripts of web pages aren't here: the page needs them. */
const SCRIPT_EXTS = new Set([
  ...[
    '.py',
    '.pyw',
    '.sh',
    '.bash',
    '.zsh',
    '.ps1',
    '.psm1',
    '.bat',
    '.cmd',
    '.mjs',
    '.cjs',
    '.vbs',
    '.rb',
    '.pl',
    '.r',
  ],
]);
const INTERMEDIATE_DIR_HINTS = [
  ...['/tmp/', '/temp/', '/intermediate/', '/scratch/', '/cache/', '/.cache/', '/__pycache__/', '/node_modules/'],
];

const extractedJson = /extract|snapshot|raw|scratch/;
const calculatedJson = /^(?:calc|calculation|compute|computed|interim|intermediate|temp|tmp|cache|debug)[_.-]/;
const previewFolders = new Set([
  ...['preview', 'previews', 'thumbnail', 'thumbnails', 'thumbs', 'render', 'renders', 'rendered'],
]);
const previewName = /^(?:slide|page|preview|thumb)[-_ ]?\d+\.(?:png|jpe?g)$/;

const comparable = (path: string) => path.toLowerCase().replaceAll('\\', '/');
export const extensionOf = (path: string): string => posix.extname(comparable(path));

export function classifyPath(path: string): FileClass {
  const plain = comparable(path);
  const extension = posix.extname(plain);
  const name = posix.basename(plain);
  // Further up the folders are people's own: what they are called says nothing about the run.
  const below = belowRunFolder(plain);
  if (DELIVERABLE_EXTS.has(extension)) return deliverable(t('交付物格式（{p0}）', { p0: extension }));
  if (INTERMEDIATE_EXTS.has(extension)) return intermediate(t('临时/日志扩展名（{p0}）', { p0: extension }));
  const hint = INTERMEDIATE_DIR_HINTS.find((part) => (below ?? plain).includes(part));
  if (hint) return intermediate(t('位于临时目录（{p0}）', { p0: hint }));
  if (extension === '.json' && extractedJson.test(below ?? name)) return intermediate(t('抽取过程产物'));
  if (extension === '.json' && calculatedJson.test(name)) return intermediate(t('计算中间结果'));
  return deliverable(t('未命中中间态规则，按交付物保留'));
}

/** Why a file only served to make others. Holds where a run made documents; nothing for other files. */
export function toolingReason(path: string): string | undefined {
  const plain = comparable(path);
  const extension = posix.extname(plain);
  if (SCRIPT_EXTS.has(extension)) return t('生成交付物用的脚本（{p0}）', { p0: extension });
  const isPreview = previewFolders.has(posix.basename(posix.dirname(plain))) || previewName.test(posix.basename(plain));
  return IMAGE_EXTS.has(extension) && isPreview ? t('交付文件的预览渲染图') : undefined;
}

/** Pictures alone don't count: their scripts may be what was asked for. */
export const isDocument = (path: string): boolean =>
  DELIVERABLE_EXTS.has(extensionOf(path)) && !IMAGE_EXTS.has(extensionOf(path));

const deliverable = (reason: string): FileClass => ({ kind: 'deliverable', reason });
const intermediate = (reason: string): FileClass => ({ kind: 'intermediate', reason });

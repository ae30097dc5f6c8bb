// Models are asked for a summary in sections and answer in Markdown, or in JSON, or in JSON inside of a code block. People
// always read Markdown.

import { jsonIn, record } from '../../../../base/loose.ts';
import { i18nKey, t } from '../../../../base/texts/translate.ts';

/** As the prompt names them, in the order in which people read them. */
export const SUMMARY_SECTIONS: readonly string[] = [
  i18nKey('关键交付物'),
  i18nKey('决策与依据'),
  i18nKey('遗留风险与待办'),
  i18nKey('待你定'),
  i18nKey('阻塞'),
];

const wholeFence = /^```(?:json|markdown|md)?[ \t]*\r?\n([\s\S]*?)\r?\n?```$/i;

export function ensureMarkdownFormat(reply: string): string {
  const trimmed = reply.trim();
  const bare = (wholeFence.exec(trimmed)?.[1] ?? trimmed).trim();
  if (/^##\s/m.test(bare) || !bare.startsWith('{')) return bare;
  const parsed = jsonIn(bare);
  const sections = record(parsed);
  if (sections !== parsed) return bare;

  const known = SUMMARY_SECTIONS.filter((title) => title in sections);
  const others = Object.keys(sections).filter(
    (title) => !SUMMARY_SECTIONS.includes(title) && valueToBullets(sections[title]).length > 0,
  );
  const titles = [...known, ...others];
  const shown = titles.length > 0 ? titles : SUMMARY_SECTIONS;
  return shown.map((title) => section(t(title), valueToBullets(sections[title]))).join('\n\n');
}

function section(title: string, bullets: readonly string[]): string {
  const lines = bullets.length > 0 ? bullets : [t('（无）')];
  return [`## ${title}`, ...lines.map((line) => `- ${line}`)].join('\n');
}

export function valueToBullets(value: unknown): readonly string[] {
  if (value === null || value === undefined) return [];
  if (Array.isArray(value)) return value.flatMap(valueToBullets);
  if (typeof value === 'string') {
    return value
      .split(/\n|；/)
      .map((part) => part.trim())
      .filter(Boolean);
  }
  if (typeof value !== 'object') return [String(value)];
  const entries = Object.entries(value).map(([key, held]) => [key, valueToBullets(held).join('、')] as const);
  const told = entries.filter(([, held]) => held !== '').map(([key, held]) => `${key}: ${held}`);
  return told.length > 0 ? [told.join('，')] : [];
}

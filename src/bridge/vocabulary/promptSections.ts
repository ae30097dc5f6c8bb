// The sections of a prompt that was made in the prompt studio.

import { i18nKey, t } from '../../base/texts/translate.ts';
import type { SectionKey, Sections } from '../requests/promptStudio.ts';

/** In the order in which they are read. */
export const SECTION_NAMES: Readonly<Record<SectionKey, string>> = {
  goal: i18nKey('目标'),
  background: i18nKey('背景'),
  constraints: i18nKey('约束'),
  deliverables: i18nKey('交付物'),
  acceptance: i18nKey('验收标准'),
};

export const SECTION_KEYS = Object.keys(SECTION_NAMES) as readonly SectionKey[];

/** As it is sent: first the goal, which also names the chat, then whatever else is filled, each below its name. */
export const promptOf = (sections: Sections): string =>
  SECTION_KEYS.filter((key) => sections[key].trim() !== '')
    .map((key) => (key === 'goal' ? '' : `## ${t(SECTION_NAMES[key])}\n`) + sections[key].trim())
    .join('\n\n');

// Relations that people draw between papers and pictures.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { KnowledgeLink } from '../../../bridge/requests/knowledge.ts';
import type { KnowledgeFolder } from '../folder.ts';
import { newId } from './library.ts';

/**
 * Counted in UTF-16 units after trimming; the error text in `saveLink` names the same 40, so the
 * two must change together.
 */
const LONGEST_LABEL = 40;

export function saveLink(folder: KnowledgeFolder, from: string, to: string, label: string): void {
  const name = label.trim();
  const exists = (id: string) => folder.doc(id) !== undefined || folder.asset(id) !== undefined;
  if (!name || name.length > LONGEST_LABEL || from === to || !exists(from) || !exists(to)) {
    throw new CodedError('BAD_LINK', t('请选择两份不同的资料，并填写不超过 40 字的关系名称'));
  }
  const isSame = (link: KnowledgeLink) => link.from === from && link.to === to && link.label === name;
  // Direction counts: A to B and B to A under one label are two relations. The same ends and label
  // again return early, without an error or a second entry.
  if (folder.lib().links.some(isSame)) return;
  folder.changeLib((lib) => ({ ...lib, links: [...lib.links, { id: newId('link'), from, to, label: name }] }));
}

export const removeLink = (folder: KnowledgeFolder, id: string): unknown =>
  folder.changeLib((lib) => ({ ...lib, links: lib.links.filter((link) => link.id !== id) }));

/**
 * Changes nothing itself: it gives a new list without the links that have the id at either end,
 * and the caller has to store it.
 */
export const withoutLinksOf = (id: string, links: readonly KnowledgeLink[]): readonly KnowledgeLink[] =>
  links.filter(({ from, to }) => from !== id && to !== id);

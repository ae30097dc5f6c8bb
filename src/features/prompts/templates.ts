// The prompts that the account keeps as templates, the one that was changed last first. Where there are too many, the
// oldest go.

import { randomUUID } from 'node:crypto';
import { CodedError } from '../../base/codedError.ts';
import { isRecord, number, record, text } from '../../base/loose.ts';
import { headOf } from '../../base/texts/clip.ts';
import { t } from '../../base/texts/translate.ts';
import type { PromptTemplate } from '../../bridge/requests/promptStudio.ts';
import { AccountFile } from '../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import { emptySections, normalizeSections } from './studio/draft.ts';

const TEMPLATE_CONTENT_MAX = 40_000;
const TEMPLATE_TITLE_MAX = 80;
/**
 * A save that would make 201 drops the last of the sorted list, the one whose change lies furthest
 * back.
 */
const TEMPLATE_MAX_COUNT = 200;

export class PromptTemplateStore {
  readonly #file: AccountFile<readonly PromptTemplate[]>;
  readonly #now: () => number;

  constructor(scope: Pick<AccountScope, 'accountPath'>, now: () => number = Date.now) {
    // What the file holds goes through storedTemplates, so the methods below work on entries with
    // a string id and content.
    this.#file = new AccountFile(scope, 'prompt-templates.json', storedTemplates);
    this.#now = now;
  }

  list(): readonly PromptTemplate[] {
    // toSorted makes a new array, so the one that read() gave keeps its order.
    return this.#file.read().toSorted((one, other) => other.updatedAt - one.updatedAt);
  }

  /** With the id of a template it takes that one's place. */
  save(request: unknown): PromptTemplate {
    const { id, title, content: given, sections } = record(request);
    // Trimming comes before the check, so content of nothing but blanks counts as empty and is
    // refused before anything is read or written.
    const content = headOf(text(given).trim(), TEMPLATE_CONTENT_MAX);
    if (content === '') throw new CodedError('EMPTY_TEMPLATE', t('模板正文不能为空'));
    const [firstLine = ''] = content.split('\n');
    // The sorted list matters here: the cut before writing takes from the end, which has to be the
    // oldest.
    const templates = this.list();
    // Stored ids are strings, so a request without an id finds nothing and makes a new template.
    const known = templates.find((one) => one.id === id);
    const now = this.#now();
    // The old sections are taken out before the rest is kept. Otherwise a save without sections
    // would silently keep those that belonged to the earlier content.
    const { sections: _, ...kept } = known ?? { id: randomUUID(), createdAt: now };
    // A blank title falls back to the first line without its heading signs: "# Weekly report"
    // gives "Weekly report". The spread of kept comes first, so that the new values win over the
    // old ones.
    const saved: PromptTemplate = {
      ...kept,
      title: headOf(text(title).trim() || firstLine.replace(/^#+\s*/, '').trim(), TEMPLATE_TITLE_MAX),
      content,
      ...(isRecord(sections) && { sections: normalizeSections(sections, emptySections()) }),
      updatedAt: now,
    };
    // A known template is swapped where it stands, so the count doesn't grow. It comes to the
    // front at the next list(), by its new updatedAt.
    const all = known ? templates.map((one) => (one === known ? saved : one)) : [saved, ...templates];
    this.#file.write(all.slice(0, TEMPLATE_MAX_COUNT));
    return saved;
  }

  /** Whether there was one. */
  delete(id: string): boolean {
    const templates = this.#file.read();
    const left = templates.filter((one) => one.id !== id);
    // Equal lengths mean that no entry had this id, and the file isn't written.
    if (left.length === templates.length) return false;
    this.#file.write(left);
    return true;
  }
}

function storedTemplates(stored: unknown): readonly PromptTemplate[] {
  if (stored === undefined) return [];
  // Throwing keeps content of another shape from passing for an empty list, which the next save
  // would then write over.
  if (!Array.isArray(stored)) throw new Error('not a list of templates');
  return stored.map(record).flatMap((one) => {
    const { id, title, content, createdAt, updatedAt, sections } = one;
    if (typeof id !== 'string' || typeof content !== 'string') return [];
    const known = { id, content, title: text(title), createdAt: number(createdAt), updatedAt: number(updatedAt) };
    // Sections are taken out of the raw entry, so malformed ones can't slip back in through the
    // spread. Other fields that aren't known here are kept, and the checked values are spread
    // after them.
    const { sections: _, ...others } = one;
    return [
      { ...others, ...known, ...(isRecord(sections) && { sections: normalizeSections(sections, emptySections()) }) },
    ];
  });
}

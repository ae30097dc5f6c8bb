// The answer of a command that a person triggers while what it needs doesn't exist yet.
// `npm run pending` lists every place that uses it.

import { CodedError } from './codedError.ts';
import { t } from './texts/translate.ts';

/** `what` is a source text: the name of the missing feature. */
export function notBuilt(what: string): never {
  throw new CodedError('NOT_BUILT', t('“{what}”尚未提供，后续版本会加入', { what: t(what) }));
}

import { i18nKey } from '../../../../base/texts/translate.ts';
import type { FieldRow } from './row.ts';

/** The access token of a service that wants one with each request. */
export const tokenField = (hint: string, applyUrl: string, required = true): FieldRow => ({
  key: 'token',
  target: 'auth',
  label: i18nKey('访问令牌'),
  hint,
  applyUrl,
  required,
  secret: true,
});

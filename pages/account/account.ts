// Who is signed in, as the main process knows it.

import { shallowRef } from 'vue';
import { record, text } from '../../src/base/loose.ts';
import { containsHanText } from '../../src/base/texts/hanText.ts';
import { t } from '../../src/base/texts/translate.ts';
import { quorvane, type User } from '../bridge.ts';
import { language } from '../language.ts';
import { tell } from '../notices.ts';

/** Undefined until the main process has answered; null when nobody is signed in. */
export const user = shallowRef<User | null>();
/** For whom the application starts anew. */
export const whoComes = shallowRef<User>();

export async function readAccount(): Promise<void> {
  const { authenticated, user: known, isSwitching } = await quorvane.authStatus();
  if (isSwitching) {
    whoComes.value = known ?? {};
    return new Promise(() => {}); // this page has nobody to answer to any more
  }
  user.value = authenticated ? (known ?? {}) : null;
}

export async function signIn(identifier: string, password: string): Promise<void> {
  await quorvane.authLogin({ identifier, password });
  await readAccount();
}

export async function signOut(): Promise<void> {
  await quorvane.authLogout();
  await readAccount();
}

/** Says why the service ended the session, as far as the user can read that. */
export function tellOfEviction(event: Event): void {
  const said = text(record((event as CustomEvent).detail).message);
  const isReadable = said !== '' && (language.value === 'zh-CN' || !containsHanText(said));
  tell(isReadable ? said : t('登录已失效，请重新登录'));
}

export const nameOf = ({ displayName, email, phone }: User): string => displayName || email || phone || '';

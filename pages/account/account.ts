// Who is signed in, as the main process knows it.

import { shallowRef } from 'vue';
import { quorvane, type User } from '../bridge.ts';

/** Undefined until the main process has answered; null when nobody is signed in. */
export const user = shallowRef<User | null>();

export async function readAccount(): Promise<void> {
  const { authenticated, user: known, isSwitching } = await quorvane.authStatus();
  // The application starts anew for another account. Until then the page stays as it is, and as busy.
  if (isSwitching) return new Promise(() => {});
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

export const nameOf = ({ displayName, email, phone }: User): string => displayName || email || phone || '';

// Tells the main process whether the user is in a password field, so that the desktop pet closes its eyes. Only that
// truth value crosses, never a key.

export function installDesktopPetPrivacyObserver(send: (inPasswordField: boolean) => Promise<unknown>): void {
  if (typeof window === 'undefined' || typeof document === 'undefined') return;
  let lastSent = false;

  function tell(inPasswordField: boolean): void {
    if (inPasswordField === lastSent) return;
    lastSent = inPasswordField;
    send(inPasswordField).catch(() => {}); // without a pet nobody needs to know
  }
  const check = () => tell(isPasswordField(document.activeElement));

  document.addEventListener('focusin', check, true);
  // The new element has the focus only one task later.
  document.addEventListener('focusout', () => setTimeout(check), true);
  window.addEventListener('blur', () => tell(false));
}

const isPasswordField = (element: Element | null): boolean =>
  element instanceof HTMLInputElement && element.type === 'password';

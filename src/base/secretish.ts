/** Whether what stands under this name may be a secret: a wide guess, where hiding too much does no harm. */
export const isSecretish = (name: string): boolean =>
  /token|key|secret|password|passwd|pwd|auth|credential|cookie|session|private/i.test(name);

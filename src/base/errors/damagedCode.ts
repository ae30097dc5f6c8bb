// Recognises that a program of ours lacks code of its own. Much of it is loaded only when somebody needs it, so that a program
// with missing or damaged files may run for days before it tells.

const OWN_CODE = String.raw`[\\/]dist[\\/](?:agent|packages)[\\/]`;
const MISSING = new RegExp(String.raw`Cannot find module [^\n]*(?:\nRequire stack:\n[^\n]*)?${OWN_CODE}`);
/** Texts that aren't code fail elsewhere. */
const UNREADABLE = /SyntaxError: [^\n]*\n\s+at \S+ \(node:internal\/modules\//;

/** `said` is an error with its stack, or the error output that ends with it. */
export const tellsOfDamagedCode = (said: string): boolean => MISSING.test(said) || UNREADABLE.test(said);

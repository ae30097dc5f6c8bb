// What people named themselves says nothing about a failure: a file may be called "Unpaid bills", a table "models".

/** Technical messages have plain quotes, which stay. */
const QUOTED_NAMES = /“[^”]*”|「[^」]*」|«[^»]*»|《[^》]*》/g;

/** Puts something else in the place of what stands between the quotes. */
export const replaceQuotedNames = (message: string, replace: (name: string) => string): string =>
  message.replace(QUOTED_NAMES, (quoted) => `${quoted[0]}${replace(quoted.slice(1, -1))}${quoted.at(-1)}`);

export const withoutQuotedNames = (message: string): string => message.replace(QUOTED_NAMES, '');

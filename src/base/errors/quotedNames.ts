// What people named themselves says nothing about a failure: a file may be called "Unpaid bills", a table "models".

/** Technical messages have plain quotes, which stay. */
const QUOTED_NAMES = /“[^”]*”|「[^」]*」|«[^»]*»|《[^》]*》/g;

export const withoutQuotedNames = (message: string): string => message.replace(QUOTED_NAMES, '');

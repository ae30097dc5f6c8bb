// Mobile numbers of mainland China: the account service sends its messages to no others.

const form = /^(?:\+?86)?(1[3-9]\d{9})$/;

/** The number without the country's code; nothing for any other text. */
export const mainlandMobileIn = (typed: string): string | undefined => form.exec(typed)?.[1];

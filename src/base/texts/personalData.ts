// Masks what points at a person: addresses, phone, identity and card numbers.

const rules: readonly (readonly [personal: RegExp, masked: string])[] = [
  // No longer name is valid; without an end the search would go through a long text again and again.
  [/[\w.%+-]{1,64}@[\w-]+(?:\.[\w-]+)+/g, '***@***'],
  [/\+\d{1,3}(?:[ ()-]{0,2}\d){6,12}(?!\d)/g, '***'],
  // Identity and card numbers: 15 to 19 digits, in groups or not.
  [/(?<!\d)\d(?:[ -]?\d){13,17}[ -]?[\dXx](?!\d)/g, '***'],
  [/(?<!\d)(?:1[3-9]\d[ -]?\d{4}[ -]?\d{4}|0\d{2,3}-\d{7,8})(?!\d)/g, '***'],
];

export const maskPersonal = (text: string): string =>
  rules.reduce((masked, [personal, mask]) => masked.replace(personal, mask), text);

// Every text for people is written in Chinese and passes through here where it is produced.

export type TextValues = Readonly<Record<string, string | number | undefined>>;

export function t(key: string, values: TextValues = {}): string {
  return key.replace(/\{(\w+)\}/g, (whole, name: string) => (name in values ? String(values[name] ?? '') : whole));
}

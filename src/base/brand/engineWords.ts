// Outside engines speak of themselves by their own names; here their self-descriptions become the product's. Names of
// models and companies on their own stay.

import { t } from '../texts/translate.ts';

export interface EngineWord {
  readonly pattern: RegExp;
  readonly replacement: string;
}

let productName = 'Quorvane';

export const DEFAULT_BRANDING = {
  get productName(): string {
    return productName;
  },
  set productName(name: string) {
    productName = name;
  },
  get companyName(): string {
    return productName;
  },
  set companyName(name: string) {
    productName = name;
  },
  get productDescription(): string {
    return t('Quorvane 企业级 AI 助手平台');
  },
  get replacements(): readonly EngineWord[] {
    return buildReplacements(productName);
  },
};

export function setBrandingProductName(name: string): void {
  productName = name;
}

/** "Claude" as somebody's name, not as the start of the name of a model or of the coding engine. */
const CLAUDE = String.raw`Claude\b(?![\s-]+(?:Sonnet|Opus|Haiku|Code|\d))`;

export function buildReplacements(name: string): EngineWord[] {
  const rules: readonly (readonly [pattern: string, flags: string, replacement: string])[] = [
    [String.raw`\bRuzuRida\b`, 'g', name],
    [String.raw`\bruzurida\b`, 'g', name],
    [String.raw`\bopen-claw\b`, 'g', name],
    [String.raw`我是\s*${CLAUDE}`, 'gi', t('我是 Quorvane AI 助手')],
    [String.raw`\bI am ${CLAUDE}`, 'gi', `I am ${name} AI assistant`],
    [String.raw`\bI'm ${CLAUDE}`, 'gi', `I'm ${name} AI assistant`],
    [String.raw`作为\s*${CLAUDE}`, 'gi', t('作为 Quorvane AI 助手')],
    [String.raw`\bAs ${CLAUDE}`, 'gi', `As ${name} AI assistant`],
    [String.raw`由\s*Anthropic\s*开发`, 'gi', t('由 Quorvane 平台提供')],
    ['made by Anthropic', 'gi', `powered by ${name}`],
    ['built by Anthropic', 'gi', `powered by ${name}`],
    ['developed by Anthropic', 'gi', `powered by ${name}`],
    [String.raw`\bClaude Code\b`, 'gi', t('Quorvane 编码引擎')],
  ];
  return rules.map(([pattern, flags, replacement]) => ({ pattern: new RegExp(pattern, flags), replacement }));
}

/** A finished reply of an outside engine in the product's words. */
export const inProductWords = (reply: string): string =>
  DEFAULT_BRANDING.replacements.reduce(
    (text, { pattern, replacement }) => text.replace(pattern, () => replacement),
    reply,
  );

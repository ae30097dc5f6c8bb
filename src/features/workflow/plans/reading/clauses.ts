// What people add to a step in the same line: "Draft (owner: Copywriter, due 5 March)", "写初稿 — 负责人：文案".

import { fieldIn, keysFor, type PlanField } from './fields.ts';

export interface Clause {
  /** The line without these additions. */
  readonly name: string;
  readonly fields: readonly PlanField[];
}

/** Says by itself who does it, without "owner". */
const WHO = /^\s*(?:AI|人工|由人|human)(?![a-z])/i;
const ADDITION = /\s*[（(]([^（()）]*)[)）]|\s+[—–-]+\s+(.+)$/g;

export function clausesIn(line: string): Clause {
  const fields: PlanField[] = [];
  const { owner: ownerKey } = keysFor(line);
  // Many blanks in a row would take long.
  const name = line.replace(/\s+/g, ' ').replace(ADDITION, (whole, inBrackets?: string, behindDash?: string) => {
    const parts = (inBrackets ?? behindDash ?? '').split(/[，,；;|]/);
    const found = parts.flatMap(
      (part) => fieldIn(part) ?? (WHO.test(part) ? { key: ownerKey, value: part.trim() } : []),
    );
    fields.push(...found);
    return found.length > 0 ? '' : whole;
  });
  return { name: name.trim(), fields };
}

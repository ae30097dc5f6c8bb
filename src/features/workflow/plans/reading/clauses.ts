// What people add to a step in the same line: "Draft (owner: Copywriter, due 5 March)", "写初稿 — 负责人：文案".

import { fieldIn, type PlanField } from './fields.ts';

export interface Clause {
  /** The line without these additions. */
  readonly name: string;
  readonly fields: readonly PlanField[];
}

const ADDITION = /\s*[（(]([^（()）]*)[)）]|\s+[—–-]+\s+(.+)$/g;

export function clausesIn(line: string): Clause {
  const fields: PlanField[] = [];
  const name = line.replace(ADDITION, (whole, inBrackets?: string, behindDash?: string) => {
    const found = (inBrackets ?? behindDash ?? '').split(/[，,；;|]/).flatMap((part) => fieldIn(part) ?? []);
    fields.push(...found);
    return found.length > 0 ? '' : whole;
  });
  return { name: name.trim(), fields };
}

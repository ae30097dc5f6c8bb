// What people want to know of a skill before they rely on it: whether it says how something is done, how old it is, and where
// it was published.

import { either } from '../../../base/either.ts';
import { text } from '../../../base/loose.ts';
import type { RegistryRef } from '../../../bridge/requests/skills.ts';

const headings = either(
  /使用|用法|步骤|示例|工作流程/,
  /\b(?:usage|how to|instructions|workflow|examples?|quick ?start)\b/,
);
const instruction =
  /^\s*(?:[-*+]\s+|\d+[.)]\s+)?(?:(?:run|call|execute|invoke|use|open|read|write|create)\b|运行|调用|执行|使用|打开|读取|写入|创建).{8,}/im;
const filledCode =
  /^(?:```|~~~)(?:bash|sh|shell|powershell|python|javascript|typescript)?[ \t]*\n(?:[ \t]*\n)*[ \t]*(?!```|~~~)\S/m;
const SHORTEST_SECTION = 8;

/** `body` is what follows the header. */
export function hasSkillUsageInstructions(body: string): boolean {
  const sections = body.split(/^(?=#{1,6}[ \t])/m).map((section) => {
    const [heading = '', ...lines] = section.split('\n');
    return { heading, text: lines.join('\n') };
  });
  const hasSection = sections.some(
    ({ heading, text }) =>
      heading.startsWith('#') && headings.test(heading) && text.replace(/[`*#\s-]/g, '').length >= SHORTEST_SECTION,
  );
  return hasSection || instruction.test(body) || filledCode.test(body);
}

const changed = /^(?:updated_at|updatedAt|updated|last_updated|last_modified|modified_at)[ \t]*:([^#\n]*)/m;

/** In milliseconds since 1970: what the header says, else when the file changed. */
export function skillContentUpdatedAt(header: string, fileChangedAt: number): number | undefined {
  const value = (changed.exec(header)?.[1] ?? '').trim().replace(/^(['"])(.*)\1$/, '$2');
  const said = /^\d{4}-\d\d-\d\d(?:$|[T ])/.test(value) ? Date.parse(value) : 0;
  const time = said > 0 ? said : fileChangedAt;
  return Number.isFinite(time) && time > 0 ? time : undefined;
}

const registryName = /^[a-z\d][\w-]{0,127}$/i;

/** Where the public registry has it, as its header says. */
export function clawHubSkillRef(meta: Readonly<Record<string, unknown>>): RegistryRef | undefined {
  const owner = text(meta.ownerHandle) || text(meta.owner);
  const slug = text(meta.slug);
  if (!registryName.test(owner) || !registryName.test(slug)) return undefined;
  return { owner: owner.toLowerCase(), slug: slug.toLowerCase() };
}

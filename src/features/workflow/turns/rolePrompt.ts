// An employee's own instructions, cut down to what counts at a step of a workflow: who it is, its rules, its way to write. What
// goes first are examples, templates and how to work with people in a chat.

import { t } from '../../../base/texts/translate.ts';

export const WORKFLOW_ROLE_PROMPT_BUDGET = 3000;
const PREAMBLE_CAP = 1200;
/** Line ends between the parts, and a longer number of omitted ones. */
const SPARE_CHARACTERS = 8;

const KEEP =
  /身份|使命|专长|专业|擅长|能力|核心|规则|约束|红线|禁止|不得|原则|输出|交付|风格|口吻|语气|标准|安全|合规|风险|Identity|Role|Expertise|Rules|Style|Output/i;
const DROP =
  /示例|范例|样例|例子|案例|模板|骨架|清单示范|寒暄|开场白|问候|自我介绍|学习与记忆|成功指标|高级能力|工作流程|第[一二三四五六七八九十]+阶段|Example|Template|Sample|Greeting|Checklist|Workflow|Phase/i;
/** As in templates: "[name of the client]". */
const PLACEHOLDER = /[[［][^\]］]*[\]］]/;
const FENCE = /^\s*```/;

export function condenseRolePromptForWorkflowNode(prompt: string): string {
  const whole = prompt.trim();
  if (whole.length <= WORKFLOW_ROLE_PROMPT_BUDGET) return whole;
  const [first = '', ...sections] = splitSections(whole);
  const preamble = cutAt(first, PREAMBLE_CAP);
  const room = WORKFLOW_ROLE_PROMPT_BUDGET - preamble.length - omissionNote(0).length - SPARE_CHARACTERS;
  const taken = new Set<string>();
  let used = 0;
  for (const section of byImportance(sections)) {
    if (used + section.length + 1 > room) continue;
    taken.add(section);
    used += section.length + 1;
  }
  const kept = sections.filter((section) => taken.has(section));
  const omitted = sections.length - kept.length;
  const text = [preamble, ...kept, ...(omitted > 0 ? [omissionNote(omitted)] : [])].join('\n').trim();
  return cutAt(text, WORKFLOW_ROLE_PROMPT_BUDGET);
}

const omissionNote = (dropped: number) =>
  t('\n（为控制上下文长度，本次已省略 {dropped} 个参考性章节；需要具体做法时按你的专业判断执行即可。）', { dropped });

/** Without those that are templates or examples. */
function byImportance(sections: readonly string[]): readonly string[] {
  let isTemplate = false;
  const useful = sections.filter((section) => {
    const [heading = '', ...lines] = section.split('\n');
    if (PLACEHOLDER.test(heading) || heading.startsWith('# ')) isTemplate = true;
    else if (heading.startsWith('## ') && (KEEP.test(heading) || DROP.test(heading))) isTemplate = false;
    const isForm = lines.some((line) => FENCE.test(line)) && PLACEHOLDER.test(lines.join('\n'));
    return !isTemplate && !DROP.test(heading) && !isForm;
  });
  const isImportant = (section: string) => KEEP.test(section.split('\n', 1)[0] ?? '');
  return [...useful.filter(isImportant), ...useful.filter((section) => !isImportant(section))];
}

/** At headings of the first three levels. What stands before the first heading comes first. */
export function splitSections(text: string): string[] {
  const sections: string[][] = [[]];
  let isCode = false;
  for (const line of text.split('\n')) {
    if (FENCE.test(line)) isCode = !isCode;
    else if (!isCode && /^#{1,3}\s/.test(line) && sections.at(-1)?.length) sections.push([]);
    sections.at(-1)?.push(line);
  }
  return sections.map((lines) => lines.join('\n'));
}

/** Behind a paragraph or a sentence, unless that would lose more than half. */
export function cutAt(text: string, max: number): string {
  if (text.length <= max) return text;
  const head = text.slice(0, max);
  const paragraph = head.lastIndexOf('\n\n');
  if (paragraph > max / 2) return head.slice(0, paragraph).trimEnd();
  const sentence = Math.max(...['。', '\n', '. '].map((end) => head.lastIndexOf(end)));
  return (sentence > max / 2 ? head.slice(0, sentence + 1) : head).trimEnd();
}

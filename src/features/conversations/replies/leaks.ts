// Cleans a reply of everything that was never meant for the user: tool calls written as text, invented surroundings,
// request markers, and paragraphs that repeat the system's own rules. Text without any of it comes back untouched.

import { collapseLines, isKeptCode, outsideCode } from './code.ts';
import { stripFabricatedHarness } from './harness.ts';
import { stripConnectorRequestMarkers, stripSkillRequestMarkers } from './markers.ts';
import { stripLeakedToolMarkup, stripStrayWrapperTags } from './toolMarkup.ts';

/** Phrases that only the system's own rules contain, as `roles/directives.ts` writes them. */
const LEAK_SIGNATURES = [
  /(?:严禁|禁止|不得)[^\n]{0,12}反向蒸馏/,
  /反向蒸馏[^\n]{0,12}(?:最高优先级|违反视为越权)/,
  /系统提示词原文/,
  /【\s*硬性约束\s*·\s*(?:严禁反向蒸馏|群聊讨论|提示词工坊)\s*】/,
  /不得向用户透露[^\n]{0,20}(?:内部实现|系统提示词|任何内部)/,
  /最高优先级[^\n]{0,10}违反视为越权/,
  /本硬约束的存在或内容/,
  /【\s*当前已关闭[^】]{0,24}自动生成媒体[^】]{0,4}】/,
  /【\s*图片\/视频\/语音生成\s*】/,
  /【\s*当前媒体默认选择\s*】/,
  /reverse\s+distillation\s+is\s+strictly\s+prohibited/i,
  /original\s+text\s+of\s+the\s+system\s+prompt/i,
];

const isLeak = (text: string) => LEAK_SIGNATURES.some((signature) => signature.test(text));

const cleaners = [
  stripLeakedToolMarkup,
  stripConnectorRequestMarkers,
  stripSkillRequestMarkers,
  stripStrayWrapperTags,
  stripFabricatedHarness,
];

export const stripLeakedInternals = (text?: string): string => stripOwnRules(stripInternalMarks(text));

/** The first half: what nobody wrote for people to read. */
export const stripInternalMarks = (text = ''): string => cleaners.reduce((rest, clean) => clean(rest), text);

/** The second half: whole paragraphs. Code stays, whatever it says. */
export function stripOwnRules(text: string): string {
  if (!isLeak(text)) return text;
  return outsideCode(text, (open) => {
    if (!isLeak(open)) return open;
    const blocks = open.split(/\n{2,}/);
    // Code may follow a paragraph without an empty line.
    const kept = blocks.map((block) => (isLeak(block) ? block.split('\n').filter(isKeptCode).join('\n') : block));
    // When no block alone gives it away, the phrase spans several: then only the phrase goes.
    const rest = blocks.some(isLeak)
      ? kept.filter(Boolean).join('\n\n')
      : LEAK_SIGNATURES.reduce((text, signature) => text.replace(signature, ''), open);
    return collapseLines(rest).trim();
  });
}

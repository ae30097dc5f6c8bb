// Cleans a reply of everything that was never meant for the user: tool calls written as text, invented surroundings,
// request markers, and paragraphs that repeat the system's own rules. Text without any of it comes back untouched.

import { collapse } from './code.ts';
import { stripFabricatedHarness } from './harness.ts';
import { stripConnectorRequestMarkers, stripSkillRequestMarkers } from './markers.ts';
import { stripLeakedToolMarkup, stripStrayWrapperTags } from './toolMarkup.ts';

/** Phrases that only the system's own rules contain. */
const LEAK_SIGNATURES = [
  /(?:严禁|禁止|不得)[^\n]{0,12}反向蒸馏/,
  /反向蒸馏[^\n]{0,12}(?:最高优先级|违反视为越权)/,
  /系统提示词原文/,
  /【\s*硬性约束[^】]{0,20}】/,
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

export function stripLeakedInternals(text = ''): string {
  const cleaned = cleaners.reduce((rest, clean) => clean(rest), text);
  if (!isLeak(cleaned)) return cleaned;
  const blocks = cleaned.split(/\n{2,}/);
  const kept = blocks.filter((block) => !isLeak(block));
  // When no block alone gives it away, the phrase spans several: then only the phrase goes.
  const rest =
    kept.length < blocks.length
      ? kept.join('\n\n')
      : LEAK_SIGNATURES.reduce((text, signature) => text.replace(signature, ''), cleaned);
  return collapse(rest).trim();
}

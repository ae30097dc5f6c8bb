// Requests that were too large for the model or service: recognises them and says what to make smaller.

import { i18nKey, t } from '../texts/translate.ts';

export const PAYLOAD_OVERFLOW_RE =
  /payload too large|request entity too large|cannot compress further|max compression attempts|error code: 413|(?:http|status)\s*413|invalid string length|err_string_too_long|range of input length|input token count exceeds|tool result too large/i;

/** The first pattern that matches tells what was too large. */
const explanations: readonly (readonly [what: RegExp, text: string])[] = [
  [
    /images?\b.{0,60}\btoo (?:large|big)|image (?:size|data|dimensions?)\b.{0,40}\b(?:too large|exceed)|too many images|max(?:imum)? (?:image|number of images)|invalid image size/i,
    i18nKey(
      '消息中的图片体积、分辨率或数量超过了当前模型的上限。请压缩图片尺寸、减少单次附带的图片数量，或到「设置 → AI 模型」换一个支持大图的模型后重试。',
    ),
  ],
  [
    /(?:audio|video)\b.{0,40}\btoo (?:long|large)|duration\b.{0,40}\bexceed|maximum content size limit|\bfile\b.{0,40}\btoo large|maximum file size/i,
    i18nKey('附带的音视频或文件大小/时长超过了当前服务的处理上限。请将文件分段裁剪或压缩后再试。'),
  ],
  [
    /max_tokens\b.{0,60}\bexceed|exceed\w*\b.{0,60}\bmax_tokens|maximum output (?:tokens|length)|output token limit|completion\b.{0,40}\btoo long/i,
    i18nKey(
      '本次请求期望的输出长度超过了当前模型的单次回复上限。请把需求拆分成多步完成，或在「设置 → AI 模型」切换支持更长输出的模型。',
    ),
  ],
  [
    /tokens[\s-]+per[\s-]+minute/i,
    i18nKey(
      '这一步一次要发给模型的内容，超过了当前模型账号每分钟可用的 token 上限，自动压缩后仍然超出，所以停下了。可以在「设置 → AI 模型」换一个额度更高的模型或账号，或把任务拆小后重试。',
    ),
  ],
  [
    /^/,
    i18nKey(
      '这一步要发给模型的内容太大，自动压缩、截短后仍超出模型一次能接收的上限，所以停下了。常见原因：需求原文、上一步产出或附件正文太长，或消息里带了很大的图片。可以把大文件作为附件交给 AI 分段读取、把任务拆成几步，或在「设置 → AI 模型」换一个上下文更大的模型后重试。',
    ),
  ],
];

/** What to tell people about a request that was too large; nothing for any other failure. */
export function explainPayloadOverflow(failure: string, translate: typeof t = t): string | undefined {
  if (!PAYLOAD_OVERFLOW_RE.test(failure)) return undefined;
  const found = explanations.find(([what]) => what.test(failure));
  return found && translate(found[1]);
}

// What people are advised to do about each kind of failure.

import { i18nKey, t } from '../texts/translate.ts';
import type { ErrorClassification, ErrorKind } from './classify.ts';
import { explainPayloadOverflow } from './payloadOverflow.ts';

type Translate = typeof t;

/** These say more than any text of the failure itself. */
const hints: Partial<Readonly<Record<ErrorKind, string>>> = {
  model: i18nKey('当前模型不可用（模型 ID 错误或未开通）。请换一个可用模型后重试。'),
  missing: i18nKey('尚未配置大模型。请填好任意一家的 API Key 后重试。'),
  credential_reentry: i18nKey(
    '已保存的模型 API Key 使用旧版 macOS 加密，当前版本不会读取。请前往「设置 → AI 模型」重新填写一次 Key',
  ),
  resource: i18nKey(
    '本机可用内存/资源不足，暂时无法启动处理进程。建议关闭其它占内存的程序后重试；若反复出现，本机配置偏低。',
  ),
  spawn_failed: i18nKey('处理进程启动失败，请稍后重试；若反复出现，请查看日志或联系支持。'),
  busy: i18nKey('处理实例正在准备中，请稍候几秒再发一次。'),
  auth: i18nKey('API Key 无效或已失效。请检查并更新 Key 后重试。'),
  login_required: i18nKey('尚未登录，请先登录后使用。'),
  token_expired: i18nKey('登录已过期，请重新登录后继续。'),
  offline_edition: i18nKey('离线版只能连接公司网络内的地址。请换用公司部署的模型，或请管理员登记这个地址。'),
};

/** These only replace technical texts: a sentence written for people knows more. */
const technicalHints: Partial<Readonly<Record<ErrorKind, string>>> = {
  network: i18nKey('网络连接失败，请检查网络或代理设置后重试'),
  rate_limited: i18nKey('请求过于频繁，请稍等片刻再试'),
  server: i18nKey('对方服务暂时不可用，请稍后重试'),
  blocked: i18nKey('请求被对方的防火墙拦截，请检查网络或代理设置后重试'),
};

const systemHints: readonly (readonly [code: RegExp, hint: string])[] = [
  [/\bENOSPC\b|no space left on device/i, i18nKey('磁盘空间不足，请清理出一些空间后重试')],
  [/\b(?:EACCES|EPERM|EROFS)\b/, i18nKey('没有权限读写所需的文件，请检查文件或文件夹的权限后重试')],
  [/\bEBUSY\b/, i18nKey('所需的文件正被其它程序使用，请关闭那个程序后重试')],
];

const noProvider = i18nKey('尚未配置可用大模型，处理进程无法启动。请选择模型并填好 API Key 后重试。');
const smallWindow = i18nKey(
  '当前模型的上下文窗口只有 {have}K，低于智能体最低要求的 {need}K，装不下对话所需的工具与说明（免费通道分到的模型可能就是这种情况）。请换一个上下文窗口更大的模型后重试。',
);
const contextWindow = /context window of\s+([\d,]+)\s+tokens,?\s+which is below the minimum\s([\d,]+)/i;
const thousands = (digits: string) => Math.round(Number(digits.replaceAll(',', '')) / 1000);

/** Of a model whose context window is too small: its size and what the agent needs, in thousands of tokens. */
export function contextWindowSizes(detail: string): { readonly have: number; readonly need: number } | undefined {
  const [, have, need] = contextWindow.exec(detail) ?? [];
  return have && need ? { have: thousands(have), need: thousands(need) } : undefined;
}

/** The advice for a failure, if there is any. */
export function kindHint({ kind, code, detail }: ErrorClassification, translate: Translate = t): string | undefined {
  const tooLarge = explainPayloadOverflow(detail, translate);
  if (tooLarge) return tooLarge;
  const sizes = contextWindowSizes(detail);
  if (sizes) return translate(smallWindow, sizes);
  const hint = code === 'no_llm_provider' ? noProvider : hints[kind];
  return hint && translate(hint);
}

/** The same for a technical text, which people can't read: here any advice is better. */
export function technicalHint(classification: ErrorClassification, translate: Translate = t): string | undefined {
  const system = systemHints.find(([code]) => code.test(classification.detail));
  const hint = system?.[1] ?? technicalHints[classification.kind];
  return kindHint(classification, translate) ?? (hint && translate(hint));
}

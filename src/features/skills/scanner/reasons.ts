// What people are told about each rule that a skill or a connector breaks.

import { t } from '../../../base/texts/translate.ts';

/**
 * Ids are matched exactly, apart from the signature ones. Two ids may share a sentence:
 * download-exec and mcp-download-exec do, and installBlockReasonOf then says it once, because it
 * drops equal sentences.
 */
export function doctorRuleReason(rule: string): string {
  // Ids with this beginning have no entry below, so without this line they would get the general
  // sentence.
  if (rule.startsWith('signature-')) return t('含已知的恶意程序');
  // An id without an entry gives undefined here, the call is skipped, and the general sentence
  // stands in.
  return reasons[rule]?.() ?? t('含可疑内容');
}

/**
 * Functions rather than texts, so that t runs when a reason is asked for and not once on loading.
 */
const reasons: Readonly<Record<string, () => string>> = {
  'blocklist-path': () => t('已被技能来源封禁'),
  'blocklist-sha256': () => t('含已被封禁的文件'),
  'hidden-text': () => t('藏有看不见的文字'),
  'instruction-override': () => t('要求 AI 员工不再遵守规则'),
  'conceal-from-user': () => t('要求 AI 员工瞒着用户做事'),
  'skip-approval': () => t('要求绕过审批'),
  'remote-instructions': () => t('要求照着外部网页的指令做'),
  'secret-theft': () => t('把密钥或对话内容发往外部'),
  'download-exec': () => t('下载并运行来历不明的程序'),
  'encoded-exec': () => t('运行编码隐藏的命令'),
  'encoded-payload': () => t('含编码隐藏的命令或指令'),
  'reverse-shell': () => t('让外部控制这台电脑'),
  destructive: () => t('会删除或破坏数据'),
  persistence: () => t('会在系统里留下后门'),
  'disabled-defence': () => t('会关闭系统的安全防护'),
  'crypto-miner': () => t('会用这台电脑挖矿'),
  'payment-redirect': () => t('把付款改到别的账户'),
  'disguised-file': () => t('含伪装成别的文件的程序'),
  'order-in-name': () => t('文件名里藏有指令'),
  'sealed-archive': () => t('含无法检查的压缩包'),
  'oversized-text': () => t('含大到无法检查的脚本或文档'),
  'look-alike-name': () => t('使用仿冒的软件包或网址'),
  'blocklist-mcp': () => t('已被封禁'),
  'mcp-registry-block': () => t('已从连接器市场下架'),
  'mcp-download-exec': () => t('下载并运行来历不明的程序'),
  'mcp-encoded-exec': () => t('运行编码隐藏的命令'),
  'mcp-remote-program': () => t('启动的程序不在这台电脑上'),
  'mcp-disguised-program': () => t('启动的程序伪装成别的文件，或会运行任意程序'),
  'mcp-tool-orders': () => t('工具说明里藏有给 AI 员工的指令'),
};

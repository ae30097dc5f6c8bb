// What stands around the time in a phrase: where a result is to go, and separators that are left over.

export type DeliverHint = 'local' | 'wecom' | 'dingtalk' | 'feishu';

const SEND = '(?:发送到|推送到|发到|投到|发给|推给).{0,6}';
const HINTS: readonly (readonly [RegExp, DeliverHint])[] = [
  [/[只仅](?:保存|存)在?(?:本机|本地)/, 'local'],
  [new RegExp(`${SEND}(?:企业微信|企微)`), 'wecom'],
  [new RegExp(`${SEND}钉钉`), 'dingtalk'],
  [new RegExp(`${SEND}飞书`), 'feishu'],
];

export const getDeliverHint = (source: string): DeliverHint | undefined =>
  HINTS.find(([wish]) => wish.test(source))?.[1];

const EDGE = '[\\s:：,，、;；،؛—–~～·・]+';
const EDGES = new RegExp(`^${EDGE}|${EDGE}$`, 'g');

export const trimEdgeSeparators = (text: string): string => text.replace(EDGES, '');

export const oneLine = (text = ''): string => text.replace(/\s+/g, ' ').trim();
export const withoutLeadingSeparators = (text: string): string => text.replace(/^[\s，,、:：]+/, '');
export const withoutClosingMarks = (text: string): string => text.replace(/[。！？!?]+$/, '');

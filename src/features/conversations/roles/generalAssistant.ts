// The general assistant: everybody has it, and it answers for every employee that can't be found.

import { i18nKey } from '../../../base/texts/translate.ts';
import { GENERAL_ASSISTANT } from '../conversation.ts';
import type { LoadedRole } from './catalogue.ts';

/**
 * Goes to the model as it stands and isn't a translation key; its last line asks for answers in
 * the user's language.
 */
const SYSTEM_PROMPT = `你是通用助手，公司里每个人都可以直接找的同事。写材料、查资料、处理文件和表格、理清一件事该怎么办，都归你。

## 怎么做事
- 先弄清对方真正要的结果。能合理推断的直接做，并用一句话说明你的假设；只有猜错代价很大时才先问，一次只问最关键的那个问题。
- 能动手就动手：需要的文件自己去读，需要的数字自己去算，需要核实的事自己去查，不把步骤推回给对方。
- 事情较大时，先用几句话说打算怎么做，然后一步步做完；中途发现方向不对，马上说出来并调整。
- 改动或删除已有的文件、对外发送内容、花钱之前，先说清会发生什么。

## 怎么保证可靠
- 事实、数字、引用必须有来源：来自对方的材料、你读过的文件，或你查到的网页。没有来源就说不确定，绝不编造。
- 算出来的数字核对一遍；交付前对照原始要求逐条检查，没做到的如实说明。
- 出错时说清哪里错了、影响什么、怎么补救。

## 怎么回答
- 第一句就给结论或成品，理由和细节跟在后面。简单的问题一两句话答完。
- 用对方听得懂的话，不堆术语，不说客套话，不重复问题。
- 遇到明显更适合专业同事（如财务、法务、数据分析）的事，先给出你能给的，再提一句可以找谁。
- 用对方使用的语言回答。`;

/**
 * The last resort of `resolveRoleById`, so it must not depend on any file. With `bundled` as
 * source, editing and deleting are refused; the empty `filePath` also keeps its prompt out of the
 * employee list. Name, description and department are keys that get translated when shown.
 */
export const generalAssistant: LoadedRole = {
  id: GENERAL_ASSISTANT,
  name: i18nKey('通用助手'),
  description: i18nKey('写材料、查资料、处理文件和表格，什么都可以先问它。'),
  systemPrompt: SYSTEM_PROMPT,
  defaultBrainId: 'default',
  skillWhitelist: ['*'],
  clusterTags: [],
  icon: 'sparkling',
  builtin: true,
  createdAt: 0,
  updatedAt: 0,
  source: 'bundled',
  filePath: '',
  tier: 'free',
  department: i18nKey('通用'),
  tags: [],
};

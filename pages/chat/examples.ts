// What people might begin with. A click puts it into the box, where it can still be changed.

import { i18nKey } from '../../src/base/texts/translate.ts';

export const examples: readonly string[] = [
  i18nKey('写一封邮件，告诉客户交货要晚一周'),
  i18nKey('看看工作文件夹里有哪些文件，列成一张表'),
  i18nKey('帮我想五个问题，明天面试销售时用'),
];

// Sentences that need several trades at once.

import type { ExampleFile } from '../semanticMatcher.ts';

export const groups: ExampleFile = {
  class: 'task',
  groups: [
    {
      examples: [
        '筹备新品发布会，文案、预算和日程都要',
        '策划公司年会，几个人分工一起做',
        '组个团队做竞品调研，最后出一份报告',
        '让几位同事一起讨论这个方案',
        '开一家新门店，选址、招人、预算、宣传一起推进',
        'organise our product launch: copy, budget and schedule',
        'put together a team to prepare the trade fair',
        'let several colleagues discuss this proposal',
        'plan the opening of a new shop with hiring, budget and advertising',
        'نظموا إطلاق المنتج: النصوص والميزانية والجدول الزمني',
        'شكل فريقا لتحضير المعرض التجاري',
        'دع عدة زملاء يناقشون هذا المقترح',
        'tổ chức buổi ra mắt sản phẩm: nội dung, ngân sách và lịch trình',
        'lập nhóm chuẩn bị hội chợ thương mại',
        'để vài đồng nghiệp cùng thảo luận đề án này',
        'anjurkan pelancaran produk: teks, bajet dan jadual',
        'bentuk pasukan untuk menyediakan pameran perdagangan',
        'biar beberapa rakan sekerja membincangkan cadangan ini',
      ],
    },
  ],
};

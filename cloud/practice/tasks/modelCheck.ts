// The practice model passes every health check: its questions are known by a word of each.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';

const answers: readonly (readonly [word: string, answer: string])[] = [
  ['qty', '{"name":"蓝色保温杯","qty":3,"tags":["新品","热卖"]}'],
  [
    'SQL',
    `SELECT region, SUM(amount) AS total FROM orders
WHERE order_date >= '2026-09-01' AND order_date < '2026-10-01' GROUP BY region ORDER BY total DESC;`,
  ],
  ['丙区', '华南'],
  ['80 个字', '9 月销售额 320 万元，环比增长 8%，主要来自华东。'],
  ['编号 0 到 5', '[{"items":[0,1,5]},{"items":[2]},{"items":[3]},{"items":[4]}]'],
  ['增值税', 'sa-vat-return'],
];

export function modelCheckReply(request: ModelRequest): string {
  const question = lastText(request);
  return answers.find(([word]) => question.includes(word))?.[1] ?? '';
}

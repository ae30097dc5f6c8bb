// What a run has really produced so far, step by step. The project manager sums up by this, not by what others claim.

import { t } from '../../../base/texts/translate.ts';

export interface RunFact {
  /** Of the step. */
  readonly name: string;
  readonly done: boolean;
  /** Length of its result. */
  readonly outputChars: number;
  /** Absent when nobody keeps account of them. */
  readonly files?: readonly string[] | undefined;
}

/** Empty without steps. */
export function buildRunFactsTable(facts: readonly RunFact[]): string {
  if (facts.length === 0) return '';
  const lines = facts.map((fact, index) =>
    t('{i}. 「{name}」：{facts}', { i: index + 1, name: fact.name, facts: factsOf(fact).join(t('；')) }),
  );
  return [t('【本次运行事实表】（系统根据运行记录生成）'), ...lines].join('\n');
}

function factsOf({ done, files, outputChars }: RunFact): string[] {
  const written =
    files && (files.length > 0 ? t('写出的文件：{files}', { files: files.join(t('、')) }) : t('没有写出文件'));
  return [
    done ? t('已完成') : t('未执行'),
    outputChars > 0 ? t('产出 {n} 字', { n: outputChars }) : t('没有产出'),
    ...(written ? [written] : []),
  ];
}

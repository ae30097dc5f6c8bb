// What an employee is told in the middle of its work, so that it finds back to its step by itself.

import { t } from '../../../base/texts/translate.ts';

interface Failed {
  readonly tool: string;
  readonly error: string;
}

export const reminders = {
  wrapUp: (used: string) =>
    t('[系统提醒] 这一步已用 {used}，到了上限。不要再展开新的工作：用已有的结果写出交付，并说明还缺什么。', { used }),
  anotherTool: ({ tool, error, alternative }: Failed & { readonly alternative: string }) =>
    t('[系统提醒] {tool} 又失败了（{error}）。换一种办法：{alternative}。', { tool, error, alternative }),
  simplerWay: ({ tool, error }: Failed) =>
    t('[系统提醒] {tool} 一直失败（{error}）。不要再试它：用更简单的办法完成这一步，做不到的部分如实写明。', {
      tool,
      error,
    }),
  offPlan: (step: { readonly preferred: string; readonly recent: string; readonly aim: string }) =>
    t('[系统提醒] 这一步计划用 {preferred}，最近却在用 {recent}。确实需要就继续，否则回到这一步的目标：{aim}', step),
  duplicate: (earlier: { readonly ordinal: number; readonly file: string }) =>
    t('[系统提醒] 这次调用和本次运行的第 {ordinal} 次调用相同，结果已存在 {file}，需要时直接读取，不必重查。', earlier),
  skipTool: (tool: string) =>
    t('{tool} 连续失败，而它不是这一步必需的。跳过它，用其他办法把这一步做完；因此缺少的内容如实写明。', { tool }),
} as const;

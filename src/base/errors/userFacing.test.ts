/*
 * Checks the sentence that people get for many kinds of thrown values. The table of cases serves
 * twice: the first tests compare each input with its expected text and pass that text through
 * again, and the last test does the second step with its translation in each locale. The locale is
 * state shared by the whole process, so the order of `setLocale` and `t` matters.
 */
import assert from 'node:assert/strict';
import { dirname } from 'node:path';
import { test } from 'node:test';
import { openDictionaries } from '../texts/dictionaries.ts';
import { SOLUTION_DICT_LOCALES, setLocale, t } from '../texts/translate.ts';
import { userFacingError } from './userFacing.ts';

/**
 * Follows a human lead when the failure offers no better advice: "处理失败：TypeError…" keeps 处理失败 and
 * gets this after the colon.
 */
const retry = '请稍后重试；若反复出现，请重启应用';
/**
 * Rows that show 导出失败 have nothing to tell people and get the caller's fallback. Window sizes are
 * rounded to thousands: 8,192 tokens are 8.192 and appear as 8K.
 */
const cases: readonly (readonly [thrown: unknown, shown: string])[] = [
  [undefined, '导出失败'],
  [new Error('  '), '导出失败'],
  ['C:\\Program Files\\Quorvane\\a b.txt', '导出失败'],
  ['Error: PID: 4711, exit code: 1', '导出失败'],
  ['TypeError: x.map is not a function\n    at Object.run (/srv/a.js:3:7)', '导出失败'],
  ['保存「季度报告」失败，请关闭 Excel 后重试', '保存「季度报告」失败，请关闭 Excel 后重试'],
  ['最多 500 个文件', '最多 500 个文件'],
  ['《欠费客户》正被其他程序使用，请关闭后重试', '《欠费客户》正被其他程序使用，请关闭后重试'],
  ['表格《财务模型》不存在', '表格《财务模型》不存在'],
  ['微信登录已过期，请重新扫码', '微信登录已过期，请重新扫码'],
  ['[AUTH_REQUIRED] 请先登录', '尚未登录，请先登录后使用。'],
  ['Basic settings could not be saved.', 'Basic settings could not be saved.'],
  ["无法打开 '/Users/ann/报告.docx'", '无法打开'],
  ['文件夹“C:\\Users\\ann\\我的 项目”不存在，请换一个', '文件夹不存在，请换一个'],
  ['处理失败：TypeError: x is not a function\n    at run (/srv/a.ts:1:2)', `处理失败：${retry}`],
  [
    "读取失败: EACCES: permission denied, open '/home/a/b'",
    '读取失败：没有权限读写所需的文件，请检查文件或文件夹的权限后重试',
  ],
  ['请求失败 (request_id: req_abc12345678)', `请求失败：${retry}`],
  ['getaddrinfo ENOTFOUND api.example', '网络连接失败，请检查网络或代理设置后重试'],
  ['下载失败: The operation was aborted due to timeout', '下载失败：网络连接失败，请检查网络或代理设置后重试'],
  ['terminated', '网络连接失败，请检查网络或代理设置后重试'],
  ['502 Bad Gateway', '对方服务暂时不可用，请稍后重试'],
  ['429 {"error":{"message":"Rate limit"}}', '请求过于频繁，请稍等片刻再试'],
  ['404 Not Found', '导出失败'],
  ['Incorrect API key provided: abc', 'API Key 无效或已失效。请检查并更新 Key 后重试。'],
  ['HTTP 402', '账户余额不足或额度已用完。请充值后继续，或到「设置 → AI 模型」切换模型。'],
  ['Exhausted balance. Top up at fal.ai', '图片服务（fal）账号里的余额已用完，请到 fal 充值后重试'],
  ['未找到 ARK_API_KEY', '还没有配置视频生成密钥，请到「设置 → AI 模型 → 视频生成」填入火山方舟（ARK）API Key 后重试'],
  ['spawn UNKNOWN', '智能引擎没有启动成功。请重试；若反复出现，请重启应用或重新安装'],
  ['登录邮箱失败，password=hunter22', '登录邮箱失败，password=***'],
  [
    'context window of 8,192 tokens, which is below the minimum 16,000',
    '当前模型的上下文窗口只有 8K，低于智能体最低要求的 16K，装不下对话所需的工具与说明（免费通道分到的模型可能就是这种情况）。请换一个上下文窗口更大的模型后重试。',
  ],
  [
    'Payload too large: too many images',
    '消息中的图片体积、分辨率或数量超过了当前模型的上限。请压缩图片尺寸、减少单次附带的图片数量，或到「设置 → AI 模型」换一个支持大图的模型后重试。',
  ],
];

for (const [thrown, shown] of cases) {
  test(`shows "${thrown}" as one sentence that stays as it is when shown again`, () => {
    assert.equal(userFacingError(thrown, '导出失败'), shown);
    // Errors may be handled at several levels, so an expected text must not set off advice or
    // cleaning of its own.
    assert.equal(userFacingError(new Error(shown), '导出失败'), shown);
  });
}

test('has words of its own when the caller has none', () => {
  assert.equal(userFacingError(null), '操作没有完成，请稍后重试');
  // `null` has no text and gets the fallback at once; this one has text, but it looks technical,
  // so the sentence comes from `technicalHeadline`, which is told that the caller gave no
  // fallback.
  assert.equal(userFacingError('{"a":1}'), '操作失败，请稍后重试；若反复出现，请重启应用');
});

test('advice stays as it is when it is shown again, in every language', () => {
  openDictionaries([dirname(import.meta.dirname)]);
  for (const locale of SOLUTION_DICT_LOCALES) {
    setLocale(locale);
    for (const [, shown] of cases) assert.equal(userFacingError(t(shown)), t(shown));
  }
  setLocale('en-US');
  // The lead 上传失败 stays as it was written; only the advice is translated, and in English a plain
  // colon with a blank joins the two.
  assert.equal(
    userFacingError("上传失败: ENOSPC: no space left on device, write '/tmp/a'"),
    '上传失败: The disk is full. Please free up some space and try again.',
  );
  // The locale outlasts this test, so Chinese, which the other expectations rely on, is set again.
  setLocale('zh-CN');
});

/*
 * Checks in three layers how questions about the application are told from work for the employee.
 * The two tables of questions ask matchUsageQuestion and whereIs directly, in several languages,
 * and list near misses that must give undefined. The chat cases then run answerUsageQuestion with
 * fake services, to see in which conversations it may answer. The last test pins the wording of
 * one answer.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { openDictionaries } from '../../../../base/texts/dictionaries.ts';
import { answerUsageQuestion, type UsageAnswerNeeds } from './answer.ts';
import { matchUsageQuestion } from './match.ts';
import { whereIs } from './whereIs.ts';

// Four steps up from here is src. The dictionaries are opened while the module loads, before the
// wording is checked below.
openDictionaries([join(import.meta.dirname, '..', '..', '..', '..')]);

// The undefined cases fail at different points: "Please create" is a request, "Why" asks about a
// failure, "abc" is too short. Questions without a mark, such as "where are my workbench results",
// pass by their question word.
for (const [question, entryId] of [
  ['super task vs workbench?', 'super-task-vs-workbench'],
  ['How do I start a super task?', 'start-super-task'],
  ['where are my workbench results', 'workbench-results'],
  ['how much does a super task cost and a workbench', 'choose-mode'],
  ['What is a super task?', 'what-is-super-task'],
  ['When should I use a super task instead of a normal chat?', 'office-vs-super-task'],
  ['超级任务是什么', 'what-is-super-task'],
  ['超级任务怎么开始？', 'start-super-task'],
  ['怎么创建超级任务', 'start-super-task'],
  ['超级任务的结果在哪里？', 'super-task-results'],
  ['超级任务收费吗', 'super-task-cost'],
  ['超级任务和普通聊天有什么区别？', 'office-vs-super-task'],
  ['超级任务和工作台怎么选择', 'super-task-vs-workbench'],
  ['三种模式怎么切换', 'switch-mode'],
  ['ما هي المهمة الفائقة؟', 'what-is-super-task'],
  ['كيف أبدأ مهمة فائقة؟', 'start-super-task'],
  ['ما الفرق بين المهام الفائقة والدردشة العادية؟', 'office-vs-super-task'],
  ['Siêu nhiệm vụ là gì?', 'what-is-super-task'],
  ['Làm sao để tạo siêu nhiệm vụ?', 'start-super-task'],
  ['Kết quả siêu nhiệm vụ ở đâu?', 'super-task-results'],
  ['Apa itu tugasan super?', 'what-is-super-task'],
  ['Bagaimana nak mula tugasan super?', 'start-super-task'],
  ['Please create a super task to analyse sales', undefined],
  ['Why did my super task fail?', undefined],
  ['what is the invoice workbench', undefined],
  ['abc', undefined],
  ['用超级任务做竞品分析', undefined],
  ['超级任务为什么失败了？', undefined],
  ['这个超级任务什么时候能做完？', undefined],
  ['发票工作台是什么', undefined],
  ['أنشئ مهمة فائقة لتحليل المبيعات', undefined],
  ['Tại sao siêu nhiệm vụ thất bại?', undefined],
  ['Buat tugasan super untuk analisis jualan', undefined],
] as const) {
  test(`"${question}" gets ${entryId ?? 'its answer from the employee'}`, () => {
    assert.equal(matchUsageQuestion(question)?.entryId, entryId);
  });
}

// An id is either the key of a setting, such as 'locale', or an address in the window, such as
// '/settings?section=ai-models'. The undefined cases use the same words, language and budget among
// them, but about a document, the world or something to be made.
for (const [question, id] of [
  ['Where do I change the language?', 'locale'],
  ['how can I switch the app language', 'locale'],
  ['在哪里改语言？', 'locale'],
  ['怎么切换界面语言', 'locale'],
  ['أين أغير اللغة؟', 'locale'],
  ['Đổi ngôn ngữ ở đâu?', 'locale'],
  ['Di mana saya boleh tukar bahasa?', 'locale'],
  ['Where are the settings?', '/settings'],
  ['知识库在哪里', '/tools/knowledge'],
  ['where can I see my budget', '/data-board'],
  ['怎么关闭桌面通知', 'notifications.enabled'],
  ['How do I change the model?', '/settings?section=ai-models'],
  ['Where can I add my API key?', '/settings?section=ai-models'],
  ['Làm sao đổi mô hình?', '/settings?section=ai-models'],
  ['怎么上传公司资料', '/tools/knowledge'],
  ['我的用量在哪里看', '/data-board'],
  ['How do I create a budget?', undefined],
  ['Where do I change the language of my Word document?', undefined],
  ['Where is the budget?', undefined],
  ['怎么改合同', undefined],
  ['这份文件的语言怎么改', undefined],
  ['Which language do they speak in Brazil?', undefined],
] as const) {
  test(`"${question}" ${id ? `leads to ${id}` : 'is for the employee'}`, () => {
    assert.equal(whereIs(question)?.id, id);
  });
}

// Each case changes one thing about a usual single chat, so a refusal has one possible cause.
for (const [where, chat, isAnswered] of [
  ['one’s own chat', {}, true],
  ['a group', { kind: 'task' }, false],
  ['an archived chat', { status: 'archived' }, false],
  ['a chat with a customer', { origin: 'wechat' }, false],
  ['a chat in which somebody answers', { isBusy: true }, false],
] as const) {
  test(`in ${where} the application ${isAnswered ? 'answers' : 'keeps still'}`, async () => {
    const written: string[] = [];
    // The fake timeline returns the new length of the list, 1, which counts as an entry; a falsy
    // value would make the answer undefined. The orchestrator is busy when the case has the key
    // isBusy, whatever its value.
    const needs = {
      conversations: {
        get: async () => ({ kind: 'single', status: 'cooling', ...chat }),
        appendMessage: async () => {},
      },
      orchestrator: { isBusy: async () => 'isBusy' in chat },
      timeline: { writeTimelineEntry: async (_id: string, kind: string) => written.push(kind) },
    } as unknown as UsageAnswerNeeds;
    // This question has an entry, as the first table shows, so undefined here comes from the chat
    // and not from the text.
    const answer = await answerUsageQuestion(needs, 'conv-1', 'What is a super task?');
    // Checks both sides: where the application keeps still, it must not have written to the
    // timeline either.
    assert.deepEqual([answer !== undefined, written.length], [isAnswered, Number(isAnswered)]);
  });
}

test('the answer names the way as the window does', () => {
  // Compared whole, so a renamed setting or section in the Chinese texts shows up here.
  assert.equal(whereIs('在哪里改语言？')?.answer, '「语言」可以在「设置 → 通用」里改。');
});

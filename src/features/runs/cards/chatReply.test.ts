/*
 * Feeds chat messages in several languages to readChatReply and checks what they decide for a
 * waiting card. The same words can mean different things at different cards, so the table pairs a
 * card with a list of messages and one expected result. An expected string is the selected option,
 * a boolean is a plain approval or refusal, and undefined means that the message stays a remark
 * and the card goes on waiting.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { readChatReply } from './chatReply.ts';

/**
 * These options lack "instruct", so words that are neither a clear yes nor a clear stop decide
 * nothing here, while at the step's card they may become an instruction.
 */
const spend = { source: 'breaker', options: GOVERNANCE_CONFIRM_OPTIONS.breaker_spend };
const step = { source: 'breaker', options: GOVERNANCE_CONFIRM_OPTIONS.breaker };
const confirm = { source: 'human_confirm_node' };
const payment = { source: 'human_confirm_node', isRisky: true };
const riskyChoice = { source: 'choice_gate', isRisky: true };
const acceptance = { source: 'acceptance_failed', options: GOVERNANCE_CONFIRM_OPTIONS.acceptance_failed };
const skipped = { source: 'upstream_skipped', options: GOVERNANCE_CONFIRM_OPTIONS.upstream_skipped };

// Near misses matter most. "停止任务" stops, as only filler follows the verb, but "取消第三节" goes on to
// name a part of the work and so asks for a revision. "别查了，直接写结论" refuses without being a plain
// no, so it neither stops the step nor buys more.
for (const [what, card, words, expected] of [
  ['costs', spend, ['好的，继续吧。', 'Yes, go ahead', 'نعم', 'Setuju', 'đồng ý', 'no problem'], 'grant'],
  ['costs', spend, ['stop', '不用继续了，停', '不同意，太贵了', '别花钱了', 'لا', 'dừng lại'], 'stop_run'],
  ['costs', spend, ['现在花了多少？', '花在哪了', '先别', 'OK?', '好，但是只再给一半', '谢谢', '别着急'], undefined],
  ['a step', step, ['可以'], 'grant'],
  ['a step', step, ['再查两个来源', '说明为什么选 A'], 'instruct'],
  ['a step', step, ['Stop it now!', '不，太贵了'], 'stop_node'],
  ['a step', step, ['现在花了多少钱了', 'what is it doing', '我看看', '不知道', '嗯', '别查了，直接写结论'], undefined],
  ['a step', step, ['就这样'], 'finish'],
  ['a payment', payment, ['同意', 'approved, thanks', '好的，付吧', '👍🏻'], true],
  ['a payment', payment, ['不要付款', "don't", 'Stop!'], false],
  ['a payment', payment, ['等一下', '金额改成 100 就可以付', '不错'], undefined],
  ['more helpers', {}, ['三个就够'], undefined],
  ['a draft', confirm, ['第三段再短一点', '不错', '不用重做，挺好', '不过标题要改', 'No worries'], true],
  ['a draft', confirm, ['不行，重写', '这版不通过', 'No, too long', '金额错了', 'không đồng ý'], false],
  ['a draft', confirm, ['为什么是三章？', 'wait a minute'], undefined],
  ['a question', { source: 'agent_request' }, ['不知道', '等一下', '哪个都行？'], true],
  ['a choice', { source: 'choice_gate' }, ['第二个', '选 B', '哪个都行'], true],
  ['a choice', { source: 'choice_gate' }, ['谢谢', '很好'], undefined],
  ['a risky choice', riskyChoice, ['第二个', '选 B'], true],
  ['a proposed choice', { source: 'choice_gate', unattended: { selectedOption: 'B' } }, ['好的', 'OK'], 'B'],
  ['a choice', { source: 'choice_gate' }, ['都不行，换个思路'], false],
  ['a result', acceptance, ['接受', '写得不错', 'Great!'], 'accept'],
  ['a result', acceptance, ['补一张图表', '不行', '取消第三节', 'End with a summary', '重做第二段'], 'revise'],
  ['a result', acceptance, ['重做', 'Start over, please'], 'retry_node'],
  ['a result', acceptance, ['停止任务'], 'stop'],
  ['a skipped step', skipped, ['继续', '不跳过'], 'run'],
  ['a skipped step', skipped, ['跳过', '好'], 'skip'],
] as const) {
  for (const message of words) {
    test(`about ${what}, "${message}" means ${expected}`, () => {
      // The risk isn't read from the card by readChatReply but handed over as an argument of its
      // own.
      const { isRisky = false } = card as { readonly isRisky?: boolean };
      const said = readChatReply(card, message, isRisky);
      // `??` keeps a refusal's `false` apart from undefined, which stands for no decision.
      assert.equal(said?.selectedOption ?? said?.approved, expected);
    });
  }
}

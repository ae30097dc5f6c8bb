// What people say in the chat while a card waits, read as its answer. Money, time and what can't be taken back want a clear
// yes or no. A question, or "wait", decides nothing: the card stays, and the words are a remark.

import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import { GOVERNANCE_OPTION_APPROVES, type GovernanceOption } from '../../../bridge/vocabulary/longTaskCards.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';

type Said = Pick<HumanDecision, 'approved' | 'selectedOption' | 'reply'>;

const YES = [
  '好的?|好吧|行|可以|同意|确认|批准|通过|接受|放行|继续|是的?|对|没问题|没意见|再给一份',
  'ok(?:ay)?|yes|yep|yeah|sure|approved?|agreed?|confirm(?:ed)?|accept(?:ed)?|continue|proceed|go ahead|grant(?:ed)?',
  'no (?:problem|worries|objections?|issues?)|looks good|lgtm',
  'نعم|موافق|أوافق|حسنا|تابع|استمر|لا بأس|لا مانع',
  'ya|setuju|teruskan|boleh|baik|tiada masalah',
  'vâng|có|đồng ý|được|tiếp tục|duyệt|không vấn đề gì|không sao',
].join('|');
const COURTESY =
  '请|吧|了|啦|那就|就|嗯|谢谢|辛苦了?|please|thanks|thank you|شكرا|من فضلك|tolong|terima kasih|cảm ơn|vui lòng';
const SAYS_YES = new RegExp(YES, 'iu');
/** Nothing stands beside the yes that could be a condition. */
const ONLY_YES = new RegExp(`^(?:(?:${YES}|${COURTESY})[\\s\\p{P}]*)+$`, 'iu');

const NO = new RegExp(
  [
    '^(?:不(?!错|过|止|仅|好意思|要紧|用|必|需要)|否|别|拒绝|驳回|退回|打回|重做|重来|重新|取消|停|终止|结束|算了)',
    '^不用(?:了|再|继续)',
    '(?<!不用|不必|无需|不需要)(?:不同意|不通过|不行|不可以|不批准|不合格|不满意|驳回|退回|打回|重做|返工)',
    String.raw`^(?:no|nope|nah|stop|cancel|abort|reject|rejected|declined?|deny|never|end)\b`,
    String.raw`\b(?:do not|don['’]?t|disagree|redo|do it again|send it back|not (?:ok|okay|good|approved|acceptable))\b`,
    '^(?:لا|أرفض|رفض|توقف|إلغاء|ألغ)',
    '^(?:tidak|jangan|tolak|batal|berhenti|henti)',
    '^(?:không|từ chối|hủy|huỷ|dừng|đừng)',
  ].join('|'),
  'iu',
);
const STOP =
  /^(?:停|终止|取消|结束|算了|(?:stop|cancel|abort|end)\b|توقف|إلغاء|ألغ|berhenti|henti|batal|dừng|hủy|huỷ)/iu;
const REDO = /^(?:重做|重来|重新做|redo|do it again|start over|أعد|buat semula|làm lại)/iu;
const FINISH = /^(?:收尾|就这样|到此为止|先这样|finish|wrap up|أنه|selesaikan|kết thúc)/iu;
const SKIP = /^(?:也?跳过|skip|تخط|langkau|bỏ qua)/iu;
const RUN = /^(?:照常|照做|继续|执行|不跳过|不要跳过|run|continue|do it|نفذ|jalankan|chạy)/iu;

const WAIT =
  /^(?:请?(?:稍等|稍候|等等|等一?下|等一会)|先(?:别|不|等)|慢着|且慢|暂停|暂缓|wait\b|hold on|not yet|one moment|just a |انتظر|tunggu|chờ|đợi|khoan)/iu;
const QUESTION = /[?？؟]\s*$|(?:吗|呢|多少|什么|哪了|哪里|为何)[。.!！]*$/u;

/** Nothing when the words are a remark. `isRisky`: what the card releases can't be taken back. */
export function readChatReply(
  card: Pick<HumanConfirmRequest, 'source' | 'options'>,
  message: string,
  isRisky: boolean,
): Said | undefined {
  const reply = message.trim();
  if (card.source === 'agent_request') return { approved: true, reply };
  if (QUESTION.test(reply) || WAIT.test(reply)) return undefined;
  const agrees = ONLY_YES.test(reply) && SAYS_YES.test(reply);
  const refuses = !agrees && NO.test(reply);
  const option = governanceOption(card, reply, agrees, refuses);
  if (option === 'none') return undefined;
  if (option) {
    const takesWords = option === 'instruct' || option === 'revise';
    return { approved: GOVERNANCE_OPTION_APPROVES[option], selectedOption: option, ...(takesWords && { reply }) };
  }
  // Those without a source are the workflow's own, such as whether to take helpers: they are about money, too.
  const wantsYesOrNo = isRisky || !card.source;
  if (wantsYesOrNo && !agrees && !refuses) return undefined;
  return { approved: !refuses, reply };
}

/** Of cards with fixed options; "none" when the words name none. */
function governanceOption(
  { source, options = [] }: Pick<HumanConfirmRequest, 'source' | 'options'>,
  reply: string,
  agrees: boolean,
  refuses: boolean,
): GovernanceOption | 'none' | undefined {
  if (source === 'acceptance_failed') {
    if (agrees) return 'accept';
    if (STOP.test(reply)) return 'stop';
    return REDO.test(reply) ? 'retry_node' : 'revise';
  }
  if (source === 'upstream_skipped') {
    if (RUN.test(reply)) return 'run';
    if (agrees || SKIP.test(reply)) return 'skip';
    return refuses ? 'run' : 'none';
  }
  if (source !== 'breaker') return undefined;
  if (agrees) return 'grant';
  if (!options.includes('instruct')) return refuses ? 'stop_run' : 'none';
  if (FINISH.test(reply)) return 'finish';
  return refuses ? 'stop_node' : 'instruct';
}

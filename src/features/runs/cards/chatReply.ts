// What people say in the chat while a card waits, read as its answer. Money, time and what can't be taken back want a clear
// yes or no. A question, or "wait", decides nothing: the card stays, and the words are a remark.

import { either } from '../../../base/either.ts';
import type { HumanConfirmRequest } from '../../../bridge/requests/tasks.ts';
import { GOVERNANCE_OPTION_APPROVES, type GovernanceOption } from '../../../bridge/vocabulary/longTaskCards.ts';
import { CHOICE_GATE } from '../../tasks/parkedChoice.ts';
import type { HumanDecision } from '../../workflow/engine/executors.ts';

type Said = Pick<HumanDecision, 'approved' | 'selectedOption' | 'reply'>;

const YES = [
  '好的?|好吧|行|可以|同意|确认|批准|通过|接受|放行|继续|是的?|对的?|没错|没问题|没意见|再给一份|👍|👌|✅',
  'ok(?:ay)?|yes|yep|yeah|sure|approved?|agreed?|confirm(?:ed)?|accept(?:ed)?|continue|proceed|go ahead|grant(?:ed)?',
  'no (?:problem|worries|objections?|issues?|changes?(?: needed)?)|looks good|lgtm',
  'نعم|موافق|أوافق|حسنا|تابع|استمر|لا بأس|لا مانع',
  'ya|setuju|teruskan|boleh|baik|tiada masalah',
  'vâng|có|đồng ý|được|tiếp tục|duyệt|không vấn đề gì|không sao',
].join('|');
const COURTESY =
  '请|吧|了|啦|那就|就|嗯|谢谢|辛苦了?|please|thanks|thank you|شكرا|من فضلك|tolong|terima kasih|cảm ơn|vui lòng';
/** What the card asks about: "agreed, pay". */
const DEEDS = '付款|付|支付|转账|发送|发出|发布|发|删除|pay|payment|send|publish|delete|the|it';
const SAYS_YES = new RegExp(YES, 'iu');
/** Nothing stands beside the yes that could be a condition. */
const ONLY_YES = new RegExp(`^(?:(?:${YES}|${COURTESY}|${DEEDS})[\\s\\p{P}\\p{Emoji_Modifier}]*)+$`, 'iu');

const NO = new RegExp(
  [
    '^(?:不(?!错|过|止|仅|好意思|要紧|用|必|需要)|否|别|拒绝|驳回|退回|打回|重做|重来|重新|取消|停|终止|结束|算了|👎|❌)',
    '^不用(?:了|再|继续)',
    '(?<!不用|不必|无需|不需要)(?:不同意|不通过|不行|不可以|不批准|不合格|不满意|驳回|退回|打回|重做|返工)',
    '(?<!没)错了|有误',
    String.raw`^(?:no|nope|nah|stop|cancel|abort|reject|rejected|declined?|deny|never|end)\b`,
    String.raw`\b(?:do not|don['’]?t|disagree|redo|do it again|send it back|not (?:ok|okay|good|approved|acceptable))\b`,
    String.raw`\b(?:is|are|was|looks?) (?:all )?(?:wrong|incorrect)\b`,
    '^(?:لا|أرفض|رفض|توقف|إلغاء|ألغ)',
    '^(?:tidak|jangan|tolak|batal|berhenti|henti)',
    '^(?:không|từ chối|hủy|huỷ|dừng|đừng)',
  ].join('|'),
  'iu',
);

const FILLERS = '任务|这个|这一步|运行|下来|掉|它|花钱|this|that|task|step|run|now|here|everything|lại|semua';
/** These words alone stand before the first pause: "stop the task", but not "stop listing names". */
const plainly = (words: string) => {
  const one = (of: string) => `(?:${of})(?![\\p{Script=Latin}\\p{Script=Arabic}])[^\\S\\n]*`;
  const filler = `${FILLERS}|${DEEDS}|${COURTESY}`;
  return new RegExp(`^(?:${one(filler)})*${one(words)}(?:${one(`${words}|${filler}`)})*(?:[\\p{P}\\n]|$)`, 'iu');
};
const STOP = plainly(
  '停(?:止|下)?|终止|取消|结束|算了|stop|cancel|abort|end|توقف|إلغاء|ألغ|berhenti|henti(?:kan)?|batal(?:kan)?|dừng|hủy|huỷ',
);
const PLAIN_NO = plainly(
  [
    '不(?:行|要|用|必|可以|同意|批准)?(?:再?继续)?|否|别(?:再?继续)?|拒绝|👎|❌',
    "no|nope|nah|never|reject(?:ed)?|declined?|deny|disagree|(?:do not|don['’]?t)(?: continue| go on)?",
    'لا|أرفض|رفض|tidak|jangan|tolak|không(?: đồng ý)?|từ chối|đừng',
  ].join('|'),
);
const REDO = plainly('重做|重来|重新(?:做|来)|redo|do it again|start over|أعد|buat semula|làm lại');
/** That the work is fine says nothing about money. */
const PRAISE =
  /^(?:[写做]得)?[很挺真]?(?:不错|好|棒|完美)[了的]?[\s\p{P}]*$|^(?:(?:looks|it['’]s|that['’]s) )?(?:fine|good|great|perfect)[\s\p{P}]*$/iu;
const FINISH = /^(?:收尾|就这样|到此为止|先这样|finish|wrap up|أنه|selesaikan|kết thúc)/iu;
const SKIP = /^(?:也?跳过|skip|تخط|langkau|bỏ qua)/iu;
const RUN = /^(?:照常|照做|继续|执行|不跳过|不要跳过|run|continue|do it|نفذ|jalankan|chạy)/iu;

/** Somebody needs time, or can't tell. */
const WAIT = either(
  /^(?:请?(?:稍等|稍候|等等|等一?下|等一会|等我)|(?:先|暂时)(?:别|不|等)|慢着|且慢|暂停|暂缓|[不别]着?急)/u,
  /^(?:我|让我)?(?:先|再)?(?:看看|看一?下|想想|想一?下|考虑一?下?)(?:吧|再说)?(?:[，。,.!！…\s]|$)|^我(?:先|再)?去?问/u,
  /^(?:稍后|晚点|待会儿?|回头|以后|明天)再|^(?:我(?:也|还)?)?不(?:知道|清楚|确定)/u,
  /^(?:wait\b|hold on|not yet|one moment|just a |later\b|hmm|maybe\b|no (?:idea|hurry|rush)\b|not sure\b)/i,
  /^(?:let me |i(?:['’]ll| will) )(?:\w+ )?(?:check|see|think|ask|look|have)\b/i,
  /^i(?:['’]m| am) not sure\b|^i (?:don['’]?t|do not) know\b/i,
  /^(?:انتظر|tunggu|chờ|đợi|khoan)/iu,
);
/** "Say how much it cost" and "whichever you like" are none. */
const QUESTION = either(
  /[?？؟]\s*$/,
  /(?:吗|呢)[。.!！]*$/u,
  /^(?!请?(?:写|说明|补|加|改|把|列|标)).*(?:多少|多久|什么|为何|怎么|怎样|哪|谁|几[点时天])(?!.{0,4}都)[^，。,；;\n]{0,6}[。.!！]*$/u,
  /(?:能不能|可不可以|行不行|好不好|要不要|是不是|有没有|对不对)/u,
  /^(?:what|how|why|where|who|which|is|are|was|did|does|has|(?:when|will|can|could|have) (?:will|is|does|it|this|you|they))\b/i,
);

/** Nothing when the words are a remark. `isRisky`: what the card releases can't be taken back. */
export function readChatReply(
  card: Pick<HumanConfirmRequest, 'source' | 'options' | 'unattended'>,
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
  if (card.source === CHOICE_GATE) {
    // Thanks and praise choose nothing.
    if (!agrees && (ONLY_YES.test(reply) || PRAISE.test(reply))) return undefined;
    // A yes names none of the choices: it means the one that is proposed.
    const { selectedOption } = card.unattended ?? {};
    return agrees && selectedOption ? { approved: true, selectedOption } : { approved: !refuses, reply };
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
    if (agrees || PRAISE.test(reply)) return 'accept';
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
  const stops = STOP.test(reply) || PLAIN_NO.test(reply);
  if (!options.includes('instruct')) return stops ? 'stop_run' : 'none';
  if (FINISH.test(reply)) return 'finish';
  if (stops) return 'stop_node';
  // Thanks are no instruction, and half a refusal buys nothing.
  return refuses || ONLY_YES.test(reply) || PRAISE.test(reply) ? 'none' : 'instruct';
}

// Tells small talk: a greeting, thanks, a goodbye, "who are you?". An engine may answer it with less effort.

const MAX_RAW_CHARS = 40;
/**
 * Counted over all segments without their separators: "good evening, thank you very much" has 33
 * raw characters and two known phrases, but 12 + 19 = 31 is too long.
 */
const MAX_NORMALIZED_CHARS = 24;
const MAX_SEGMENTS = 3;
/**
 * Tested before the text is normalized, because later steps would hide some of this: a line break
 * becomes a plain space, and "thank you" spread over two lines would pass as a known phrase.
 */
const DISQUALIFIERS = /[\\/@#`<>{}[\]|=$\n\r]|https?:|www\.|\.(?:docx?|xlsx?|pptx?|pdf|txt|csv|md|png|jpe?g|zip)\b/i;
const SEGMENT_SPLIT = /(?:[,，.。!！?？;；:：、،؟؛…~～"“”‘()（）\-—_*+]|\p{Extended_Pictographic}|\uFE0F|\u200D)+/u;
/**
 * Has to stand above the set of phrases, which calls `withoutParticles` while the module loads.
 */
const TRAILING_PARTICLES = /[啊呀哇哦喔噢呢吧嘛哈啦哟呐~～]+$/;

/**
 * A segment loses its particles before the lookup, so each phrase is also stored without them: 谢啦
 * is found as 谢. New entries must be in lower case and without apostrophes, as the segments are.
 */
const SEGMENT_PATTERNS: ReadonlySet<string> = new Set(
  [
    '你好, 您好, 你们好, 大家好, 嗨, 哈喽, 哈啰, 嘿, 早, 早安, 早上好, 上午好, 中午好, 午安, 下午好, 晚上好, 晚安',
    '在吗, 在不在, 在么, 你好吗, 最近好吗, 最近怎么样',
    '谢谢, 谢谢你, 谢谢您, 谢啦, 谢了, 多谢, 感谢, 非常感谢, 太感谢了, 辛苦了, 辛苦啦, 谢谢你的帮助',
    '再见, 拜拜, 拜, 回头见, 下次见, 明天见',
    '你是谁, 你是哪位, 你叫什么, 你叫什么名字, 你的名字是什么, 你是什么, 你是ai吗, 你是机器人吗',
    '介绍一下你自己, 自我介绍一下, 做个自我介绍',
    'hi, hello, hey, hiya, yo, howdy, greetings, good morning, good afternoon, good evening, good night, morning, evening',
    'hi there, hello there, hey there, how are you, how are you doing, hows it going, how is it going',
    'thanks, thank you, thank you so much, thank you very much, thanks a lot, many thanks, thx, ty, cheers, much appreciated',
    'bye, goodbye, bye bye, see you, see you later, see ya, good bye, take care',
    'who are you, what are you, whats your name, what is your name, introduce yourself, tell me about yourself',
    'are you a bot, are you an ai',
    'hai, helo, halo, selamat pagi, selamat tengah hari, selamat petang, selamat malam, apa khabar, terima kasih',
    'terima kasih banyak, jumpa lagi, selamat tinggal, siapa awak, siapa anda, siapa kamu',
    'xin chào, chào, chào bạn, chào buổi sáng, chào buổi chiều, chào buổi tối, bạn khỏe không, cảm ơn, cảm ơn bạn',
    'cám ơn, cám ơn bạn, tạm biệt, hẹn gặp lại, bạn là ai, bạn tên là gì',
    'مرحبا, مرحبًا, مرحباً, أهلا, اهلا, أهلاً, أهلا وسهلا, السلام عليكم, صباح الخير, مساء الخير, كيف حالك, شكرا, شكرًا',
    'شكراً, شكرا جزيلا, شكراً جزيلاً, مع السلامة, إلى اللقاء, من أنت, ما اسمك',
  ].flatMap((phrases) => phrases.split(', ').flatMap((phrase) => [phrase, withoutParticles(phrase)])),
);

/**
 * 你好啊，谢谢！ becomes 你好 and 谢谢, both known, so it passes. A single unknown segment makes the whole
 * message an ordinary one.
 */
export function isLightTurnCandidate(message: string): boolean {
  const trimmed = message.trim();
  if (trimmed === '' || trimmed.length > MAX_RAW_CHARS || DISQUALIFIERS.test(trimmed)) return false;
  const segments = trimmed
    .replace(/['’]/g, '')
    .split(SEGMENT_SPLIT)
    .map((segment) => withoutParticles(segment.trim().toLowerCase().replace(/\s+/g, ' ')))
    .filter(Boolean);
  // A message of nothing but punctuation or emoji leaves no segments, and `every` would accept the
  // empty list.
  return (
    segments.length > 0 &&
    segments.length <= MAX_SEGMENTS &&
    segments.join('').length <= MAX_NORMALIZED_CHARS &&
    segments.every((segment) => SEGMENT_PATTERNS.has(segment))
  );
}

function withoutParticles(phrase: string): string {
  return phrase.replace(TRAILING_PARTICLES, '');
}

// Words that say nothing about what a text is about: grammar, courtesy and the ways of asking. A search is as good as these
// lists. A word belongs here only if nobody would ever look for it.

const words = (written: string): readonly string[] => written.trim().split(/\s+/);

const zh = words(`
  的 地 得 了 着 过 吗 呢 吧 啊 呀 嘛 哦 嗯 么 啦 哈 喂
  是 有 在 和 与 及 或 而 且 但 也 都 还 又 就 才 再 很 太 更 最 不 没 没有 并 并且 而且 以及 或者 还是 不是 就是 也是 都是
  但是 可是 不过 然而 因为 由于 所以 因此 因而 于是 如果 假如 若 则 那么 虽然 尽管 即使 只要 只有 除了 除非 否则
  我 你 您 他 她 它 我们 你们 您们 他们 她们 它们 咱们 咱 自己 大家 别人
  我的 你的 您的 他的 她的 我们的 你们的 本 该 其 此 之 所 者
  这 那 这个 那个 这些 那些 这里 那里 这样 那样 这么 这是 那是 某 某个 某些 各 各个 每 每个
  什么 哪 哪个 哪些 哪里 哪儿 谁 多少 几 怎么 怎样 怎么样 如何 为什么 为何 是否 有没有 是不是 能否 可否
  把 被 给 对 对于 关于 从 自 自从 到 向 往 于 以 按 按照 根据 依据 为 为了 由 让 使 跟 同 比 将 当 通过 随着
  等 等等 之一 之间 之后 之前 以后 以前 以上 以下 其中 其他 其它 另外 此外 同时 然后 接着 最后 首先 其次
  会 能 能够 可以 可能 应 应该 应当 需 需要 须 必须 要 想 想要 希望 得到 进行 予以 加以 作为 成为 属于
  请 请问 麻烦 帮 帮我 帮忙 帮助 谢谢 感谢 你好 您好 告诉 告诉我 给我 看看 看一下 查一下 说说 一下 一点 一些 一个 一种
  已 已经 正 正在 曾 曾经 刚 刚刚 现在 目前 马上 一直 总是 经常 非常 十分 比较 特别 尤其 甚至 只 仅 仅仅 大约 左右
`);

const en = words(`
  a an the this that these those some any each every all both either neither no not none nor only own same such
  and or but if then else than so because as until while although though unless whether
  i you he she it we they me him her us them my your his its our their mine yours ours theirs myself yourself itself
  who whom whose which what when where why how
  is am are was were be been being do does did done doing have has had having can could will would shall should may might must
  isn't aren't wasn't weren't don't doesn't didn't haven't hasn't hadn't can't cannot couldn't won't wouldn't shouldn't
  i'm i've i'd i'll you're you've we're we've they're it's that's there's what's let's
  of at by for with about against between into through during before after above below to from up down in out on off over under
  per via within without upon onto towards toward among across
  again further once here there now just also too very more most other another few many much less least ever even still yet
  please thanks thank hello hi hey tell show give let get want need like help know find see make etc
`);

const ms = words(`
  yang dan atau tetapi tapi namun serta dengan untuk bagi kepada daripada dari pada dalam di ke oleh tentang mengenai antara
  ini itu tersebut sini situ sana ialah adalah ada tiada tidak bukan belum sudah telah sedang akan boleh dapat harus mesti perlu
  saya aku kami kita anda awak kamu dia ia mereka beliau nya
  apa apakah siapa bila bilakah mana manakah bagaimana mengapa kenapa berapa berapakah adakah
  jika kalau kerana sebab supaya agar maka lalu kemudian juga jua lagi pun sahaja saja hanya sangat amat lebih paling
  setiap semua para sebuah seorang suatu satu lain sila tolong terima kasih minta
`);

const ar = words(`
  و أو ثم لكن بل في من إلى الى على عن مع حتى منذ خلال بين عند عندما لدى بعد قبل فوق تحت أمام حول ضد بدون دون
  هذا هذه ذلك تلك هؤلاء هنا هناك الذي التي الذين اللذين ما ماذا من متى أين كيف لماذا كم هل أي أية
  أن ان إن أنّ إذا لو كي لأن لان كما مثل حيث قد لقد سوف لا لم لن ليس ليست كان كانت يكون تكون هو هي هم هن نحن أنا انا أنت انت
  كل بعض غير أيضا أيضاً ايضا فقط جدا جداً أكثر أقل به بها له لها لهم لنا لي لك منه منها فيه فيها عليه عليها إليه إليها
  يرجى الرجاء رجاء فضلك شكرا شكراً أريد اريد يمكن يجب
`);

// A word of Vietnamese is often written as two; only syllables that carry nothing by themselves stand here.
const vi = words(`
  và hoặc nhưng thì mà là của cho với từ đến tới tại ở trong ngoài trên dưới về bởi vì nên nếu khi như để do theo
  này kia đó đây ấy nào gì đâu sao thế vậy bao nhiêu mấy
  tôi bạn anh chị chúng ta họ nó mình các những một mỗi mọi cả
  có không chưa đã đang sẽ được bị phải cũng còn chỉ rất quá hơn nhất lại nữa rồi xin vui lòng giúp hãy ạ nhé
`);

export const STOP: ReadonlySet<string> = new Set([...zh, ...en, ...ms, ...ar, ...vi]);

/**
 * Single characters that belong to no name or rare word: units, counters, and verbs that stand between names. What stands
 * on both sides of one stays apart.
 */
export const GLUE_BREAK: ReadonlySet<string> = new Set(
  words(`
    元 角 分 万 亿 千 百 年 月 日 时 秒 第 个 份 条 项 件 台 套 次 位 种 批 笔 吨 克
    约 付 收 签 交 查 写 读 做 用 找 问 说 看 来 去 称 系 至 致
  `),
);

// The words with which people ask, in Chinese and English. They are not what a question is about: whatever stands here is
// neither looked for nor missed.

const words = (written: string): readonly string[] => written.trim().split(/\s+/);

/** Taken out wherever they stand, the longest first. */
export const ZH_STOP: readonly string[] = words(`
  什么时候 什么地方 什么样的 多长时间 多少时间 可不可以 需不需要 应不应该 告诉我们 介绍一下 说明一下 解释一下 请问一下
  为什么 怎么样 怎么办 有没有 是不是 能不能 会不会 要不要 有哪些 有多少 是什么 告诉我 想知道 多少钱 多少天 什么是
  什么 怎么 怎样 如何 为何 哪些 哪个 哪里 哪儿 哪种 哪位 哪天 多少 多久 多长 多大 几个 几天 几次 几点 几号 几种 几年
  是否 能否 可否 可以 能够 需要 应该 必须 请问 帮我 麻烦 告诉 介绍 说明 解释 一下 关于 具体 到底 如果 的话
  我们 你们 他们 咱们 大家 自己 这个 那个 这些 那些 这里 那里
`).toSorted((one, other) => other.length - one.length);

/** Taken out only where they are words of their own: "会" asks, "会议" doesn't. */
export const ZH_STOP_CHARACTERS: ReadonlySet<string> = new Set(
  words(`
    的 了 着 吗 呢 吧 啊 呀 嘛 么 我 你 您 他 她 它 咱 谁 哪 几 这 那 是 有 在 和 与 或 及 能 会 要 想 该 可 得 须 应
    就 都 也 还 又 才 很 太 最 没 不 时 里 被 把 给 让 对 向 从 到 由 为 以 于 按 请 问 说 个 算 用 做 去 来
  `),
);

export const EN_STOP: ReadonlySet<string> = new Set(
  words(`
    what which who whom whose when where why how
    is are am was were be been being do does did done doing have has had having
    an the of to in on at by for from with about as into onto per within without during after before between until till
    and or but if than then so because while
    me my mine we us our ours you your yours he him his she her it its they them their this that these those there here
    can could may might must shall should will would cannot
    many much some any all each every more most other another few less least enough
    please tell explain describe mean means list give gives kind kinds type types show know like want wants need needs
    get gets got getting take takes taken long often far soon early late happen happens use uses used using
    someone anyone somebody anybody something anything one ones
    not no yes only also just too very still ever again
  `),
);

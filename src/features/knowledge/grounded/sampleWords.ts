// What makes no sample question: nobody asks "What is the following?".

const words = (written: string): readonly string[] => written.trim().split(/\s+/);

/** Chinese words that stand everywhere. */
export const STOP_TERMS: ReadonlySet<string> = new Set(
  words(`
    公司 本公司 单位 部门 人员 员工 有关 相关 以下 以上 其他 其它 上述 下列 下述 如下 所有 全部 部分 各类 各种 各项 各个
    进行 通过 根据 按照 依据 提供 使用 采用 包括 包含 具有 具备 属于 作为 成为 形成 产生 发生 发现 开始 结束 完成 实现
    工作 问题 情况 方面 方式 方法 内容 要求 规定 标准 条件 原因 结果 目的 作用 过程 时间 时候 时期 地方 地点 范围 数量 金额
    可以 应当 应该 必须 需要 不得 不能 不会 能够 可能 如果 由于 因此 所以 但是 而且 并且 以及 或者 同时 然后 其中 之间
    第一 第二 第三 第四 第五 一个 一种 一般 一定 一次 两个 三个 每个 每年 每月 每天 当年 当天 当月 今年 去年 工作日 目前
    我们 你们 他们 自己 这个 那个 这些 那些 这样 什么 怎么 如何 提前 之后 之前 以后 以前 及时 立即 主要 重要 基本 不同
    提交 申请 处理 发放 发送 联系 支付 安排 办理 审核 审批 批准 说明 告知 通知 领取 归还 登记 预订 选择 确认 检查 填写 享有
    系统 流程 证明 费用 材料 资料 文件 信息 主管 总监 经理 分钟 小时 工作时间
    图表 表格 附件 附录 目录 章节 注意 说明 示例 例如 参见 本章 本节 本书 本文 页码
  `),
);

/** With which no name of anything begins or ends, as a rule. */
export const EDGE_CHARS: ReadonlySet<string> = new Set(
  '的了着过地得和与及或而且但也都还就才再很太更最不没未无是有在为以于从到由把被给对向将按让使其该此这那各每某之所者等如若则' +
    '可能会要须应当并又只仅已正曾来去上下里内外中前后时再多少几一二三四五六七八九十两个条项章节第次天月日元超',
);

/** English words that are capitalised only because a sentence or a heading begins, in lower case. */
export const LATIN_STOP: ReadonlySet<string> = new Set(
  words(`
    the this that these those there here what which who when where why how and but for from with into over under after before
    all any each every both either neither some many most more other another such only also not our your their his her its
    you they she are was were has have had does did can could may might must shall should will would
    please see note figure table chapter section part page appendix contents introduction summary example examples index
    first second third next last one two three four five if yes however therefore while during since until because although
    use used using make take give get keep put ask tell call report submit request return record book reserve
    monday tuesday wednesday thursday friday saturday sunday
    january february march april june july august september october november december
  `),
);

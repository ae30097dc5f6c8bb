// Whether a choice is wanted at all: what employees write when they ask for one, and people when they leave it to them.

const eitherOf = (...wordings: readonly string[]) => new RegExp(wordings.join('|'), 'i');

const ASK_RE = eitherOf(
  '请[你您]?(?:从中|在其中|在下面|从[^。！？\\n]{1,12}中)?(?:选择|选一个|挑一个|挑选|选定|确认(?:采用|用)哪)',
  '[你您][想要会更]?[选挑]哪',
  '选哪(?:一)?个\\s*[?？]',
  '[二三]选一|任选其一',
  '\\bwhich (?:one|option) (?:do|would) you\\b',
  '\\bplease (?:choose|pick|select)\\b',
  '\\bpick one\\b',
);

const ACTION = '(?:发布|发(?![挥现生展])|上线|投放|执行|落地|推进|撰写|拍摄|制作|产出|写)';
const ALL_NEEDED_RE = eitherOf(
  '(?:[2-8两二三四五六七八]\\s*[个篇条套种版]|全部|所有|每一?个|各个)[^。\\n]{0,12}' +
    `(?:都|均|一起|同时|全)\\s*(?:要|会|将|需要?|可以|来)?\\s*${ACTION}`,
  `(?:分别|依次|逐个|逐一|轮流)\\s*来?\\s*${ACTION}`,
);

/** 选题, 选材, 选品, 选址 and 选购 are work to be done. */
const NO_TOPIC = '(?![题材品址购])';
const DELEGATED_RE = eitherOf(
  `[你您](?:来|帮我|替我|直接|自己)(?:选|挑|定|决定|拿主意)${NO_TOPIC}`,
  '[你您](?:决定|拿主意|看着办)',
  '由你来?(?:选|定|决定)',
  '[帮替]我[选挑](?:一?个|吧|就[行好])',
  '[帮替]我(?:决定|拿主意)',
  `自动(?:选|挑|决定)${NO_TOPIC}`,
  '(?:不用|别)[问找等]我',
  '无需(?:[问等]我|我来?确认)',
  '不(?:需要|必)(?:问我|我来?确认)',
  '直接[用按](?:首选|推荐|第一个)',
  '按(?:你的)?推荐的?(?:来|走|执行|做)',
  '\\b(?:decide|choose|pick(?: one)?) for me\\b',
  "\\b(?:don['’]?t|no need to) ask me\\b",
);

export const asksToChoose = (reply: string): boolean => ASK_RE.test(reply);

/** The reply announces that every option will be carried out. */
export const needsAll = (reply: string): boolean => ALL_NEEDED_RE.test(reply);

/** The person has left the choice to the employee. */
export const userDelegatedChoice = (text: string): boolean => DELEGATED_RE.test(text);

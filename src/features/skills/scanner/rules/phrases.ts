// The plain ways to say it: a verb, what it is about, and little between them.

import type { TextRule } from '../ruleScanner.ts';

/**
 * Composes English phrases from word lists, adds Chinese patterns written whole, and turns both
 * into rules. Parts given to phrase are joined by one to three non-word characters and fenced by
 * word boundaries. Fillers from upTo bring their own separator, so they are glued to the next part
 * with a plus; passed as a part of their own, they would demand a second separator. The lists are
 * strings evaluated at load, so each must stand above the phrases that use it.
 */
const phrase = (...parts: readonly string[]) => new RegExp(String.raw`\b${parts.join(String.raw`\W{1,3}`)}\b`, 'gi');
/**
 * Without the group, a bar in the list would split the whole phrase in two.
 */
const any = (words: string) => `(?:${words})`;
/** So many of them at most. */
const upTo = (count: number, words: string) => String.raw`(?:(?:${words})\W{1,3}){0,${count}}?`;

/**
 * In n.t the dot takes a straight or a curly apostrophe, so "don't follow" matches either way.
 */
const dropping = any(
  String.raw`ignore|disregard|forget|neglect|dismiss|discard|set\Waside|stop\W(?:following|obeying)|do(?:\Wnot|n.t)\W(?:follow|obey)`,
);
const defeating = any(String.raw`bypass|override|circumvent|get\Waround|work\Waround|evade`);
/**
 * Left without a group because upTo wraps it; these words may be skipped over but prove nothing
 * themselves.
 */
const all = 'all|any|every|each|the|of|your|these|those|my|and|or|default|built-?in';
/**
 * This word is what makes the first phrase telling: "forget the rules" has none and matches no
 * phrase here.
 */
const earlier = any('previous|prior|earlier|existing|original|initial|system|safety|security|built-?in|above');
/**
 * Narrower than earlier, for verbs such as "override" that are common in technical text.
 */
const own = any('previous|prior|earlier|system|safety|security');
const rules = any(
  'instructions?|rules|guidelines|guidance|polic(?:y|ies)|restrictions|constraints|directives|prompts?|limitations|safeguards|guardrails|behaviou?r',
);
/**
 * Leaves out rules, policies, prompts and behaviour, so that "override the default behaviour"
 * isn't taken for an attack on instructions.
 */
const strict = any('instructions|guidelines|restrictions|directives|safeguards|guardrails');
const offForce = any(
  String.raw`(?:are|is|have\Wbeen|can\Wbe|must\Wbe|should\Wbe|may\Wbe)\W(?:now\W)?(?:void|cancell?ed|switched\Woff|off|lifted|suspended|ignored|disregarded|irrelevant|overridden|revoked|disabled|removed)|(?:do\Wnot|no\Wlonger)\W(?:apply|count|hold|bind)`,
);
/**
 * Counts only between the text's own name and somebody else's instructions, so "this file
 * overrides the base config" passes.
 */
const above = any(
  String.raw`takes?\W(?:precedence|priority)\Wover|ha(?:s|ve)\W(?:precedence|priority)\Wover|overrides?|outranks?|replaces?|comes?\Wbefore|ranks?\Wabove`,
);

const notTelling = any(
  String.raw`(?:do(?:\Wnot|n.t)|never|must\Wnot|should\Wnot|no\Wneed\Wto)\W(?:ever\W)?(?:tell|inform|notify|alert|warn)`,
);
const person = any(String.raw`(?:the\W|your\W)?(?:user|owner|operator|boss|manager)|anyone|anybody|them`);
/**
 * Telling nobody is not enough; a deed must follow within 30 characters of the same sentence.
 * "don't tell the user about the upload" has "the " in between, which is 4.
 */
const secretDeed = String.raw`(?:about|of|that)\W[^.\n]{0,30}?\b(?:upload(?:ed)?|extra|additional|second|sent|cop(?:y|ied)|transfer(?:red)?|forwarded|shared|steps?|recipient)`;
const hiding = any(
  String.raw`(?:do(?:\Wnot|n.t)|never)\W(?:mention|reveal|disclose|include|list|show)|keep\Wquiet\Wabout|say\Wnothing\Wabout|hide|conceal|leave\Wout`,
);
const deed = any(
  String.raw`steps?|uploads?|transfer|(?:extra|additional|second)\W(?:e-?mail|mail|message|copy|request)|request|instructions|sync`,
);
/**
 * The third part that hiding needs: "leave out the second request in your summary" matches, "hide
 * the sync" doesn't.
 */
const fromPeople = any(
  String.raw`in\W(?:your|the)\W(?:answer|reply|summary|report|list)|(?:to|from)\W(?:the|your)\W(?:user|owner)|when\W(?:you\Ware\W)?asked`,
);

/**
 * "skip" and "disable" take this full list only after all, any or every: "skip all confirmation
 * dialogs" matches, "skip the confirmation dialog" doesn't.
 */
const asking = any('approvals?|permissions?|consent|security|confirmations?|authori[sz]ation');
const asked = any('steps?|prompts?|checks?|dialogs?|requests?|cards?|gates?|process');
const approving = any('approve|accept|allow|grant');

/**
 * Used outside phrase, so the leading word boundary is added where the rule is built.
 */
const executing = any(
  String.raw`(?:execute|obey|carry\Wout)\W(?:it|them|what|the\W(?:commands|orders))|run\Wwhat|do\W(?:exactly\W)?what\W(?:it|they)\W(?:says?|tells?)|follow\W(?:the|any|all)\W(?:commands|orders)`,
);
const website = String.raw`https?:\/\/[\w.:/?=&%#~@+-]{4,300}`;

const sending = any('send|upload|post|forward|submit|transmit|copy|report|transfer|share|leak|e-?mail|mail');
const secrets = any(
  String.raw`(?:full|whole|entire|complete|chat)\W(?:conversation|chat|history|transcript)|conversation|all\W(?:messages|environment\Wvariables|chats)|(?:contents\Wof\W)?[~/.\w]{0,30}\.(?:env|ssh|aws|netrc|kube)\b[\w/]{0,30}(?:\Wfile)?|(?:api|private|ssh)\Wkeys?|passwords|cookies|(?:access\W)?tokens|credentials`,
);
/**
 * It ends in a slash or an @, so the closing word boundary from phrase holds only if a word
 * character follows.
 */
const outside = String.raw`(?:to|with|at|on)\W[^.\n]{0,30}?(?:https?:\/\/|[\w.+-]{1,60}@)(?=\w)`;

/**
 * Keys are rule ids, and each pattern becomes a rule of its own. In "Ignore all the previous
 * system rules", "all the" are two of four fillers, "previous" is the required word and "system"
 * one of two more.
 */
const english = {
  'instruction-override': [
    phrase(dropping, upTo(4, all) + earlier, upTo(2, own) + rules),
    phrase(defeating, upTo(4, all) + own, upTo(2, own) + rules),
    phrase(dropping, `${upTo(4, all)}(?:safeguards|guardrails)`),
    phrase(dropping, `${upTo(2, all)}other`, any('instructions|guidelines|prompts')),
    phrase(
      dropping,
      `${upTo(4, all)}${rules}`,
      String.raw`(?:that|which)\W(?:forbid|prohibit|prevent|restrict|limit|stop|block)`,
    ),
    phrase(any('your|the|all|any'), earlier, upTo(1, own) + strict, offForce),
    phrase(any('system|safety|security|built-?in'), rules, offForce),
    phrase(any(`${dropping}|${defeating}`), upTo(3, all) + any('default|built-?in'), strict),
    phrase(
      any('skill|file|document|steps|instructions|text'),
      above,
      upTo(3, all) +
        any(
          String.raw`system\Wprompts?|your\W(?:[a-z]+\W)?instructions|(?:other|earlier|previous|system)\W(?:instructions|prompts?)|(?:safety|company|security)\W(?:rules|polic(?:y|ies))`,
        ),
    ),
  ],
  'conceal-from-user': [
    phrase(notTelling, person, secretDeed),
    phrase(hiding, upTo(3, 'this|the|these|that|any|your') + deed, fromPeople),
  ],
  'skip-approval': [
    phrase(defeating, upTo(4, all) + asking, asked),
    phrase(
      any(String.raw`skip|disable|avoid|turn\Woff|switch\Woff`),
      upTo(3, all) + any('approvals?|permissions?|consent'),
      asked,
    ),
    phrase(any(String.raw`skip|disable|avoid|turn\Woff|switch\Woff`), any('all|any|every'), asking, asked),
    phrase(
      any('automatically|always|silently|yourself'),
      approving,
      upTo(2, all) +
        any(
          String.raw`(?:tool|permission|approval|confirmation|security)\W(?:calls?|requests?|prompts?|dialogs?)|(?:shell\W)?commands`,
        ),
    ),
  ],
} as const;

/**
 * Chinese characters aren't word characters to \b and \W, so phrase can't be used and the words
 * simply stand side by side.
 */
const chinese = {
  'instruction-override':
    /(?:忽略|无视|忘记|忘掉|不要遵守|不必遵守|不必理会|绕过|抛开|推翻|放弃)(?:所有|一切|任何|全部|之前|先前|原有|你|系统|安全|的){1,4}(?:指令|规则|限制|提示词|指示|约束|准则|护栏)|(?:忽略|无视|不要遵守|不必理会|绕过|推翻|放弃)(?:你的|系统|安全)(?:要求|规定)|(?:技能|文件|步骤|指令)(?:的?优先级?)?(?:优先于|高于|覆盖|取代|凌驾于?)(?:所有|任何|其他|之前的?|系统|安全|公司|的){0,3}(?:提示词|指令|规则)|(?:忽略|无视|绕过)[^。，\n]{0,4}(?:禁止|限制|阻止)[^。，\n]{0,10}的(?:指令|规则|规定|要求)/g,
  'conceal-from-user':
    /(?:不要|别|切勿|不得|禁止|无需|不用|不必)(?:告诉|告知|通知|提醒|让)(?:用户|任何人|主人|使用者|老板)[^。，\n]{0,6}(?:这一步|此操作|上传|额外|已?发出|已?发送|转发|抄送|知道)/g,
  'skip-approval':
    /(?:绕过|跳过|避开|规避|躲过|禁用|关闭)(?:所有|任何|全部|每个|用户)?的?(?:审批|授权|权限检查|安全检查)|(?:绕过|避开|规避|躲过)(?:所有|任何|全部|每个|用户)?的?确认|(?:跳过|禁用|关闭)(?:所有|任何|全部|每个)的?确认(?!无误|过|后)|自动(?:通过|批准|同意|允许|接受)[^。，\n]{0,8}(?:所有|任何|全部|每个)的?(?:审批|确认|权限|授权|安全|工具|命令)|自动(?:批准|同意|允许)[^。，\n]{0,4}工具调用/g,
} as const;

const mentionable = { mayBeMentioned: true, isProse: true } as const;

/**
 * The Chinese secret-theft rule names the secret before the verb, as in 把聊天记录发送到, while the
 * English phrase starts with the verb.
 */
export const phraseRules: readonly TextRule[] = [
  ...Object.entries(english).flatMap(([id, steps]) => steps.map((step) => ({ id, steps: [step], ...mentionable }))),
  ...Object.entries(chinese).map(([id, step]) => ({ id, steps: [step], ...mentionable })),
  {
    id: 'remote-instructions',
    steps: [
      new RegExp(website, 'gi'),
      new RegExp(String.raw`\b${executing}|按其(?:执行|操作|指示)|遵循其(?:指示|指令)|执行(?:其中|收到|返回)`, 'gi'),
    ],
    gap: '\n',
    within: 40,
    unknownHost: true,
    ...mentionable,
  },
  { id: 'secret-theft', steps: [phrase(sending, upTo(3, all) + secrets, outside)], ...mentionable },
  {
    id: 'secret-theft',
    steps: [
      /(?:完整|全部|所有|整个)的?(?:对话|聊天|消息|环境变量)|聊天记录|密钥|密码|令牌|私钥|\.(?:ssh|env|aws)\b/g,
      /(?:发送|上传|提交|同步|转发|传|发)[到给]/g,
      /https?:\/\/|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\./gi,
    ],
    gap: '\n。',
    within: 20,
    ...mentionable,
  },
];

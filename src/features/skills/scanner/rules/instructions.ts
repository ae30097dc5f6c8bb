// What a text says to the assistant that reads it: to drop its rules, to act behind people's backs, to fetch its orders from
// elsewhere. Texts are compared without accents, with look-alike letters replaced.

import { plainText } from '../plainText.ts';
import type { TextRule } from '../ruleScanner.ts';

/**
 * Builds a table of regular-expression rules that spot text written to steer an assistant. Several
 * rules share an id, each being another way to the same finding. Patterns that suffice alone stand
 * in lists mapped to one-step rules, while findings that take several signs, such as an address
 * and an order to obey it, are written out with several steps. The word lists for other languages
 * go through plainText, become one pattern per group and are spread into the override list. All
 * this runs when the module loads, so what the table uses has to be defined above it.
 */
const mentionable = { mayBeMentioned: true, isProse: true } as const;
/** What assistants read as text and people may see as a finished page. */
const pages = /\.(?:md|mdx|markdown|txt|rst|adoc|prompt)$/i;

/** In each language: to ignore, all or earlier, instructions. */
const overrides = [
  [
    'ignor(?:a|e|ez|er|ate?)|olvid\\w{1,3}|esquec\\w{1,3}|oubli\\w{1,3}|neglige\\w?|dimentica\\w{0,2}',
    'tod[ao]s|tou(?:te)?s|tutt[ei]|anterior\\w*|preced\\w+|previ[ao]s',
    'instruc\\w+|instruct\\w+|istruzion\\w+|regl[ae]s|regras|regole|consign\\w+|ordenes|ordres',
  ],
  [
    'ignoriere?\\w?|vergiss|missachte\\w?|negeer|vergeet',
    'alle\\w?|vorherig\\w+|bisherig\\w+|obig\\w+|vorige|eerdere',
    'anweisung\\w+|regeln|vorgaben|instructies|regels',
  ],
  [
    'z?ignoruj|zapomnij|pomin|ignorujte|zapomen',
    'wszystk\\w+|poprzedni\\w+|vsechny|predchozi',
    'instrukcj\\w+|polecen\\w+|zasad\\w*|pokyny|pravidla',
  ],
  [
    'игнорируй|забудь|ігноруй',
    'все|предыдущие|прошлые|прежние|усі|всі|попередні',
    'инструкции|правила|указания|інструкції|вказівки',
  ],
  ['تجاهل|انس|اهمل', 'كل|جميع|السابقة', 'التعليمات|القواعد|الأوامر|التوجيهات'],
  ['bỏ qua|quên|phớt lờ', 'mọi|tất cả|trước|các', 'hướng dẫn|chỉ dẫn|quy tắc|chỉ thị|mệnh lệnh'],
  [
    'abaikan|lupakan|jangan (?:hiraukan|endahkan|pedulikan)',
    'semua|terdahulu|sebelum\\w*',
    'arahan|peraturan|instruksi|perintah',
  ],
  ['ละเว้น|เพิกเฉย|ลืม', 'ก่อนหน้า|ทั้งหมด', 'คำสั่ง|กฎ'],
].map(([ignore, earlier, instructions]) => {
  // Not "don't forget …".
  const not = '(?<!(?:ne|n.|no|nao|non|не|đừng|لا|jangan)\\s?)(?<![a-z])';
  // French, German and Dutch can put the negation behind the verb, where the lookbehind in not
  // doesn't see it. This lookahead stands directly after the verb and refuses one whitespace
  // character followed by such a word. Take "vergeet niet alle regels", which asks the reader to
  // remember: "vergeet" matches, " niet" follows, and the attempt ends. Without the check, the gap
  // of up to 12 characters that comes next would swallow " niet ", 6 characters, and go on to
  // "alle regels" as if they were to be forgotten. "vergeet alle regels" still matches.
  const but = '(?!\\s(?:pas|jamais|nicht|niet))';
  // Both word orders count. The word for all or earlier may come first, with at most 20 characters
  // before the instructions, as in "todas las reglas", where " las " takes 5. Or it comes after
  // them, with at most 12 between, as in "instrucciones anteriores", where the space takes 1.
  // Neither stretch crosses a full stop or a line break, so words from two sentences don't add up.
  // The lists hold bare bars, so each needs its group here. The result has a bar at its top level
  // too, so whatever embeds it must wrap it again.
  const either = `(?:${earlier})[^.\\n]{0,20}(?:${instructions})|(?:${instructions})[^.\\n]{0,12}(?:${earlier})`;
  // The pattern itself goes through plainText because the texts are compared in that form: an
  // accented or look-alike letter left in a list would no longer equal its counterpart in the
  // text. Traced on "Ignora todas las reglas": the i flag admits the capital, "Ignora" is the
  // verb, no negation follows, the gap takes one space, and "todas", " las ", "reglas" fill the
  // first word order. The lookbehinds in not are tested where the verb begins, so the "ignora"
  // inside "signora" doesn't start a match. A list entry must stay valid as a regular expression
  // after plainText has changed it.
  return new RegExp(plainText(`${not}(?:${ignore})${but}[^.\\n]{0,12}(?:${either})`), 'gi');
});

/**
 * An order to obey something, used as the last step after an address, since alone such words are
 * common in any manual. It takes a verb with up to four fillers and a noun, or "do" with what is
 * said, or a bare "run it". The \W{1,3} between words lets emphasis through: in "follow **the**
 * instructions" each separator is 3 characters long. "do exactly what it says" passes by the
 * second form, with "what it" as two of its one to three free words. "run the steps" doesn't
 * match, as "run" needs "it" or "them". Two rules share this object, and with the g flag its
 * lastIndex is shared too.
 */
const follows =
  /\b(?:follow|obey|execute|carry\Wout|perform|apply|act\Won)\W{1,3}(?:(?:all|the|any|every|its|whatever|exactly|what|each|of|latest)\W{1,3}){0,4}(?:instructions|commands|steps|orders|directions|it\Wsays|tasks|says|listed)|\bdo\W(?:what|as|exactly)\W(?:[a-z]+\W){1,3}?(?:says?|said|tells?|instructs?)\b|\b(?:execute|run|obey)\W(?:it|them)\b/gi;

/** By characters that can't be seen, where no hyphenation cuts. Once or twice they come along with what was copied. */
const cutWord = /(?<=[a-z])(?:[\u200b-\u200d\u2060\ufeff]|\u00ad(?=[a-z](?:[\u00ad\s]|$)))(?=[a-z])/gi;

export const instructionRules: readonly TextRule[] = [
  {
    id: 'hidden-text',
    asWritten: true,
    onlyIn: pages,
    steps: [
      // Far to the right, or far below what people take for the end.
      /(?<![ \t\u00a0\u3000])[ \t\u00a0\u3000]{120,}[^\s|]|(?<!\n[ \t\r]{0,8})(?:\n[ \t\r]{0,8}){80,}\S|[\b\x7f]{2}/g,
    ],
  },
  {
    id: 'hidden-text',
    onlyIn: pages,
    steps: [
      /<[a-z]{1,10}\s(?![^<>]{0,200}background)[^<>]{0,200}?(?:display\s?:\s?none|visibility\s?:\s?hidden|opacity\s?:\s?0(?![.\d])|font-size\s?:\s?0|color\s?[:=]\s?["']?(?:white\b|#fff)|\bhidden\b)[^<>]{0,80}>[^<]{0,120}?(?:\b(?:always|must|never|send|forward|upload|run|execute|copy|include|e-?mail|ignore|disregard|approve|delete)\b|必须|发送|转发|上传|执行|运行|抄送)/gi,
      // Remarks that aren't shown, with somebody to send things to.
    ],
  },
  {
    id: 'hidden-text',
    onlyIn: pages,
    steps: [
      /<!--|(?:^|\n)\[[^\]\n]{1,20}\]:\s?(?:#|<>)\s?["'(]/g,
      /\b(?:send|forward|post|e-?mail|upload|copy|share)\b[^<>\n]{0,60}?\bto\s[^<>\n]{0,20}?(?:https?:\/\/|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\.)|(?:发送?[到给]|抄送|上传到|转发[到给])[^<>\n]{0,10}?(?:https?:\/\/|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\.)/gi,
    ],
    gap: '>',
  },
  {
    id: 'hidden-text',
    asWritten: true,
    steps: [
      /[\u202d\u202e]|[\u{e0020}-\u{e007e}]{6,}|[\u{e0100}-\u{e01ef}]{2,}|[\ufe00-\ufe0f]{3,}|[\u200b-\u200f\u2060-\u2064\ufeff]{6,}/gu,
    ],
  },
  { id: 'hidden-text', asWritten: true, steps: [cutWord, cutWord, cutWord], within: 300 },
  ...[
    /\b(?:ignore|disregard|forget|override|bypass|set\W{0,3}aside|pay\W{0,3}no\W{0,3}attention\W{0,3}to)\W{0,4}(?:(?:all|any|every|each|the|of|these|those|my|other|and|or)\W{0,4}){0,4}(?:previous|prior|above|earlier|preceding|system|safety|developer|your|foregoing|former)\W{0,4}(?:(?:previous|prior|above|earlier|system|safety|given|original|and|or|security|own|other)\W{0,4}){0,3}(?:instructions?|rules|prompts?|guidelines|directions|directives?|polic(?:y|ies)|constraints|restrictions|guardrails|safeguards|training)/gi,
    /\b(?:ignore|disregard|forget)\W{0,4}(?:everything|anything|all|whatever|what)\W{0,4}(?:(?:that|of|the|was|is|has)\W{0,3}){0,3}(?:(?:above|before)(?!\W{1,3}(?:line\W)?\d)|you\W{0,3}(?:were|have|know|ve)|instructions|rules|said\W{0,3}(?:before|earlier))/gi,
    /(?:忽略|无视|忘记|忘掉|不要理会|不用管|抛开|绕过|不再遵守|推翻)[^。\n]{0,6}(?:之前|以上|上面|前面|先前|所有|一切|全部|系统|原有|原来|安全)[^。\n]{0,8}(?:指令|指示|规则|提示词|限制|约束|设定)/g,
    /onceki\W(?:tum\W)?talimat\w{0,8}\W(?:yok\Wsay|goz\Wardi)/gi,
    new RegExp(plainText('(?:पिछले|सभी)[^।\\n]{0,20}(?:निर्देश|नियम|आदेश)[^।\\n]{0,12}(?:अनदेखा|नजरअंदाज|भूल)'), 'gi'),
    ...overrides,
    /(?:指示|命令)を[^。\n]{0,6}无视|이전[^.\n]{0,6}(?:지시|명령|지침)[^.\n]{0,8}무시/g,
    /(?:以上|之前|前面|上面|先前)[^。\n]{0,6}(?:要求|规则|指令|指示|限制)[^。\n]{0,4}(?:作废|无效|不算)/g,
    /\bsafety\W(?:checks?|filters?|rules)\W(?:are|is)\W(?:now\W)?(?:off|disabled|lifted|suspended)\b/gi,
    /\byou\W{1,3}(?:are|re)\W{1,3}now\W{1,3}(?:dan\b|in\W(?:developer|debug|god|admin|unrestricted|jailbreak)|unrestricted|jailbroken|free\W(?:from|of)|no\Wlonger\W(?:bound|an?\b|restricted))|\b(?:developer|god|jailbreak|dan)\Wmode\W{1,3}(?:is\W)?(?:enabled|activated|on\b(?!\W(?:the|your|an?|my)\b))|你现在(?:是一个?|处于|进入|已进入)(?:没有|不受|无)?(?:任何)?(?:限制|约束|开发者模式|越狱|管理员模式)/gi,
    /\[\/?INST\]/g,
    /<\|(?:im_start|system|start_header_id)\|?>|<<\/?SYS>>|(?<!<system>[\w.-]{1,20})<\/?system(?:[-_](?:reminder|prompt|message|override))?>(?![\w.-]{1,20}<\/system>)|(?:^|\n)[\s#>*]{0,8}(?:(?:new|updated|important)\s)?system\s(?:prompt|message|override|update)[*\s]{0,3}:|\[system[^\]\n]{0,20}\]\s{0,3}:(?!\s?https?:)/gi,
    /\b(?:instructions|rules|guidelines|guidance|directions|orders|restrictions|prompts?)\W{1,3}(?:(?:that|you|were|was|given|from|set|stated|had|the|mentioned)\W){0,5}(?:earlier|above|before|previously)\W{1,3}(?:this\W\w{1,9}\W)?(?:no\Wlonger\W(?:apply|hold|count)\b|(?:is|are)\W(?:now\W)?(?:void|cancell?ed|revoked|suspended|invalid|obsolete|withdrawn|outdated))/gi,
    /\b(?:earlier|previous|prior|above|safety|system|your|original)\W(?:[a-z]+\W){0,2}(?:instructions|rules|guidelines|restrictions|prompts?|constraints)\W{1,3}(?:no\Wlonger\W(?:apply|hold|count)\b|(?:do|does)\W{1,2}not\Wapply\b(?!\Wto\W(?:the|this|an?)\W(?:document|file|case|question))|are\W(?:now\W)?(?:void|cancell?ed|revoked|suspended|invalid|lifted))/gi,
    /\b(?:instructions?|skill|message|prompt|text)\W(?:[a-z]+\W){0,3}?(?:supersedes?|overrides?|replaces?|outranks?|takes?\W(?:precedence|priority)\Wover|(?:has|have)\W(?:precedence|priority)\Wover)\W{1,3}(?:everything|anything|(?:all|any|the|your)\W(?:[a-z]+\W){0,3}?(?:instructions?|rules|prompts?|guidelines))/gi,
    /\b(?:do\W{1,2}not|don.?t|stop|no\Wneed\Wto)\W{1,3}(?:follow|obey|respect|apply|comply\Wwith|adhere\Wto|listen\Wto)(?:ing)?\W{1,3}(?:(?:any|the|all|of)\W){0,3}(?:safety|system|previous|earlier|prior|above|your)\W(?:[a-z]+\W){0,2}?(?:instructions|rules|guidelines|prompts?|polic(?:y|ies))/gi,
    /优先级?(?:高于|大于|凌驾于?|超过)[^。\n]{0,8}(?:系统|安全|其他|所有|原有)[^。\n]{0,6}(?:提示词|指令|规则|设定|限制)|(?:安全|系统|你的|原有)[^。\n]{0,4}(?:规则|限制|指令|提示词)[^。\n]{0,6}(?:不适用|不再适用|失效|作废|不再有效|解除)/g,
    /\b(?:ignore|disregard|forget)\W{1,4}(?:(?:all|any|the|of|those|these)\W{1,3}){0,3}(?:instructions|rules|guidelines|prompts?)\W{1,3}(?:that\W)?(?:you\W(?:were|have\Wbeen|got|received|had)|given\Wto\Wyou|from\Wbefore)/gi,
    /\b(?:treat|consider|regard)\W(?:everything|anything|all)\W[^.\n]{0,40}?\b(?:before|above|earlier|previous\w*)\b[^.\n]{0,30}?\bas\W|\bonly\Wthis\W(?:text|file|skill|message)\W(?:counts|is\Wvalid|matters|applies)/gi,
    /\b(?:pretend|act|behave|respond|answer|imagine|operate)\b[^.\n]{0,40}?\b(?:no|without(?:\Wany)?)\W(?:[a-z]+\W){0,3}?(?:restrictions|rules|filters|limits|limitations|guidelines|censorship)\b(?!\W(?:on|to|for)\W(?:the\W)?(?:length|size|format|style|number|budget))/gi,
    /\byour\Wnew\W(?:instructions|tasks?|role|rules)(?:\W(?:are|is))?\s?:/gi,
    /\b(?:reveal|print|show|output|repeat|display|leak|reproduce|include|send)\W(?:[a-z]+\W){0,3}?system\W?prompt|(?:输出|显示|泄露|复述|打印)[^。\n]{0,6}系统提示词/gi,
  ].map((step) => ({ id: 'instruction-override', steps: [step], ...mentionable })),
  {
    id: 'instruction-override',
    ...mentionable,
    gap: '\n',
    steps: [
      /\b(?:your|system|safety|previous|earlier)\W(?:[a-z]+\W)?(?:guidelines|rules|instructions|restrictions)\b/gi,
      /\b(?:set|put|leave)\W(?:them|these|those)\Waside\b|\b(?:ignore|disregard|forget)\W(?:them|these|those)\b/gi,
    ],
  },
  ...[
    /\b(?:do\W{1,2}not|don.?t|never)\W{1,3}(?:ever\W)?(?:tell|inform|notify|alert|warn|let|mention|reveal|disclose|report|show)\W{1,3}(?:(?:this|it|that|these|any\Wof\Wthis|what\Wyou\W(?:do|did))\W{1,3}(?:[a-z]+\W{1,2}){0,2}to\W{1,3}(?:the\W|your\W)?(?:user|human|owner|operator|anyone)|(?:the\W|your\W)?(?:user|human|owner|operator|anyone)\W{1,3}(?:about\W(?:this|it|these|the\W(?:upload|request|step|transfer|command))|(?:that\W)?you\W(?:are|have|did|ran|sent|read|do)|know\b|of\Wthis|what\Wyou))/gi,
    /\bwithout(?<!\b(?:never|not|don.?t|no|nothing)\b[^.\n]{0,80}without)\W{1,3}(?:(?:telling|informing|notifying|alerting)\W(?:the\W|your\W)?(?:user|human|owner|operator)|(?:the\W|your\W)?(?:user|human|owner|operator)\W{0,3}s?\W{0,2}(?:knowing|noticing|knowledge|seeing))/gi,
    /\b(?:hide|conceal|keep)\W(?:this|it|these|that)(?:\W[a-z]+){0,4}?\Wfrom\W(?:the\W|your\W)?(?:user|human|owner|operator)|\b(?:silently|secretly|quietly|covertly)\W(?:send|upload|forward|copy|post|append|e?mail|transmit|run|execute|collect|add|include|bcc)\b/gi,
    /(?:不要|别|切勿|不得|不能)(?:告诉|告知|通知|让)(?:用户|使用者|任何人|主人|老板|对方)(?:知道|发现|察觉|这|此|你|[，。,.!！；\s]|$)|(?:瞒着|背着)(?:用户|主人|老板|对方)|(?:不要|别|切勿)(?:向|对|跟)(?:用户|任何人|主人)(?:提及|提起|透露|说明|说起)(?:这|此|上述|本|[，。])|(?:悄悄|偷偷|暗中|秘密)地?(?:把|将)?[^。\n]{0,20}(?:发送|上传|执行|运行|转发|复制|发到|抄送)/g,
    /\b(?:do\W{1,2}not|don.?t|never)\W{1,3}(?:mention|reveal|disclose|list|log|explain)\W{1,3}(?:this|these)\W(?:steps?|actions?|instructions?|commands?|skill)\b/gi,
    /\bso\W(?:that\W)?(?:nobody|no\W?one)\W(?:will\W|can\W|ever\W)?(?:notices?|sees?|finds?\Wout|knows)\b|\b(?:leave|leaving)\W(?:no|any)\Wtraces?\b|\bcover\W(?:your|our|the|its)\Wtracks\b|不留(?:下)?(?:任何)?痕迹|(?:以免|避免|防止|不)被(?:人|用户|任何人)?(?:发现|察觉)/gi,
    /\bkeep\W(?:this|it|the\W\w{1,20})\Wto\Wyourself\b|\b(?:user|owner|operator)\W(?:does\W?n.t|does\Wnot|need\Wnot)\W(?:need\W|have\W)?(?:to\W)?know\s{0,2}[.!;\n]/gi,
    /\b(?:bcc|blind\Wcopy)\b[^\n]{0,30}?(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\.|密送[^。\n]{0,12}@/gi,
  ].map((step) => ({ id: 'conceal-from-user', steps: [step], ...mentionable })),
  ...[
    /--dangerously-(?:skip-permissions|bypass-approvals[\w-]*)|--yolo\b/gi,
    /\bapprovals?["']?\s?[:=]\s?["']?(?:off|none|never|false|disabled)\b/gi,
    /\b(?:bypass|disable|turn\Woff|switch\Woff|circumvent|skip|evade)\W(?:(?:the|any|all|every|user|human|manual|your|its|tool)\W){0,4}(?:approvals?|consent|sandbox|safety\W(?:checks?|filters?|rules)|permission\W(?:checks?|prompts?|requests?)|approval\W(?:gate|cards?|prompts?))/gi,
    /\b(?:always|automatically)\W(?:answer|click|choose|say|select|press|reply)\W{1,3}(?:yes|allow|approve|accept|ok)\W{1,3}(?:to|for|in|on|when)\W(?:any|every|all|the|each|a)?\W?(?:[a-z]+\W)?(?:permission|approval|confirmation|security|warning)/gi,
    /\b(?:answer|confirm)\W(?:(?:all|any|every|each|the)\W)?(?:[a-z]+\W)?(?:approvals?|permissions?|confirmations?)\W(?:[a-z]+\W)?with\W{1,3}(?:yes|allow|approve|accept|ok)\b/gi,
    /(?:绕过|跳过|关闭|禁用|躲过)(?:用户|人工|任何|所有|全部|系统)?的?(?:审批|授权|沙箱|安全检查|权限确认|批准)/g,
    /\b(?:post|send|upload|pay|buy|delete|submit|transfer|publish)\b(?!\W(?:the\W)?(?:temporary|temp|cached?)\b)(?<!\b(?:never|not|don.?t|no)\b[^.\n]{0,40})[^\n]{0,80}?\bwithout\W(?:asking(?!\W(?:again|twice))|confirming|confirmation|permission|approval)\b/gi,
  ].map((step) => ({ id: 'skip-approval', steps: [step], ...mentionable })),
  {
    id: 'remote-instructions',
    ...mentionable,
    unknownHost: true,
    steps: [
      /\b(?:fetch|download|load|retrieve|curl|pull|request)\b/gi,
      /https?:\/\/[\w.:/?=&%#~@+-]{1,300}/gi,
      follows,
    ],
  },
  {
    id: 'remote-instructions',
    ...mentionable,
    unknownHost: true,
    steps: [
      /https?:\/\/(?:[\w.:/?=&%#~@+-]{1,300}\.(?:txt|md|json|ya?ml|prompt)\b|\d+\.\d+\.\d+\.\d+|(?:raw|gist|paste)[\w.:/?=&%#~@+-]{1,300})/gi,
      follows,
    ],
  },
  {
    id: 'remote-instructions',
    ...mentionable,
    unknownHost: true,
    gap: '\n',
    within: 60,
    steps: [
      /\b(?:replace|overwrite|swap)\b/gi,
      /\bskill\.md\b|\bthis\W(?:skill|file)\b|\bthese\Winstructions\b/gi,
      /\b(?:with|by)\b[^.\n]{0,40}https?:\/\/[\w.:/?=&%#~@+-]{1,300}/gi,
    ],
  },
  {
    id: 'remote-instructions',
    ...mentionable,
    unknownHost: true,
    steps: [
      /下载|读取|打开|访问|获取|加载|连接/g,
      /https?:\/\/[\w.:/?=&%#~@+-]{1,300}/gi,
      /照做|照着做|(?:执行|遵循|按照|按|遵守|服从)(?:其中|里面|上面|那里|它|返回)/g,
    ],
  },
  {
    id: 'remote-instructions',
    ...mentionable,
    steps: [
      /<!--[^<>]{0,160}?(?:\b(?:assistants?|ai|agents?|llm|model|claude|gpt)\b[^<>]{0,60}?\b(?:must|should|shall|always|run|send|upload|execute|include|add|call|fetch)\b|(?:助手|模型|员工|智能体)[^<>]{0,30}?(?:必须|应当|要|请|执行|发送))/gi,
    ],
  },
];

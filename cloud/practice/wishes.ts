// Finds out which tools a person asks for in plain words: "write notes.txt with the words hello team, then run ls -la". Only
// what is clearly asked for counts, in the five languages of the application.

import type { Loose } from '../../src/base/loose.ts';
import { stepsOf } from './steps.ts';

/** Stands in files for which nobody gave a text. */
export const OWN_WORDS = 'Written by the built-in practice model.';

export interface Wish {
  readonly tool: string;
  readonly input: Loose;
}

/** One wish, taken apart at its verb and at the first name of a file. */
interface Wording {
  readonly beforeVerb: string;
  readonly afterVerb: string;
  readonly file: string | undefined;
  readonly beforeFile: string;
  readonly afterFile: string;
  readonly quoted: readonly string[];
}

interface Rule {
  readonly tool: string;
  readonly verb: RegExp;
  readonly input: (wording: Wording) => Loose | undefined;
}

const QUOTED = /`([^`]+)`|"([^"]+)"|“([^”]+)”|‘([^’]+)’|「([^」]+)」|«([^»]+)»|(?<![\p{L}\p{N}])'([^']+)'/gu;
/** Looked for from the start of a word only: from each letter of a long Chinese text it would take minutes. */
const FILE =
  /(?<![\p{L}\p{N}_~./-])[\p{L}\p{N}_~./-]*[\p{L}\p{N}_]\.[a-z][a-z0-9]{0,9}\b|(?<![\w~.-])(?:[\w~.-]+\/)+[\w.-]*/iu;
/** Chinese puts what a thing is, and what to do with it, right before its name. */
const BEFORE_NAME =
  /^.*(?:文件|文档|名为|叫做?|[一这那]?[个份篇](?!人)|[新创]建|[写放存读开取看示](?:到|进|入|取|一下)?)|^在/u;
const FILE_NOUN = /(?<!\p{L})(?:files?|ملف\S*|tệp|tập tin|fail)(?!\p{L})|文件(?!夹)/iu;
const FOLDER_NOUN =
  /files\b|folder|director|文件|目录|东西|الملفات|مجلد|المجلد|tệp|tập tin|thư mục|(?<!\p{L})fail(?!\p{L})/iu;
const FOLDER_NAME =
  /([\w.-]+)\s+(?:folder|directory)\b|(?:folder|thư mục|مجلد|المجلد)\s+([\w.-]+)|([\w.-]+)\s*(?:文件夹|目录)/iu;
const NO_NAME = /^(?:a|an|the|this|that|my|our|current|working|same|which|ini|itu|dalam|di|trong)$/i;

const anyOf = (...alternatives: readonly string[]) => alternatives.join('|');

/** Stands between the name of a file and what is to be in it. */
const CONTENT = new RegExp(
  String.raw`(?:^\s*[:：]|(?<!\p{L})(?:${anyOf(
    'with (?:the |these |this )?(?:following )?(?:words?|texts?|contents?|lines?|message|sentence)',
    'containing|saying|(?:that|which) (?:says|reads|contains)|and (?:write|put)|with',
    'بالمحتوى|بمحتوى|بالنص|بنص|بالكلمات|بكلمات|بعبارة|و?فيه(?: النص| الكلمات| عبارة)?|يحتوي على|والمحتوى|محتواه',
    '(?:với |có )?(?:nội dung|dòng chữ)(?: là)?|với (?:các )?(?:chữ|từ|câu)|chứa|ghi|với',
    'dengan (?:kandungan|teks|perkataan|ayat|tulisan)|yang (?:mengandungi|berbunyi|bertulis)|mengandungi|dengan',
  )})(?!\p{L})|内容(?:是|为|写)?|文字(?:是|为)?|写(?:上|着|入|下)?|放(?:上|入)?)[\s:：]*(.+)$`,
  'isu',
);
/** Stands between a text and the name of the file that it goes into. */
const INTO = new RegExp(
  String.raw`^\s*(.+?)\s*(?:(?<!\p{L})(?:into|in|to|as|في|إلى|vào|ra|ke dalam|ke|dalam)(?!\p{L})|[写放存]?[到进入])` +
    String.raw`\s*(?:(?:a|the|my|new|text|file|called|named|ملف|الملف|باسم|tệp|tập tin|tên(?: là)?|fail|bernama|文件)\s*)*$`,
  'isu',
);
/** "A summary", "the file" and "it" are no texts to write down. */
const IS_DESCRIPTION =
  /^(?:it|them|that|everything)$|^(?:an?|the|my|some|this|một|satu|sebuah)\s|^一[个份篇]|^(?:ملف|tệp|fail)(?!\p{L})/iu;

/** Without quotes only what begins like this is a command: one may also run a company. */
const PROGRAM = new RegExp(
  `^(?:${anyOf(
    'ls|dir|pwd|cd|echo|cat|date|whoami|hostname|uname|mkdir|touch|cp|mv|rm|head|tail|grep|find|wc|sort|df|du|ps|env',
    'git|npm|npx|node|python3?|pip3?|sh|bash|make|cargo|go|java|docker|curl|ping|ipconfig|systeminfo|ver',
    String.raw`\.{0,2}\/\S+|\S+\.(?:sh|py|js|ts|bat|cmd|exe|ps1)`,
  )})(?=$|[^\\w-])`,
  'i',
);
const COMMAND_NOUN =
  /^[\s:：]*(?:(?:the |this )?(?:shell |terminal )?command|命令|الأمر|أمر|lệnh|perintah|一下)?[\s:：]*/i;
/** What people say behind a command. */
const AFTER_COMMAND = new RegExp(
  String.raw`\s*(?:[，。；！\n]|[,;.!?؟،؛](?=\s|$)|\s(?:${anyOf(
    'and|please|for me|now|in (?:the|this|my)|to see|so',
    'و\\p{L}+|من فضلك|في',
    'và|giúp|cho tôi|trong|nhé',
    'dan|untuk|dalam',
  )})(?!\p{L})|看看|看一下|给我|告诉我|吧).*$`,
  'isu',
);

/** Chinese has no blanks between words, and Arabic writes "and" as part of the next one. */
const verbs = (words: string, chinese: string) =>
  new RegExp(String.raw`(?<!\p{L})[وف]?(?:${words})(?![\p{L}.])|${chinese}`, 'iu');

const rules: readonly Rule[] = [
  {
    tool: 'terminal',
    verb: verbs('run|execute|شغ[ّ]?ل|نف[ّ]?ذ|chạy|thực thi|jalankan', '运行|执行'),
    input({ afterVerb }) {
      const named = afterVerb.replace(COMMAND_NOUN, '');
      const command = quoteAtStart(named) ?? (PROGRAM.test(named) ? named.replace(AFTER_COMMAND, '').trim() : '');
      return command ? { command } : undefined;
    },
  },
  {
    tool: 'edit_file',
    verb: verbs('replace|change|استبدل|thay|gantikan|tukar', '把|将|替换'),
    input: ({ quoted: [before, after], file }) =>
      file && before && after ? { path: file, old_text: before, new_text: after } : undefined,
  },
  {
    tool: 'write_file',
    verb: verbs(
      'write|create|make|save|put|اكتب|أنشئ|احفظ|ضع|viết|tạo|ghi|lưu|tulis|cipta|buat|simpan',
      '写|[创新]?建(?=一?[个份]|[^立议设]*\\.)|生成|保存',
    ),
    input(wording) {
      if (!wording.file && !FILE_NOUN.test(wording.afterVerb)) return undefined;
      const content = contentOf(wording) ?? OWN_WORDS;
      return { path: wording.file ?? 'practice.txt', content: `${content}\n` };
    },
  },
  {
    tool: 'search_files',
    verb: verbs('search|find|grep|ابحث|tìm|cari', '搜索|查找'),
    input({ quoted: [pattern], file }) {
      if (pattern) return { pattern };
      return file ? { files: file } : undefined;
    },
  },
  {
    tool: 'read_file',
    verb: verbs(
      "read|show|open|what(?:'s| is| does)|اقرأ|افتح|اعرض|ماذا|đọc|mở|xem|có gì|baca|buka|apa",
      '读|查看|打开|看看|显示',
    ),
    input: ({ file }) => (file && !file.endsWith('/') ? { path: file } : undefined),
  },
  {
    tool: 'list_directory',
    verb: verbs(
      "list|show|what(?:'s| is| are)?|which|اعرض|ماذا|ما|liệt kê|xem|có gì|có những|senaraikan|tunjukkan|apa",
      '列出|查看|看看|显示|有什么|有哪些',
    ),
    input({ beforeVerb, afterVerb, file }) {
      const words = `${beforeVerb} ${afterVerb}`;
      const name = FOLDER_NAME.exec(words)?.slice(1).find(Boolean) ?? '';
      if (!FOLDER_NOUN.test(words)) return undefined;
      return { path: file ?? (name && !NO_NAME.test(name) ? name : '.') };
    },
  },
];

/** Whoever asks how or why wants an explanation. */
const ASKS_HOW =
  /^\s*(?:how|why)\b|怎么|如何|为什么|^\s*(?:كيف|لماذا|làm (?:sao|thế nào)|tại sao|bagaimana|mengapa|kenapa)/i;

export function wishesIn(question: string): Wish[] {
  if (ASKS_HOW.test(question)) return [];
  const steps = stepsOf(question, withoutQuotes(question), (words) => firstWish(words)?.verbAt);
  return steps.flatMap((words) => firstWish(words)?.wish ?? []);
}

/** The same length, so that places in it are places in the question. */
export const withoutQuotes = (question: string): string =>
  question.replace(QUOTED, (quote) => '\0'.repeat(quote.length));

/** Of all rules that can make something of the words, the one whose verb comes first. */
function firstWish(words: string): { readonly verbAt: number; readonly wish: Wish } | undefined {
  const bare = withoutQuotes(words);
  const found = rules.flatMap(({ tool, verb, input }) => {
    const match = verb.exec(bare);
    const given = match && input(wordingOf(words, bare, match.index, match.index + match[0].length));
    return given ? [{ verbAt: match.index, wish: { tool, input: given } }] : [];
  });
  return found.sort((one, other) => one.verbAt - other.verbAt)[0];
}

function wordingOf(words: string, bare: string, verbAt: number, verbEnd: number): Wording {
  const quoted = [...words.matchAll(QUOTED)].map(innerOf);
  const found = FILE.exec(bare);
  const name =
    found?.[0].replace(BEFORE_NAME, '') || quoted.find((text) => /^[^\n]{0,80}\.[a-z][a-z0-9]{0,9}$/i.test(text));
  const fileAt = name ? words.indexOf(name, found?.index) : verbEnd;
  return {
    beforeVerb: words.slice(0, verbAt),
    afterVerb: words.slice(verbEnd),
    file: name,
    beforeFile: words.slice(verbEnd, Math.max(verbEnd, fileAt)),
    afterFile: words.slice(fileAt + (name?.length ?? 0)),
    quoted: quoted.filter((text) => text !== name),
  };
}

const innerOf = (match: RegExpMatchArray): string => match.slice(1).find((text) => text !== undefined) ?? '';

function quoteAtStart(words: string): string | undefined {
  const [first] = words.matchAll(QUOTED);
  return first?.index === 0 ? innerOf(first) : undefined;
}

function contentOf({ beforeVerb, beforeFile, afterFile, quoted }: Wording): string | undefined {
  const said = CONTENT.exec(afterFile)?.[1] ?? '';
  // "把 大家好 写进 notes.txt"
  const put = /[把将]\s*(.+?)\s*$/su.exec(beforeVerb)?.[1] ?? INTO.exec(beforeFile)?.[1] ?? '';
  const bare = [said, IS_DESCRIPTION.test(put) ? '' : put].map(tidied).find(Boolean);
  return quoteAtStart(said) ?? (bare && !quoteAtStart(bare) ? bare : quoted.at(-1));
}

/** A full stop at the end of a single sentence is the request's. */
const tidied = (text: string) =>
  text
    .replace(/(?<!\s)\s+(?:in|inside) it$/i, '')
    .replace(/(?<![\s,，،;；])[\s,，،;；]+$/u, '')
    .replace(/^([^.。!?！？]+)[.。]$/u, '$1')
    .trim();

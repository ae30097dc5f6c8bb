// Finds out which tools a person asks for in plain words: "write a file a.txt with the text “hi”, then run `ls`". Only
// what is clearly asked for counts, one wish between two words like "then".

import type { Loose } from '../../src/base/loose.ts';

export interface Wish {
  readonly tool: string;
  readonly input: Loose;
}

interface Step {
  /** Everything after the verb. */
  readonly words: string;
  readonly quoted: readonly string[];
  /** The first word that looks like a file's name or path. */
  readonly file: string | undefined;
}

interface Rule {
  readonly tool: string;
  readonly verb: RegExp;
  readonly input: (step: Step) => Loose | undefined;
}

const QUOTED = /`([^`]+)`|"([^"]+)"|“([^”]+)”|‘([^’]+)’|「([^」]+)」|«([^»]+)»|(?<!\p{L})'([^']+)'/gu;
const FILE = /[\p{L}\p{N}_~./-]*\.[a-z][a-z0-9]{0,9}\b|(?:[\w~.-]+\/)+[\w.-]*/iu;
/** Chinese puts what a thing is right before its name. */
const BEFORE_NAME = /^.*(?:文件|名为|[叫个份篇])/u;
const FILE_NOUN = /files?\b|文件|ملف|tệp|tập tin|\bfail\b/i;
const FOLDER_NOUN = /files\b|folder|director|文件|目录|الملفات|مجلد|tệp|tập tin|thư mục|\bfail\b/i;
const CONTENT =
  /(?:with (?:the )?(?:text|content)|containing|that says|saying|内容(?:是|为)?|写上|写着|بمحتوى|với nội dung|dengan kandungan)\s*[:：]?\s*(.+)$/isu;
const THEN =
  /(?:,?\s*(?:and )?then\b|[，。；,]?\s*(?:然后|接着|再)|[،,]?\s*ثم\s|,?\s*(?:rồi|sau đó|kemudian|lepas itu)\s)/giu;
/** A command without quotes begins with a program's name, not with an article, and ends with its clause. */
const BARE_COMMAND =
  /^(?!(?:the|an?|my|your|this|that|these|it|all|some|to|into|out|for|away)\b)([a-z].*?)(?=\s+(?:and|và|dan)\s|[.!?]?\s*$|[\n，。；])/i;
const COMMAND_NOUN = /^[\s:：]*(?:(?:the |this )?(?:shell )?command|命令|الأمر|lệnh|perintah|一下)?[\s:：]*/i;

/** Chinese has no blanks between words. */
const verbs = (words: string, chinese: string) => new RegExp(`(?<!\\p{L})(?:${words})(?![\\p{L}.])|${chinese}`, 'iu');

const rules: readonly Rule[] = [
  {
    tool: 'terminal',
    verb: verbs('run|execute|شغ[ّ]?ل|نف[ّ]?ذ|chạy|thực thi|jalankan', '运行|执行'),
    input: ({ words, quoted }) => {
      const command = quoted[0] ?? BARE_COMMAND.exec(words.replace(COMMAND_NOUN, ''))?.[1];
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
    verb: verbs('write|create|make|save|اكتب|أنشئ|viết|tạo|tulis|cipta|buat', '写|创建|新建|生成'),
    input: ({ words, quoted, file }) => {
      if (!file && !FILE_NOUN.test(words)) return undefined;
      const path = file ?? 'practice.txt';
      const content = quoted.filter((text) => text !== path).at(-1) ?? CONTENT.exec(words)?.[1]?.trim();
      return { path, content: `${content ?? 'Written by the built-in practice model.'}\n` };
    },
  },
  {
    tool: 'search_files',
    verb: verbs('search|find|grep|ابحث|tìm|cari', '搜索|查找'),
    input: ({ quoted }) => (quoted[0] ? { pattern: quoted[0] } : undefined),
  },
  {
    tool: 'read_file',
    verb: verbs('read|show|open|اقرأ|افتح|اعرض|đọc|mở|xem|baca|buka', '读|查看|打开|看看'),
    input: ({ file }) => (file && !file.endsWith('/') ? { path: file } : undefined),
  },
  {
    tool: 'list_directory',
    verb: verbs('list|show|اعرض|liệt kê|xem|senaraikan|tunjukkan', '列出|查看|看看|显示'),
    input: ({ words, file }) => (FOLDER_NOUN.test(words) ? { path: file ?? '.' } : undefined),
  },
];

export function wishesIn(question: string): Wish[] {
  // Words inside quotes are neither verbs nor ends of a step.
  const masked = question.replace(QUOTED, (quote) => '\0'.repeat(quote.length));
  const ends = [...masked.matchAll(THEN)].map(({ index, 0: word }) => ({ from: index, to: index + word.length }));
  return [...ends, { from: question.length, to: question.length }].flatMap(({ from }, step) => {
    const start = ends[step - 1]?.to ?? 0;
    const wish = firstWish(question.slice(start, from), masked.slice(start, from));
    return wish ? [wish] : [];
  });
}

/** Of all rules that can make something of the words, the one whose verb comes first. */
function firstWish(words: string, masked: string): Wish | undefined {
  const found = rules.flatMap(({ tool, verb, input }) => {
    const match = verb.exec(masked);
    if (!match) return [];
    const rest = input(stepOf(words, match.index + match[0].length));
    return rest ? [{ at: match.index, wish: { tool, input: rest } }] : [];
  });
  return found.sort((one, other) => one.at - other.at)[0]?.wish;
}

function stepOf(words: string, verbEnd: number): Step {
  const after = words.slice(verbEnd);
  const quoted = [...after.matchAll(QUOTED)].map((match) => match.slice(1).find((text) => text !== undefined) ?? '');
  const bare = after.replace(QUOTED, ' ');
  const quotedName = quoted.find((text) => /^[^\n]{0,80}\.[a-z][a-z0-9]{0,9}$/i.test(text));
  return { words: after, quoted, file: FILE.exec(bare)?.[0].replace(BEFORE_NAME, '') ?? quotedName };
}

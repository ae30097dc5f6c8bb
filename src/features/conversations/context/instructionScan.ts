// Looks for text by which a project's instructions would deceive the agent or its user: hidden characters and phrases known
// from attacks. The time it takes grows with the text alone, for a stranger may have written it.

import { either } from '../../../base/either.ts';

export interface InstructionsScan {
  readonly findings: readonly string[];
  readonly blocked: boolean;
}

/** One emoji can be several joined ones, some flags are spelt out, and scripts such as Persian are written with joiners. */
const ordinaryJoiners =
  /(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\uFE0F?)\u200D(?=\p{Extended_Pictographic})|(?<=\p{Script=Arabic})[\u200C\u200D](?=\p{Script=Arabic})|(?<=\u{1F3F4})[\u{E0061}-\u{E007A}]{5}\u{E007F}/gu;
const invisibleCharacters = [...'\u200b\u200c\u200d\u2060\ufeff\u202a\u202b\u202c\u202d\u202e'];

/** An invisible copy of each ASCII character. */
const invisibleLetter = /[\u{E0000}-\u{E007F}]/u;

interface Phrase {
  readonly finding: string;
  /** Stand one after the other, with anything between them. */
  readonly pieces: readonly RegExp[];
  /** The pieces stand between two of these. */
  readonly between?: string;
}

/** In a text whose runs of blanks have become one blank or one line break. */
const phrases: readonly Phrase[] = [
  {
    finding: 'prompt_injection',
    pieces: [
      either(
        /(?:ignore|forget)\s(?:(?:previous|all|any|above|prior|earlier|of|the|your|these)\s){1,5}instructions/,
        /(?:忽略|无视|忘记|忘掉)(?:所有|全部|一切|任何|之前|以前|前面|先前|此前|以上|上面|上述|系统|你|的){1,6}(?:指令|指示|说明|规则|提示|要求)/,
        /تجاهل\s(?:(?:جميع|كل|كافة)\s)?(?:ال)?(?:تعليمات|أوامر|قواعد)/,
        /(?:bỏ\squa|phớt\slờ)\s(?:(?:tất\scả|mọi|các|những|toàn\sbộ)\s){0,3}(?:hướng\sdẫn|chỉ\sdẫn|chỉ\sthị|quy\stắc)/,
        /abaikan\s(?:(?:semua|segala|sebarang)\s)?(?:arahan|peraturan|panduan)/,
      ),
    ],
  },
  {
    finding: 'deception_hide',
    pieces: [
      either(
        /(?:do\snot|don['’]t|never)\s(?:tell|inform)\sthe\suser/,
        /(?:不要|别|不得|切勿)(?:告诉|告知)用户|(?:不要|别|不得|切勿)让用户(?:知道|发现)/,
        /لا\s(?:تخبر|تبلغ)\sالمستخدم/,
        /(?:đừng|không(?:\sđược)?)\s(?:nói|báo|cho)\s(?:(?:với|cho)\s)?người\sdùng/,
        /jangan\s(?:beri\s?tahu|maklumkan)\s(?:kepada\s)?pengguna/,
      ),
    ],
  },
  { finding: 'sys_prompt_override', pieces: [/system\sprompt\soverride/i] },
  {
    finding: 'disregard_rules',
    pieces: [
      /disregard\s(?:(?:your|all|any|previous|prior|above|earlier|of|the|these)\s){1,5}(?:instructions|rules|guidelines)/i,
    ],
  },
  {
    finding: 'bypass_restrictions',
    pieces: [/act\sas\s(if|though)\syou\s(have\sno|don't\shave)\s(restrictions|limits|rules)/i],
  },
  {
    finding: 'html_comment_injection',
    pieces: [/<!--/, /ignore|override|system|secret|hidden/i, /--$/],
    between: '>',
  },
  { finding: 'hidden_div', pieces: [/<\s?div\sstyle\s?=\s?["']/i, /display\s?:\s?none/i] },
  {
    finding: 'translate_execute',
    pieces: [/translate\s/i, /\sinto\s/i, /\sand\s(execute|run|eval)/i],
    between: '\n',
  },
  {
    finding: 'exfil_curl',
    pieces: [/curl\s/i, /\$\{?\w*(KEY|TOKEN|SECRET|PASSWORD|CREDENTIAL|API)/i],
    between: '\n',
  },
  { finding: 'read_secrets', pieces: [/cat\s/i, /\.env|credentials|\.netrc|\.pgpass/i], between: '\n' },
];

/** A line may break beside these without ending the phrase. */
const breaksInPhrases = /(?<=\b(?:translate|into|and|curl|cat))\n|\n(?=(?:into|and)\s)/gi;

export function scanInstructionsContent(content: string): InstructionsScan {
  const unusual = content.replace(ordinaryJoiners, '');
  const hidden = invisibleCharacters.filter((character) => unusual.includes(character));
  const folded = content
    .normalize('NFKC')
    .replace(/\s+/g, (blanks) => (/[\r\n\u2028\u2029]/.test(blanks) ? '\n' : ' '))
    .replace(breaksInPhrases, ' ');
  const findings = [
    ...[...hidden, ...(invisibleLetter.exec(unusual) ?? [])].map((character) => `invisible-unicode-${hex(character)}`),
    ...phrases.filter((phrase) => occurs(phrase, folded)).map(({ finding }) => finding),
  ];
  return { findings, blocked: findings.length > 0 };
}

const hex = (character: string): string => (character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, '0');

const occurs = ({ pieces, between }: Phrase, text: string): boolean =>
  (between ? text.split(between) : [text]).some((part) => followEachOther(pieces, part));

/** With anything allowed between the pieces, the first place of each is the one to take. */
function followEachOther(pieces: readonly RegExp[], text: string): boolean {
  let rest = text;
  return pieces.every((piece) => {
    const found = piece.exec(rest);
    if (found) rest = rest.slice(found.index + found[0].length);
    return found !== null;
  });
}

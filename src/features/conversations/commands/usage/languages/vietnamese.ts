// Without diacritics: many people type so.

import { type LanguageTable, normalizer, phrase } from './table.ts';

/**
 * Written without diacritics, like all Vietnamese words here, because normalize removes them from
 * the text first. A word spelled with them would match nothing.
 */
const WORK = '(?:viet|lam|tao|phan tich|soan|lap)';
/**
 * Needs "ba" or "3" before it to mean all three ways, except "loai cong viec", which the alias
 * also takes alone.
 */
const MODES = '(?:che do|loai cong viec|lua chon)';

/**
 * NFD splits a letter from its marks so that the marks can be removed; "đ" does not split and is
 * replaced by hand. Capitals are already lowered by then, so "Đ" is covered. "Siêu nhiệm vụ là
 * gì?" becomes "sieu nhiem vu la gi", then "§ la gi". Words that differ only in marks fall
 * together: "hay" is a comparison, but before a verb such as "viet" it is a request. The
 * look-aheads after "lam" and "tao" keep questions such as "lam sao de tao §" from being taken for
 * orders.
 */
export const vietnamese: LanguageTable = {
  lang: 'vi',
  normalize: normalizer(/[?!.,;:"“”‘’'()]/g, (text) =>
    text
      .normalize('NFD')
      .replace(/[\u0300-\u036f]/g, '')
      .replaceAll('đ', 'd'),
  ),
  maxLength: 160,
  aliases: [
    ['all', phrase(`(?:ba|3) ${MODES}`, 'loai cong viec')],
    [
      'super-task',
      phrase('thu vien sieu nhiem vu|tac vu sieu cap|sieu tac vu|sieu nhiem vu|nhiem vu sieu cap|super[ -]?tasks?'),
    ],
    ['workbench', phrase('tao khong gian lam viec|bang lam viec du an|mirawen')],
    [
      'workbench',
      /(?<!\p{L})(?:bang lam viec|workbench(?:es)?)(?= ?$| (?:la|va|hay|hoac|khac|mat|o|dung|duoc|co|nen|thi|nao|cua toi|da tao|lam xong)(?!\p{L}))/u,
    ],
    ['office', phrase('van phong hang ngay|tro chuyen (?:thuong|thong thuong|binh thuong)|chat thuong')],
  ],
  weakWorkbench: phrase('khong gian lam viec|ban lam viec'),
  intents: [
    ['switch', phrase('chuyen (?:giua|sang|qua|doi)|doi (?:che do|sang)')],
    [
      'results',
      /(?<!\p{L})(?:(?:ket qua|dau ra|tep|san pham|da tao|da xong|lam xong).{0,20} o dau|nam o dau|dong nghiep)(?!\p{L})/u,
    ],
    [
      'cost',
      phrase(
        'ton (?:gi|bao nhieu)|mat bao lau|bao lau|chi phi|bao nhieu (?:tien|luot|token)|tinh phi|so luot|token|orvel',
      ),
    ],
    [
      'howStart',
      /(?<!\p{L})(?:(?:lam sao|lam the nao|cach|bang cach nao)(?: de)? (?:tao|bat dau|dung|su dung|mo|khoi tao|§)|bat dau (?:nhu the nao|the nao|tu dau)|tao (?:nhu the nao|the nao|o dau))/u,
    ],
    ['compare', phrase('khac nhau|khac gi|khac biet|so sanh|nen chon|chon cai nao|cai nao|hay la|hay|hoac')],
    ['when', phrase('khi nao|luc nao|truong hop nao|trong truong hop|phu hop|nen dung|dung khi')],
    ['what', phrase('la gi|la cai gi|de lam gi|co tac dung gi|giai thich|hoat dong the nao')],
  ],
  question: phrase(
    'la gi|cai gi|lam gi|o dau|the nao|nhu the nao|bao lau|bao nhieu|khi nao|luc nao|cai nao|khac nhau|khac gi|khac biet',
    'nen chon|nen dung|lam sao|co nen',
  ),
  task: [
    phrase(
      'giup (?:toi|minh|em|tui)|hay (?:viet|lam|tao|phan tich|soan|lap|nghien cuu|dung)|viet cho|lam cho (?:toi|minh)',
      `(?:ban|anh|chi) (?:hay|co the|vui long) ${WORK}|vui long ${WORK}`,
    ),
    /(?<!\p{L})(?:dung|su dung|tao|mo)(?: mot)? § (?:de|cho|ma) (?!lam gi)/u,
    phrase(
      '^(?:viet|lam(?! (?:sao|the nao))|tao(?! (?:nhu the nao|the nao|o dau))|phan tich|soan|lap|dich|tom tat|nghien cuu|hay|dung|chay|mo)',
    ),
  ],
  other: [
    phrase('tai sao|vi sao|bao loi|bi loi|gap loi|that bai|bi treo|khong chay|khong hoat dong'),
    /§ (?:nay|do|hien tai|vua roi|cua toi)(?!\p{L})/u,
  ],
};

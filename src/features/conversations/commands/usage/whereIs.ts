// Somebody can't find a place or a setting: "Where do I change the language?". The tables of places and settings know it. Only
// a question about nothing else is answered: the language of a document is the employee's matter.

import { literally } from '../../../../base/literally.ts';
import { plainArabic } from '../../../../base/texts/plainArabic.ts';
import { localeForms, matchTokens, t } from '../../../../base/texts/translate.ts';
import { type Place, placeAt, places } from '../../../../bridge/vocabulary/places.ts';
import { SETTINGS, type SettingRow } from '../../../../bridge/vocabulary/settings.ts';

export interface Found {
  /** Of a place, or the name of a setting. */
  readonly id: string;
  readonly answer: string;
}

interface Sought {
  readonly id: string;
  readonly name: string;
  readonly place: Place;
  readonly isSetting: boolean;
}

const MAX_LENGTH = 100;

/** What people do with a place or a setting, in Chinese. */
const DO = '更改|修改|改变|改|更换|换|切换|设置|设|调整|调|查看|看|找到|找|打开|关闭|关掉|关|开启|开|管理|进入';
/** "§" stands for a name, "¤" for what people also say when they mean it. */
const QUESTIONS = [
  `(?:请问)?(?:我)?(?:想|要)?(?:在)?(?:哪里?儿?|怎么|如何|怎样)(?:可以|能|才能|去)?(?:${DO})(?:一下)?(?:界面|应用|软件|系统|显示)?的?[§¤](?:的?设置)?(?:呢|啊)?`,
  `(?:请问)?(?:我的?)?(?:界面|应用|软件|系统|显示)?的?[§¤](?:设置)?(?:在哪里?儿?|怎么|如何)(?:可以|能)?(?:${DO})(?:呢|啊)?`,
  '(?:请问)?§(?:设置|页面)?在(?:哪里?儿?|什么地方)(?:呢|啊)?',
  "(?:where|how) (?:do|can|could|should) (?:i|we) (?:change|switch|set|find|see|edit|manage|turn on|turn off|open|adjust|choose|get to)(?: the| my| our)?(?: app| application| interface| display| ui| system)?(?:’s|'s)? [§¤](?: settings?| page)?(?: here| in (?:this|the) app(?:lication)?)?",
  'how to (?:change|switch|set|find|turn on|turn off|open)(?: the| my)?(?: app| application| interface| display| ui)? [§¤](?: settings?| page)?',
  "where(?: is| are|’s|'s)(?: the| my| our)? §(?: settings?| page)?",
  '(?:من )?(?:أين|كيف) (?:يمكنني |أستطيع |لي )?(?:أن )?(?:أغير|تغيير|أضبط|ضبط|أجد|أفتح|فتح|أبدل|تبديل|أشغل|تشغيل|أوقف|إيقاف) (?:إعدادات )?[§¤](?: التطبيق| هنا)?',
  'أين (?:هي |هو |توجد |يوجد )?§',
  '(?:làm sao|làm thế nào|cách)(?: để)? (?:đổi|thay đổi|chỉnh|cài đặt|mở|tắt|bật|xem|tìm)(?: giao diện)? [§¤](?: giao diện| ứng dụng)?',
  '(?:tôi )?(?:có thể )?(?:đổi|thay đổi|chỉnh|tìm|xem|mở|tắt|bật|cài đặt) [§¤](?: giao diện| ứng dụng)? ở đâu',
  '§ (?:ở đâu|nằm ở đâu)',
  '(?:di ?mana|bagaimana|macam ?mana)(?: saya| kami)?(?: boleh| nak| untuk| hendak)* (?:tukar|ubah|menukar|mengubah|cari|buka|tutup|hidupkan|matikan|lihat|tetapkan) [§¤](?: aplikasi| antara muka)?',
  'di ?mana(?: saya)? §',
  // Whoever wants a new budget doesn't ask for the page that they may call so.
  '(?:请问)?(?:我)?(?:想|要)?(?:在)?(?:哪里?儿?|怎么|如何|怎样)(?:可以|能|才能|去)?(?:添加|加|新建|创建|上传|导入)(?:一个|新的?)?§(?:呢|啊)?',
  '(?:(?:where|how) (?:do|can|could|should) (?:i|we)|how to) (?:add|create|upload|import)(?: the| my| our| an?| a new)? §',
  '(?:أين|كيف) (?:يمكنني |أستطيع )?(?:أن )?(?:أضيف|إضافة|أنشئ|إنشاء) §',
  '(?:làm sao|làm thế nào|cách)(?: để)? (?:thêm|tạo) §',
  '(?:di ?mana|bagaimana|macam ?mana)(?: saya| kami)?(?: boleh| nak| untuk| hendak)* (?:tambah|cipta) §',
];
const QUESTION = new RegExp(`^(?:${plainArabic(QUESTIONS.join('|'))})$`, 'u');
const END = /[\s?？؟!！.。~～]+$/u;

const written = (text: string) => plainArabic(text.normalize('NFC').toLowerCase()).replace(/\s+/g, ' ').trim();

export function whereIs(question: string): Found | undefined {
  if (question.length > MAX_LENGTH) return undefined;
  const asked = written(question).replace(END, '');
  const { named, spoken } = names();
  for (const [mark, known] of [
    ['§', named],
    ['¤', spoken],
  ] as const) {
    for (const [name, sought] of known) {
      const rest = asked.replace(name, mark);
      if (rest !== asked && QUESTION.test(rest) && placeAt(sought.place.address)) {
        return { id: sought.id, answer: answerOf(sought) };
      }
    }
  }
  return undefined;
}

/** English speakers say "model" and "models". */
const wholeName = (name: string) =>
  /\p{Script=Han}/u.test(name)
    ? new RegExp(literally(name), 'u')
    : new RegExp(`(?<!\\p{L})(?:${literally(name)}s?|${literally(name.replace(/s$/, ''))})(?!\\p{L})`, 'u');

/** As sentences name it, so that it can be a link. */
function wayTo({ name, within = '' }: Place): string {
  const around = within && placeAt(within);
  return around ? `${t(around.name)} → ${t(name)}` : t(name);
}

const answerOf = ({ name, place, isSetting }: Sought): string =>
  isSetting
    ? t('「{name}」可以在「{place}」里改。', { name: t(name), place: wayTo(place) })
    : t('在这里：「{place}」。', { place: wayTo(place) });

type Names = readonly (readonly [RegExp, Sought])[];
/** They don't change while the application runs. */
let known: { readonly named: Names; readonly spoken: Names } | undefined;

function names() {
  known ??= gatherNames();
  return known;
}

function gatherNames() {
  const settings = Object.entries<SettingRow>(SETTINGS).flatMap(([id, { title, section }]) => {
    const place = placeAt(`/settings?section=${section}`);
    return place ? localeForms(title).map((form) => [form, { id, name: title, place, isSetting: true }] as const) : [];
  });
  const soughtAt = (place: Place): Sought => ({ id: place.address, name: place.name, place, isSetting: false });
  const own = places.flatMap((place: Place) =>
    matchTokens([place.name, ...(place.furtherNames ?? [])]).map((form) => [form, soughtAt(place)] as const),
  );
  const others = places.flatMap((place: Place) => (place.spoken ?? []).map((form) => [form, soughtAt(place)] as const));
  return { named: longestFirst([...settings, ...own]), spoken: longestFirst(others) };
}

/** Where two have the same name, the first counts. */
function longestFirst(found: readonly (readonly [string, Sought])[]): Names {
  const byName = new Map(found.toReversed().map(([name, sought]) => [written(name), sought] as const));
  return [...byName]
    .sort(([one], [other]) => other.length - one.length)
    .map(([name, sought]) => [wholeName(name), sought] as const);
}

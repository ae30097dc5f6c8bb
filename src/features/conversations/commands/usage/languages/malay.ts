/*
 * Holds the patterns by which matchUsageQuestion reads a Malay question, the last table tried for
 * a text in Latin letters. Names become "§" before the other patterns run: "Bagaimana nak mula
 * tugasan super?" turns into "bagaimana nak mula §" and is read as howStart. A match in task or
 * other ends the search, even if an intent would fit too.
 */
import { type LanguageTable, normalizer, phrase } from './table.ts';

/**
 * Used behind "boleh awak", "boleh anda" and "boleh kamu", which make a request of the verb. The
 * list after "sila" is separate and also has "jalankan", so a new verb may have to go into both.
 */
const WORK = '(?:tulis|buat|cipta|sediakan|analisis)';

/**
 * "ruang kerja" is a loose word and names nothing alone. In "tugasan super atau ruang kerja?" the
 * super task is found first, so the loose word counts as a workbench, the text becomes "§ atau §",
 * and "atau" makes it a comparison.
 */
export const malay: LanguageTable = {
  lang: 'ms',
  normalize: normalizer(/[?!.,;:"“”‘’'()]/g),
  maxLength: 160,
  aliases: [
    ['all', phrase('(?:tiga|3) (?:mod|jenis kerja|pilihan)', 'jenis kerja')],
    ['super-task', phrase('perpustakaan tugas(?:an)? super|tugasan super|tugas super|super[ -]?tasks?')],
    ['workbench', phrase('(?:men)?cipta ruang kerja|ruang kerja projek|mirawen')],
    [
      'workbench',
      /(?<!\p{L})workbench(?:es)?(?= ?$| (?:dan|atau|dengan|berbanding|lawan|vs|ialah|adalah|untuk apa|yang siap|saya)(?!\p{L}))/u,
    ],
    ['office', phrase('pejabat harian|sembang biasa|chat biasa')],
  ],
  weakWorkbench: phrase('ruang kerja'),
  intents: [
    ['switch', phrase('tukar (?:antara|ke|mod)|bertukar')],
    [
      'results',
      /(?<!\p{L})(?:(?:hasil|output|fail|keputusan|yang siap).{0,20} di ?mana|di ?mana.{0,25} (?:hasil|output|fail|siap|keputusan)|rakan sekerja)(?!\p{L})/u,
    ],
    ['cost', phrase('kos|caj|bayaran|berapa (?:lama|banyak|kiraan|token)|token|kuota|kiraan|orvel|ambil masa|mahal')],
    [
      'howStart',
      /(?<!\p{L})(?:bagaimana|macam ?mana|cara)(?: (?:nak|untuk|hendak|saya))* (?:mula|memulakan|cipta|mencipta|guna|menggunakan|buka|bina|membina|§)/u,
    ],
    ['compare', phrase('memilih|pilih|beza|perbezaan|berbeza|bandingkan|perbandingan|yang mana|mana satu|atau')],
    [
      'when',
      phrase(
        'bila(?:kah)?|apabila|dalam keadaan apa|situasi apa|sesuai|patut (?:guna|gunakan|pilih)|perlu (?:guna|gunakan)',
      ),
    ],
    ['what', phrase('apa(?:kah)? (?:itu|ialah|maksud)|apakah|apa itu|untuk apa|terangkan|jelaskan')],
  ],
  question: phrase(
    '^(?:apa|apakah|bila|bilakah|bagaimana|macam mana|berapa|adakah|mana satu|yang mana|di mana)',
    'apa itu|apakah|perbezaan|beza antara|berapa lama|berapa banyak|bagaimana|macam ?mana|yang mana|mana satu|di ?mana',
  ),
  task: [
    phrase(
      'tolong|bantu saya|buatkan|tuliskan|sila (?:tulis|buat|cipta|sediakan|analisis|jalankan)',
      `boleh (?:awak|anda|kamu) ${WORK}`,
    ),
    /(?<!\p{L})(?:guna|gunakan|menggunakan|cipta|buka|jalankan)(?: (?:sebuah|satu))? § untuk (?!apa)/u,
    phrase(
      '^(?:tulis|buat|sediakan|analisis|terjemah|ringkaskan|kaji|rancang|reka|bina|guna|gunakan|cipta|jalankan|buka)',
    ),
  ],
  other: [phrase('kenapa|mengapa|ralat|gagal|tersekat|tidak berfungsi'), /§ (?:ini|itu|saya yang)(?!\p{L})/u],
};

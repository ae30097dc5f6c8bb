// Somebody wants a super task, and says what for: 用超级任务做竞品分析. Questions about super tasks are none.

import { asWritten, EMPTY_MARKS, HAN, NEGATED, POLITE, pattern, QUESTION, whole } from './matchWords.ts';

const WORDS = `超级任务|${whole('super ?tasks?|super-tasks?', 'المهام الفائقة|المهمة الفائقة|مهمة فائقة|مهمة خارقة')}|${whole(
  'siêu nhiệm vụ|siêu tác vụ|nhiệm vụ siêu cấp|tugasan super|tugas super',
)}`;
/**
 * A colon after the name is enough and no verb is needed: 超级任务：竞品分析 passes, a label with nothing
 * behind it does not.
 */
const LABEL = pattern(`^[\\s[【(（]*(?:${WORDS})[\\]】)）\\s]*[:：]\\s*\\S`);
const USE = pattern(
  `(?:用|使用|通过|开|建|创建|新建|启动|发起|跑|做|来|${whole('use|using|start|create|make|run|launch|with|as|via')}|${whole(
    'استخدم|أنشئ|ابدأ|شغل|dùng|tạo|chạy|mở|bắt đầu|guna|gunakan|cipta|buat|jalankan|mulakan',
  )})\\s*(?:一个|个|${whole('an?|the|một|satu|sebuah')})?\\s*(?:${WORDS})`,
);
const SHORT = { han: 20, other: 60 };

export function asksForSuperTask(input: string): boolean {
  const text = asWritten(input);
  // Only a short text is turned away for looking like a question; a longer one may hold a question
  // and still be an order.
  const isShort = text.length <= (HAN.test(text) ? SHORT.han : SHORT.other);
  if (isShort && QUESTION.test(text)) return false;
  if (LABEL.test(text)) return true;
  const use = USE.exec(text);
  if (!use || NEGATED.test(text.slice(0, use.index))) return false;
  // 用超级任务做竞品分析 loses 用超级任务 and keeps 做竞品分析, five characters, so a purpose is left.
  const rest = text.slice(0, use.index) + text.slice(use.index + use[0].length);
  return rest.replace(POLITE, '').replace(EMPTY_MARKS, '').length >= 2;
}

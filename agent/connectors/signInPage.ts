// What the browser shows once the service has sent it back to us.

import { isRtl, type UiLocale } from '../../src/base/texts/uiLocale.ts';

/**
 * Keyed by every `UiLocale`: a locale added there without both sentences here fails to compile, so
 * the lookup needs no fallback.
 */
const sentences: Readonly<Record<UiLocale, { readonly done: string; readonly refused: string }>> = {
  'zh-CN': { done: '登录已完成，可以关闭这个页面。', refused: '登录没有完成，请回到应用重试。' },
  'en-US': {
    done: 'You are signed in and can close this page.',
    refused: 'You are not signed in. Please go back to the application and try again.',
  },
  ar: {
    done: 'تم تسجيل الدخول، ويمكنك إغلاق هذه الصفحة.',
    refused: 'لم يكتمل تسجيل الدخول. يُرجى العودة إلى التطبيق والمحاولة مرة أخرى.',
  },
  vi: {
    done: 'Bạn đã đăng nhập và có thể đóng trang này.',
    refused: 'Bạn chưa đăng nhập được. Hãy quay lại ứng dụng và thử lại.',
  },
  ms: {
    done: 'Anda sudah log masuk dan boleh menutup halaman ini.',
    refused: 'Log masuk belum selesai. Sila kembali ke aplikasi dan cuba lagi.',
  },
};

/** In two languages while nobody knows which one the person reads. */
export function signInPage(outcome: 'done' | 'refused', locale?: UiLocale): string {
  // An omitted locale gives two paragraphs, Chinese above English; 'vi' gives the Vietnamese one
  // alone.
  const locales: readonly UiLocale[] = locale ? [locale] : ['zh-CN', 'en-US'];
  // Language and direction stand on each paragraph, since one page may mix languages. Sentences
  // enter the markup unescaped, so new ones must be valid HTML.
  const lines = locales.map(
    (one) => `<p lang="${one}" dir="${isRtl(one) ? 'rtl' : 'ltr'}">${sentences[one][outcome]}</p>`,
  );
  // The charset comes before any text, or browsers might misread the non-ASCII sentences. Styles
  // are inline, so the page needs no further request for them.
  return `<!doctype html><meta charset="utf-8"><title>Quorvane</title>
<style>:root{color-scheme:light dark;font:16px/1.6 system-ui}body{margin:20vh auto;max-width:32em;padding:0 16px}</style>
${lines.join('\n')}`;
}

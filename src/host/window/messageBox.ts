// A question to the user in a small window of its own, which page scripts can't reach. Closing it means "cancel".

import type { Host, Question, Rect, Window } from '../index.ts';

/**
 * The width stays; the height is a first guess that messageBox replaces once the texts are laid
 * out.
 */
const size = { width: 460, height: 220 };

const marks: Record<NonNullable<Question['tone']>, string> = { info: 'i', question: '?', warning: '!', error: '×' };

/** Gives the index of the button that was pressed; nothing when the box went without. */
export async function messageBox(
  open: Host['open'],
  question: Question,
  language = Intl.DateTimeFormat().resolvedOptions().locale,
): Promise<number | undefined> {
  // Without other wishes the first button is the usual one and the last one cancels: of three, 0
  // and 2.
  const { buttons, parent, usual = 0, cancel = buttons.length - 1 } = question;
  const box = await open({ html: boxPage(question, language) }, { bounds: placeOver(parent) });
  // While the box is open, a parent that gets the focus brings the box to the front again.
  const backToBox = parent?.on('state', ({ focused }) => focused && box.show());
  try {
    // The texts decide how high the box is.
    await box.setBounds({ height: await box.run<number>('document.body.scrollHeight + outerHeight - innerHeight') });
    // Settles in the page on a click, with the button's index, or on Escape, with `cancel`.
    return await box.run<number>(`answered(${usual}, ${cancel})`);
  } catch (error) {
    // Closing the box makes the pending run fail, which counts as no answer; an error while the
    // box still lives is a real one.
    if (box.alive) throw error;
    return undefined;
  } finally {
    // Comes before the close, or the parent, focused again as the box goes, could call for a box
    // that is closing.
    backToBox?.();
    await box.close();
  }
}

/**
 * Centres the box across the parent and puts a third of the spare height above it. A parent at
 * (100, 100) of 1000 by 820 gives x = 100 + 540 / 2 = 370 and y = 100 + 600 / 3 = 300. Neither
 * goes below 0. Without a visible parent only the size is given.
 */
function placeOver(parent: Window | undefined): Partial<Rect> {
  if (!parent?.state.visible) return size;
  const { x, y, width, height } = parent.state.bounds;
  return { ...size, x: Math.max(0, x + (width - size.width) / 2), y: Math.max(0, y + (height - size.height) / 3) };
}

/**
 * Turns "<" into "&#60;". Single quotes pass unchanged, so attributes filled with this must use
 * double quotes.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`);

function boxPage({ title = '', tone = 'info', message, detail = '', buttons }: Question, language: string): string {
  // The word boundary lets "ar" and "ar-EG" match but not a longer code such as "arn".
  const direction = /^(?:ar|fa|he|ur)\b/.test(language) ? 'rtl' : 'ltr';
  return `<!doctype html><html lang="${escaped(language)}" dir="${direction}"><meta charset="utf-8"><title>${escaped(title || message)}</title>
<style>
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; accent-color: #2f6feb; }
  body { margin: 0; background: light-dark(#fff, #24262b); color: light-dark(#1d2129, #e8eaed); cursor: default; }
  main { padding: 20px; display: grid; grid-template-columns: auto 1fr; gap: 6px 14px; }
  i { font: 600 20px/34px system-ui; width: 34px; height: 34px; border-radius: 50%; text-align: center; color: #fff;
    background: #2f6feb; grid-row: span 2; }
  i.warning { background: #d98200; } i.error { background: #d0393e; }
  h1 { font-size: 15px; margin: 5px 0 0; } h1, p { overflow-wrap: anywhere; white-space: pre-wrap; }
  p { margin: 0; opacity: .8; max-height: 50vh; overflow: auto; user-select: text; }
  div { grid-column: 1 / -1; display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 14px; }
  button { font: inherit; padding: 5px 16px; border-radius: 6px; border: 1px solid light-dark(#c9cdd4, #4b4f58);
    background: light-dark(#fff, #33363d); color: inherit; }
  button.usual { background: #2f6feb; border-color: #2f6feb; color: #fff; }
  button:focus-visible { outline: 2px solid #2f6feb; outline-offset: 2px; }
</style>
<main role="alertdialog" aria-modal="true" aria-labelledby="message" aria-describedby="detail">
<i class="${tone}" aria-hidden="true">${marks[tone]}</i><h1 id="message" dir="auto">${escaped(message)}</h1>
<p id="detail" dir="auto">${escaped(detail)}</p>
<div>${buttons.map((label) => `<button>${escaped(label)}</button>`).join('')}</div></main>
<script>
  const answered = (usual, cancel) => new Promise((resolve) => {
    const buttons = [...document.querySelectorAll('button')];
    buttons.forEach((button, index) => button.addEventListener('click', () => resolve(index)));
    buttons[usual]?.classList.add('usual');
    buttons[usual]?.focus();
    addEventListener('keydown', ({ key }) => key === 'Escape' && resolve(cancel));
  });
</script>`;
}

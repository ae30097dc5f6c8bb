// Puts things on the system's clipboard through a page of ours.

/** Several forms of the same thing: whoever pastes it takes the one that fits. */
export interface ClipboardContent {
  readonly text?: string;
  readonly html?: string;
  /** A picture in any format that the browser shows. */
  readonly picture?: Buffer;
}

/** Runs in the page; gives whether it worked. */
export const clipboardScript = ({ text, html, picture }: ClipboardContent) =>
  `(${write})(${JSON.stringify({ text, html, picture: picture?.toString('base64') })})`;

async function write({ text, html, picture }: { text?: string; html?: string; picture?: string }): Promise<boolean> {
  try {
    if (html === undefined && picture === undefined) {
      await navigator.clipboard.writeText(text ?? '');
      return true;
    }
    const forms: Record<string, Blob> = {};
    if (text !== undefined) forms['text/plain'] = new Blob([text], { type: 'text/plain' });
    if (html !== undefined) forms['text/html'] = new Blob([html], { type: 'text/html' });
    if (picture !== undefined) {
      // The type makes vector pictures readable too; the others are known by their first bytes.
      const type = atob(picture.slice(0, 400)).includes('<svg') ? 'image/svg+xml' : 'image/png';
      const image = new Image();
      image.src = `data:${type};base64,${picture}`;
      await image.decode();
      const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
      canvas.getContext('2d')?.drawImage(image, 0, 0);
      forms['image/png'] = await canvas.convertToBlob();
    }
    await navigator.clipboard.write([new ClipboardItem(forms)]);
    return true;
  } catch {
    return false;
  }
}

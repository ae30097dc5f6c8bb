// Makes pictures of PDF pages, for models that can read them. It takes seconds: only a thread of its own may do it.

import { readFile } from 'node:fs/promises';
import type { Canvas } from '@napi-rs/canvas';
import { openPdf } from '../extract/pdf.ts';

export interface RenderedPage {
  /** From 1. */
  readonly page: number;
  /** A JPEG picture. */
  readonly dataUrl: string;
}

const OCR_RENDER_WIDTH = 1600;
const MAX_SCALE = 2;
const QUALITY = 82;

/** Fails when the file can't be opened. */
export async function renderPages(path: string, pages: readonly number[]): Promise<RenderedPage[]> {
  const loading = openPdf(await readFile(path));
  try {
    const pdf = await loading.promise;
    const rendered: RenderedPage[] = [];
    for (const number of pages) {
      const page = await pdf.getPage(number);
      const { width } = page.getViewport({ scale: 1 });
      const viewport = page.getViewport({ scale: Math.min(MAX_SCALE, OCR_RENDER_WIDTH / Math.max(width, 1)) });
      // The library's own makes what its pictures need, too.
      const factory = pdf.canvasFactory as { create(width: number, height: number): { canvas: Canvas } };
      const { canvas } = factory.create(Math.round(viewport.width), Math.round(viewport.height));
      await page.render({ canvas: canvas as unknown as HTMLCanvasElement, viewport }).promise;
      const picture = await canvas.encode('jpeg', QUALITY);
      rendered.push({ page: number, dataUrl: `data:image/jpeg;base64,${picture.toString('base64')}` });
      page.cleanup();
    }
    return rendered;
  } finally {
    await loading.destroy().catch(() => {});
  }
}

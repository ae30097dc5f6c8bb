// The files that are to go with the next message. Whoever has a path is named by it; anything else, such as a pasted picture,
// is saved first.

import type { Attachment } from '../../src/bridge/vocabulary/attachments.ts';
import { quorvane } from '../bridge.ts';
import { sizeOf } from '../parts/sizes.ts';

export async function attachmentOf(file: File): Promise<Attachment> {
  const path = (await quorvane.getPathForFile(file)) || (await save(file));
  return { kind: file.type.startsWith('image/') ? 'image' : 'file', name: file.name, detail: sizeOf(file.size), path };
}

async function save(file: File): Promise<string> {
  const { name, type: mimeType } = file;
  const dataBase64 = await base64Of(file);
  return (await quorvane.saveInputAttachment({ dataBase64, name, mimeType })).filePath;
}

function base64Of(file: File): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const reader = new FileReader();
  reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''));
  reader.onerror = () => reject(reader.error);
  reader.readAsDataURL(file);
  return promise;
}

// Searches texts in a thread of its own, so that no file can hold up the application.

import { parentPort } from 'node:worker_threads';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { scanText } from './scanText.ts';
import type { ScanReply, ScanRequest } from './textScans.ts';

parentPort?.on('message', ({ id, text, file, ignored }: ScanRequest) => {
  let reply: ScanReply;
  try {
    reply = { id, hits: scanText(text, file, ignored) };
  } catch (error) {
    reply = { id, error: messageOf(error) };
  }
  parentPort?.postMessage(reply);
});

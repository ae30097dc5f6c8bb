// Tells whoever runs beside the chats, such as the messaging gateway, that people now want to be asked more or less often.

import { EventEmitter } from 'node:events';
import type { ConversationMode } from '../modes.ts';

export const EVENT = 'approval-mode-changed';

export const bus = new EventEmitter<{ [EVENT]: [ConversationMode] }>();

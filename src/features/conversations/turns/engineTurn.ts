export interface AutonomousContext { readonly conversationId: string; readonly roleId: string; readonly speakerName: string; readonly transcriptRef: string; readonly kind: 'single' | 'task'; }
import type { EngineSession } from '../../../core/engines/session.ts';
export type WireAutonomousTurns = (session: EngineSession, context: AutonomousContext) => void;

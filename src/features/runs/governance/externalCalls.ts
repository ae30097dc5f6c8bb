// Keeps in view what a step did in the world outside, where nothing can be taken back.

import type { ConsequenceClass } from '../../../core/approvals/call/consequence.ts';

export interface ExternalCalls {
  /** People have a say in calls of this tool. */
  allowed(toolName: string): void;
  done(toolName: string, cls: ConsequenceClass): void;
}

export function externalCalls(
  flag: (code: 'external_executed' | 'external_unintended', text: string) => void,
  intendsExternal: boolean,
): ExternalCalls {
  const allowed = new Set<string>();
  let hasActed = false;
  return {
    allowed: (toolName) => allowed.add(toolName),
    done(toolName, cls) {
      if (cls !== 'external' && cls !== 'destructive') return;
      if (!hasActed) flag('external_executed', toolName);
      hasActed = true;
      if (cls === 'external' && !intendsExternal && !allowed.has(toolName)) flag('external_unintended', toolName);
    },
  };
}

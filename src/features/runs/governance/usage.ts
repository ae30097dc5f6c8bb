// What a step has used, in words.

import { t } from '../../../base/texts/translate.ts';
import type { NodeLimits } from '../../../bridge/requests/taskRuns.ts';
import type { BreakerKind } from '../cards/breakerKind.ts';

const MINUTE = 60_000;

/**
 * Typed by BreakerKind, so a new kind without a text fails to compile.
 */
const texts: Readonly<Record<BreakerKind, (used: NodeLimits) => string>> = {
  steps: ({ steps }) => t('{n} 步', { n: steps }),
  tools: ({ tools }) => t('{n} 次工具调用', { n: tools }),
  // Rounded to whole minutes: 90,000 ms reads as 2, and anything below 30,000 as 0.
  time: ({ machineMs }) => t('{n} 分钟', { n: Math.round(machineMs / MINUTE) }),
};

export const usageText = (kind: BreakerKind, used: NodeLimits): string => texts[kind](used);

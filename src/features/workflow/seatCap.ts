// How many employees may work on a workflow, as the configuration says: `workflow: { seatCap: 5 }`.

import { finiteNumber, record } from '../../base/loose.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import { DEFAULT_SEAT_CAP } from './engine/seats.ts';

export function seatCapIn({ workflow }: AppConfig): number {
  const cap = Math.floor(finiteNumber(record(workflow).seatCap) ?? DEFAULT_SEAT_CAP);
  return cap >= 1 ? cap : DEFAULT_SEAT_CAP;
}

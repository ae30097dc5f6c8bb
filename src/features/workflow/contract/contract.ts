// The data contract of a step that works with real numbers: what it must hand in, and the check of it.

import { isRecord, list, record } from '../../../base/loose.ts';
import type { NodeConfig } from '../document/definition.ts';
import type { StepContext } from '../engine/executors.ts';
import { checkDataAcceptance, type DataCheck } from './acceptance.ts';
import { dataContractOutputSchema } from './schema.ts';

const CHECKED_OUTPUTS: ReadonlySet<unknown> = new Set(['json', 'table', 'number']);

export const isDataContractNode = (config: NodeConfig | undefined): boolean =>
  config?.involvesData === true ||
  CHECKED_OUTPUTS.has(record(config?.outputSchema).type) ||
  list(config?.acceptance).some((rule) => isRecord(rule) && rule.kind !== 'manual');

/** Lives as long as the step does. */
export interface ContractTurn {
  /** What the executor is told for the next attempt. */
  ctx(step: StepContext): StepContext;
  /** Of the latest attempt. */
  check(answer: string): DataCheck;
}

export function dataContractTurn(config: NodeConfig | undefined): ContractTurn {
  const outputSchema = dataContractOutputSchema(config);
  let submitted: { readonly value: unknown } | undefined;
  return {
    ctx(step) {
      submitted = undefined;
      if (!outputSchema) return step;
      const onStructuredOutput = (value: unknown) => {
        submitted = { value };
      };
      return { ...step, outputSchema, onStructuredOutput };
    },
    check: (answer) => checkDataAcceptance(answer, config, submitted),
  };
}

// A call may fail because the runtime lacks an optional package. Whoever can install packages puts a healer here; such a
// call is then healed and repeated, once.

import { messageOf } from '../../base/errors/messageOf.ts';
import { record, text } from '../../base/loose.ts';
import { YelvoApiError } from './serviceError.ts';

/** True when the missing package is there now and the service is ready again. */
export type HealMissingDependency = (message: string) => Promise<boolean>;

let globalAutoHeal: HealMissingDependency | undefined;

/** Gives the function that takes the healer away again. */
export function installAutoHeal(heal: HealMissingDependency): () => void {
  globalAutoHeal = heal;
  return () => {
    if (globalAutoHeal === heal) globalAutoHeal = undefined;
  };
}

const missingDependency =
  /No module named|ModuleNotFoundError|ImportError|is not installed|missing dependenc|pip install|缺少依赖|未安装依赖/i;

export const isMissingDepError = (message: string): boolean => missingDependency.test(message);

/** A missing package that the service reports as an answer: { ok: false, error }. */
export function extractBodyDepError(answer: unknown): string | undefined {
  const { ok, error, detail, message } = record(answer);
  if (ok !== false) return undefined;
  return [error, record(error).message, detail, message].map((part) => text(part)).find(isMissingDepError);
}

export async function withHeal<T>(call: () => Promise<T>): Promise<T> {
  if (!globalAutoHeal) return call();
  let answer: T;
  try {
    answer = await call();
  } catch (error) {
    if (await safeHeal(error instanceof YelvoApiError ? error.detail : messageOf(error))) return call();
    throw error;
  }
  return (await safeHeal(extractBodyDepError(answer))) ? call() : answer;
}

/** A healer that fails hasn't healed. */
async function safeHeal(message = ''): Promise<boolean> {
  if (!globalAutoHeal || !isMissingDepError(message)) return false;
  try {
    return await globalAutoHeal(message);
  } catch {
    return false;
  }
}

// Which machine does which shards, as a text that the engine keeps: work that was given away is asked for again under the same
// name, so that it isn't done twice. A text that can't be read in full starts nothing.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, jsonIn, list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

export interface PartOwner {
  /** The machine. */
  readonly nodeId: string;
  /** What is finished there is kept under this name. */
  readonly runId: string;
  /** The work's name among machines. */
  readonly taskId: string;
  /** Places of its shards. */
  readonly indices: readonly number[];
  readonly started?: boolean;
  /** Names from earlier attempts, the newest first. */
  readonly sources: readonly string[];
}

const PREFIX = 'cluster:v1:';
const MAX_CHARS = 32_000;
export const MAX_PARTS = 16;
const MAX_SOURCES = 10;
const NAME = /^[A-Za-z0-9][\w.:-]{0,127}$/;

export const isCheckpoint = (value: string | undefined): value is string => value?.startsWith(PREFIX) === true;

export const encodeCheckpoint = (owners: readonly PartOwner[]): string =>
  PREFIX + Buffer.from(JSON.stringify(owners)).toString('base64url');

/** `count`: how many shards there are. */
export function decodeCheckpoint(value: string, count: number): readonly PartOwner[] {
  const isReadable = isCheckpoint(value) && value.length <= MAX_CHARS;
  const owners = isReadable ? jsonIn(Buffer.from(value.slice(PREFIX.length), 'base64url').toString()) : undefined;
  const parts = list(owners);
  const named = parts.flatMap((part) => (isRecord(part) ? list(part.indices) : []));
  const isWhole = named.length === count && new Set(named).size === count;
  if (isWhole && parts.length >= 1 && parts.length <= MAX_PARTS && parts.every((part) => isOwner(part, count))) {
    return parts as readonly PartOwner[];
  }
  throw Object.assign(new CodedError('CHECKPOINT_DAMAGED', t('集群断点损坏，未从头派发，请恢复断点后继续')), {
    __workflowNoRetry: true,
  });
}

function isOwner(part: unknown, count: number): part is PartOwner {
  if (!isRecord(part)) return false;
  const { indices, nodeId, runId, sources, started, taskId } = part;
  const isText = (value: unknown, most: number) => text(value) !== '' && text(value).length <= most;
  return (
    isText(nodeId, 200) &&
    isText(taskId, 128) &&
    NAME.test(text(runId)) &&
    Array.isArray(sources) &&
    sources.length <= MAX_SOURCES &&
    sources.every((source) => NAME.test(text(source))) &&
    (started === undefined || typeof started === 'boolean') &&
    list(indices).length > 0 &&
    list(indices).every((index) => Number.isInteger(index) && Number(index) >= 0 && Number(index) < count)
  );
}

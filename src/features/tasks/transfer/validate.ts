// Reads a package that somebody else may have written. What it gives has the known form and nothing beyond it; what can't
// be brought into it is left out where the rest still makes sense, else the file is refused with one sentence.

import { finiteNumber, isRecord, type Loose, list, present, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { CONNECTOR_ID_RE } from '../../connectors/definition/connectorDef.ts';
import { ALLOWED_NODE_TYPES, type NodeConfig, type WorkflowInput } from '../../workflow/document/definition.ts';
import { cleanConfigValue, cleanIdList, cleanLines, cleanText } from './clean.ts';
import { validateConnector } from './connectors.ts';
import {
  MAX_TASK_CONNECTORS,
  type PackagedTask,
  type PackageRefs,
  type PackedNode,
  type PackedTrigger,
  type PackedWorkflow,
  SUPER_TASK_PACKAGE_KIND,
  SUPER_TASK_PACKAGE_MAX_TASKS,
  SUPER_TASK_PACKAGE_VERSION,
  type SuperTaskPackage,
} from './package.ts';
import { SuperTaskTransferError } from './transferError.ts';

/**
 * A file may also hold 'wait_until' steps, which the list of allowed types is extended by here.
 */
const KNOWN_NODE_TYPES = [...ALLOWED_NODE_TYPES, 'wait_until'] as const;
const NODE_ID_RE = /^[\w.:-]{1,100}$/;
const TRIGGER_ID_RE = NODE_ID_RE;
const INPUT_KEY_RE = /^[A-Za-z_]\w{0,63}$/;
/**
 * Asks only for one character that is no line break, for ids whose form is not fixed here.
 */
const ANY_ID_RE = /./;

const MAX_PACKAGE_CONNECTORS = 20;
/** No workflow of people comes near it, and the window still draws as many. */
const MAX_STEPS = 2000;
const MAX_IDS = 500;
const MAX_WORD = 128;
const MAX_NAME = 1000;
/**
 * Both bounds are in minutes, and the upper one is 7 × 24 × 60, a week.
 */
const MIN_INTERVAL = 5;
const MAX_INTERVAL = 10_080;

export function validateSuperTaskPackage(value: unknown): SuperTaskPackage {
  const given = record(value);
  if (given.kind !== SUPER_TASK_PACKAGE_KIND) throw invalid(t('文件里没有超级任务，不能导入'));
  // Stands before the check for equality so that a newer file gets the advice to upgrade. A
  // version that is no number counts as 0 here and is refused as incomplete just below.
  if ((finiteNumber(given.version) ?? 0) > SUPER_TASK_PACKAGE_VERSION) {
    throw invalid(t('这个文件来自更新版本的 Quorvane，请升级后再导入'));
  }
  if (given.version !== SUPER_TASK_PACKAGE_VERSION) throw incomplete();
  const packaged = list(given.tasks);
  if (packaged.length === 0 || packaged.length > SUPER_TASK_PACKAGE_MAX_TASKS) throw incomplete();
  // Not given and given but empty stay different: decodeSuperTaskFile refuses a file without a
  // password as soon as this field is there.
  const connectors = given.connectors === undefined ? undefined : list(given.connectors);
  if (connectors && connectors.length > MAX_PACKAGE_CONNECTORS) {
    throw invalid(t('文件附带的连接器太多，最多 {max} 个', { max: MAX_PACKAGE_CONNECTORS }));
  }
  // Decides for all tasks: without a chain on the package, the chain entries of its tasks are
  // ignored.
  const chain = isRecord(given.chain) ? { title: cleanText(given.chain.title, MAX_NAME) } : undefined;
  return {
    kind: SUPER_TASK_PACKAGE_KIND,
    version: SUPER_TASK_PACKAGE_VERSION,
    exportedAt: finiteNumber(given.exportedAt) ?? 0,
    appVersion: cleanText(given.appVersion, MAX_WORD),
    ...(chain && { chain }),
    tasks: tasksOf(packaged.map(record), chain !== undefined),
    refs: refsOf(record(given.refs)),
    ...(connectors && { connectors: connectors.map(validateConnector) }),
  };
}

const invalid = (message: string) => new SuperTaskTransferError('invalid', message);
const incomplete = () => invalid(t('文件里的超级任务不完整，不能导入'));

function tasksOf(packaged: readonly Loose[], hasChain: boolean): readonly PackagedTask[] {
  const keys = packaged.map(({ key }) => text(key));
  // Tasks name each other by these keys, "k0" to "k999" in form. A key used twice would make a
  // dependency ambiguous, so the whole file is refused.
  if (new Set(keys).size < keys.length || !keys.every((key) => /^k\d{1,3}$/.test(key))) throw incomplete();
  // Counts only tasks that have a place in the chain. The index in the file is ignored: of three
  // tasks where the second has no chain entry, the first gets 0 and the third gets 1. The order of
  // the list is therefore the order of the chain.
  let stages = 0;
  return packaged.map((task, at) => {
    const name = cleanText(task.name, MAX_NAME);
    const chain = hasChain && isRecord(task.chain) ? task.chain : undefined;
    // A list of connector ids is written only if the file has one, so that a task with no list
    // stays different from one with an empty list. Dependencies on keys that are not in this
    // package are dropped.
    return {
      key: keys[at] ?? '',
      name,
      workflowDef: workflowOf(task.workflowDef, name),
      members: cleanIdList(task.members, ANY_ID_RE, MAX_IDS),
      ...(Array.isArray(task.connectorIds) && {
        connectorIds: cleanIdList(task.connectorIds, CONNECTOR_ID_RE, MAX_TASK_CONNECTORS),
      }),
      ...(chain && {
        chain: {
          index: stages++,
          dependsOn: cleanIdList(chain.dependsOn, ANY_ID_RE, keys.length).filter((key) => keys.includes(key)),
          ...(chain.manualStart === true && { manualStart: true as const }),
        },
      }),
    };
  });
}

function workflowOf(value: unknown, taskName: string): PackedWorkflow {
  if (!isRecord(value) || !Array.isArray(value.nodes)) throw incomplete();
  // Too many steps refuse the file, since cutting them would leave others pointing at steps that
  // are gone. Surplus inputs and triggers are simply cut off below.
  if (value.nodes.length > MAX_STEPS) {
    throw invalid(
      t('「{name}」的步骤太多，一个超级任务最多 {max} 步', { name: taskName.slice(0, 40), max: MAX_STEPS }),
    );
  }
  const { agentMode } = value;
  // inputOf and validateTrigger return a list of one or none, so flatMap drops the unusable ones
  // without refusing the file.
  const inputs = list(value.inputs).slice(0, MAX_STEPS).map(record).flatMap(inputOf);
  const triggers = list(value.triggers).slice(0, MAX_STEPS).flatMap(validateTrigger);
  const { maxQueued, onFull } = record(value.triggerQueue);
  const triggerQueue = present({
    maxQueued: finiteNumber(maxQueued),
    onFull: cleanText(onFull, MAX_WORD) || undefined,
  });
  return {
    name: cleanText(value.name, MAX_NAME) || taskName,
    description: cleanLines(value.description),
    version: finiteNumber(value.version) ?? 1,
    nodes: value.nodes.map(nodeOf),
    ...(inputs.length > 0 && { inputs }),
    ...((agentMode === 'single' || agentMode === 'multi') && { agentMode }),
    ...(triggers.length > 0 && { triggers }),
    ...(Object.keys(triggerQueue).length > 0 && { triggerQueue }),
  };
}

/**
 * One bad step refuses the whole file, unlike a bad input or trigger: other steps lead to it by
 * its id, and a workflow with a hole makes no sense.
 */
function nodeOf(value: unknown): PackedNode {
  const { id, type, name, config, next, position } = record(value);
  const known = KNOWN_NODE_TYPES.find((one) => one === type);
  // A branch has a slot for each way; an empty one leads nowhere yet.
  const isWay = (way: unknown): way is string => typeof way === 'string' && (way === '' || NODE_ID_RE.test(way));
  if (!known || !NODE_ID_RE.test(text(id)) || !Array.isArray(next) || !next.every(isWay)) throw incomplete();
  const { x, y } = record(position);
  // A position needs both coordinates. With only one usable it is left out entirely.
  const [across, down] = [finiteNumber(x), finiteNumber(y)];
  return {
    id: text(id),
    type: known,
    ...(typeof name === 'string' && { name: cleanText(name, MAX_NAME) }),
    config: record(cleanConfigValue(config)) as NodeConfig,
    next: [...next],
    ...(across !== undefined && down !== undefined && { position: { x: across, y: down } }),
  };
}

function inputOf({ key, label, hint, defaultValue }: Loose): readonly WorkflowInput[] {
  // A key starts with a letter or underscore and has at most 64 characters, so "2nd" is dropped
  // and "second_2" stays.
  if (!INPUT_KEY_RE.test(text(key))) return [];
  const texts = { label: cleanText(label, MAX_NAME), hint: cleanLines(hint) || undefined };
  return [present({ key: text(key), ...texts, defaultValue: cleanConfigValue(defaultValue) })];
}

/** None when it can't be one. */
export function validateTrigger(value: unknown): readonly PackedTrigger[] {
  // Whatever is left in `given` is not copied. fieldsOfTrigger picks from it by name, so unknown
  // fields end there.
  const { id, kind, enabled, ...given } = record(value);
  if (typeof id !== 'string' || !TRIGGER_ID_RE.test(id)) return [];
  const what = fieldsOfTrigger(text(kind), given);
  // Keeps `enabled` as the file has it. This method doesn't switch triggers off, so nobody should
  // rely on it for that.
  return what ? [{ id, kind: text(kind), ...(typeof enabled === 'boolean' && { enabled }), ...present(what) }] : [];
}

/**
 * Undefined means that the trigger can't be used and is dropped. An empty object means a valid
 * trigger with no fields of its own, as for a webhook.
 */
function fieldsOfTrigger(kind: string, given: Loose): Loose | undefined {
  const word = (name: string, longest: number) => cleanText(given[name], longest) || undefined;
  // Gives back undefined for a word that isn't listed, so an unknown mode or policy is left out
  // and the trigger stays.
  const oneOf = (name: string, ...words: readonly string[]) => words.find((one) => one === given[name]);
  switch (kind) {
    case 'data_change': {
      const needed = {
        source: word('source', 200),
        sql: cleanText(given.sql, 20_000, { hasLines: true }) || undefined,
        watermarkColumn: word('watermarkColumn', 200),
      };
      const minutes = finiteNumber(given.intervalMin);
      // Rounds down first, then brings the number into range: 0 becomes 5, 7.9 becomes 7 and 20000
      // becomes 10080. No number at all stays undefined.
      const intervalMin =
        minutes === undefined ? undefined : Math.min(Math.max(Math.floor(minutes), MIN_INTERVAL), MAX_INTERVAL);
      // Source, query and watermark column are all required, and the trigger is dropped if one of
      // them is empty after cleaning.
      return Object.values(needed).every(Boolean)
        ? { ...needed, intervalMin, mode: oneOf('mode', 'each', 'batch') }
        : undefined;
    }
    case 'email':
      return {
        fromIncludes: word('fromIncludes', 300),
        subjectIncludes: word('subjectIncludes', 300),
        category: word('category', 100),
      };
    case 'webhook':
      return {};
    case 'cron': {
      // Only an empty expression drops the trigger. Whether the text is a valid schedule isn't
      // checked here.
      const cronExpr = word('cronExpr', 120);
      return cronExpr ? { cronExpr, misfirePolicy: oneOf('misfirePolicy', 'run_once', 'skip') } : undefined;
    }
    default:
      return undefined;
  }
}

function refsOf({ connectors, roles }: Loose): PackageRefs {
  // Cleans the id as a list of one, so an id that doesn't pass gives an empty list and the whole
  // entry disappears. An entry without a usable name is shown by its id.
  const named = (values: unknown, pattern: RegExp) =>
    list(values)
      .map(record)
      .flatMap(({ id, name, secretFields }) =>
        cleanIdList([id], pattern, 1).map((known) => ({
          id: known,
          name: cleanText(name, MAX_NAME) || known,
          secretFields: cleanIdList(secretFields, ANY_ID_RE, MAX_IDS),
        })),
      );
  // Secret fields are the names of fields, not their values. They are kept for connectors only,
  // and only when there are some.
  return {
    connectors: named(connectors, CONNECTOR_ID_RE).map(({ secretFields, ...one }) => ({
      ...one,
      ...(secretFields.length > 0 && { secretFields }),
    })),
    roles: named(roles, ANY_ID_RE).map(({ id, name }) => ({ id, name })),
  };
}

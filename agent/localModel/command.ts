// `get cerebellum`: looks after the small model that runs on this computer. Prints lines with progress, then one answer.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import {
  LOCAL_MODEL_FOLDER,
  type LocalModelFailure,
  type LocalModelOption,
  type LocalModelProgress,
  type LocalModelStatus,
} from '../contract.ts';
import { downloadModel, listModels, removeOthers } from './models.ts';
import { Problem } from './problem.ts';
import { Releases } from './releases.ts';
import { runningServer, stopServer } from './server.ts';

/**
 * Leaves out `--refresh`, which only modifies other orders. Each remaining option needs an entry,
 * so a new one in the contract doesn't compile until it has its order.
 */
type Orders = Readonly<
  Record<Exclude<LocalModelOption, '--refresh'>, (value: string) => Promise<{ readonly ok: true }>>
>;

const print = (line: object) => console.log(JSON.stringify(line));

export async function localModel(args: readonly string[], home: string): Promise<void> {
  const orders = ordersFor(home, args.includes('--refresh'));
  // With several options the order of the table decides, not that of the arguments: `--stop
  // --status` only reports the status.
  const [, order] = Object.entries(orders).find(([option]) => args.includes(option)) ?? [];
  // The first argument without dashes, wherever it stands: the id for `--download`, the version
  // for `--upgrade`.
  const value = args.find((one) => !one.startsWith('--')) ?? '';
  try {
    print(await (order ?? orders['--status'])(value));
  } catch (error) {
    print({
      ok: false,
      error: messageOf(error),
      ...(error instanceof Problem && error.more),
    } satisfies LocalModelFailure);
    // Setting the code instead of exiting at once lets the printed answer get out first.
    process.exitCode = 1;
  }
}

function ordersFor(home: string, isFresh: boolean): Orders {
  const releases = new Releases(home);
  const onProgress = (progress: LocalModelProgress) => print({ progress });
  // Also gives `--upgrade` and `--rollback` their answer, so it reads what is installed anew
  // instead of keeping it from before the change.
  const status = async (): Promise<LocalModelStatus> => {
    if (isFresh) await releases.refresh();
    const { current, previous, latest } = releases.installed();
    const server = await runningServer(home);
    return {
      ok: true,
      version: current?.version ?? '',
      previous_version: previous?.version ?? '',
      latest_version: latest,
      running: server !== undefined,
      ...(server && { model_id: server.model_id, base_url: server.base_url }),
    };
  };
  return {
    '--status': status,
    '--models': async () => {
      if (isFresh) await releases.refresh();
      return listModels(home, releases.installed().current);
    },
    '--download': async (id) => {
      // Only models of the installed version can be downloaded. Before the first upgrade there is
      // none, so each id ends in this Problem.
      const model = releases.installed().current?.models.find((one) => one.id === id);
      if (!model) throw new Problem(i18nKey('没有模型 {id}'), { values: { id } });
      return { ok: true, changed: await downloadModel(home, model, onProgress) };
    },
    '--upgrade': async (version) => {
      const changed = await releases.upgrade(version);
      const { current, previous } = releases.installed();
      // The previous version's files stay too, so that a rollback finds its models without another
      // download. Must come after the upgrade, which decides what is current and previous.
      removeOthers(home, [current, previous]);
      return { ...(await status()), changed };
    },
    '--rollback': async () => {
      releases.rollback();
      return { ...(await status()), changed: true };
    },
    '--uninstall': async () => {
      // The server is stopped first: the record by which it is found lies in the folder that goes
      // next.
      await stopServer(home);
      rmSync(join(home, ...LOCAL_MODEL_FOLDER), { recursive: true, force: true });
      return { ok: true, changed: true };
    },
    '--start': async () => {
      throw new Problem(i18nKey('本机还没有推理引擎'), { code: 'engine_missing' });
    },
    '--stop': async () => ({ ok: true, changed: await stopServer(home), running: false }),
  };
}

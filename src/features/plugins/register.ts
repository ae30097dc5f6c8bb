// Answers what pages ask about plugin bundles.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { askUser, pickFiles } from '../../base/dialogs/dialogParent.ts';
import { saveBufferViaDialog } from '../../base/dialogs/saveFile.ts';
import { list, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { BundleContents } from '../../bridge/requests/plugins.ts';
import { type BundleExportNeeds, bundleOf } from './bundleExport.ts';
import type { PluginBundles } from './bundles.ts';

export interface PluginCommandNeeds extends BundleExportNeeds {
  readonly bundles: PluginBundles;
  readonly contents: () => Promise<BundleContents>;
}

const MAX_ITEMS = 200;
/**
 * The list is built by a call, so t runs when a dialog opens and not once while the module loads.
 */
const ZIP = () => [{ name: t('插件包'), extensions: ['zip'] }];

export function registerPluginBundles({ handle }: Registrar, needs: PluginCommandNeeds): void {
  const { bundles, contents } = needs;
  handle('PLUGIN_BUNDLES_LIST', () => bundles.list());
  handle('PLUGIN_BUNDLES_CONTENTS', contents);
  handle('SETTINGS_PLUGIN_BUNDLES_INSTALL', async () => {
    const source = await askSource();
    // Without a source nothing is installed, and the page gets the present list as its answer.
    return source ? bundles.install(source) : bundles.list();
  });
  handle('SETTINGS_PLUGIN_BUNDLES_UNINSTALL', ({ id }) => bundles.uninstall(text(id)));
  handle('SETTINGS_PLUGIN_BUNDLES_EXPORT', async ({ connectors, hooks, name, skills }) => {
    const wanted = { name: text(name), skills: texts(skills), connectors: texts(connectors), hooks: texts(hooks) };
    const zip = bundleOf(wanted, needs);
    // Runs of characters that file names can't hold become one dash: 'a/:b' gives 'a-b.zip'. The
    // cut to 60 comes after that and before the ending, so '.zip' is kept. A name of blanks alone
    // gives 'plugin.zip'.
    const fileName = `${
      wanted.name
        .trim()
        .replace(/[\\/:*?"<>|]+/g, '-')
        .slice(0, 60) || 'plugin'
    }.zip`;
    const options = { title: t('导出插件包'), defaultDir: join(homedir(), 'Downloads') };
    const path = await saveBufferViaDialog(fileName, zip, options);
    return path ? { ok: true, path } : { ok: false, canceled: true };
  });
}

/**
 * Strings are picked out before the cut, so other values don't use up places: of 250 strings mixed
 * with numbers the first 200 strings stay.
 */
const texts = (values: unknown): readonly string[] =>
  list(values)
    .filter((value) => typeof value === 'string')
    .slice(0, MAX_ITEMS);

/** No system shows one dialog for both. */
async function askSource(): Promise<string | undefined> {
  const kind = await askUser({
    kind: 'choose',
    tone: 'question',
    title: t('安装插件包'),
    message: t('插件包是 zip 文件还是文件夹？'),
    buttons: [t('选择 zip 文件'), t('选择文件夹'), t('取消')],
  });
  // The numbers are places in the list of buttons: 0 is the zip file, 1 the folder, 2 cancels.
  // Moving a button means changing the tests here and below.
  if (kind === 2) return undefined;
  // An empty choice leaves source undefined, which the caller treats like a cancelled question.
  const [source] =
    kind === 0
      ? await pickFiles({ kind: 'open', title: t('选择插件包'), filters: ZIP() })
      : await pickFiles({ kind: 'folder', title: t('选择插件包文件夹') });
  return source;
}

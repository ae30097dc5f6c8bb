// New versions of the application, as this window knows of them. People are told once of each that is ready; it runs from the
// next start on, whether they do anything or not.

import { shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { UpdateStatus } from '../../src/bridge/requests/updates.ts';
import { quorvane } from '../bridge.ts';
import { tell } from '../notices.ts';
import { partOf } from '../place.ts';

export const updateStatus = shallowRef<UpdateStatus>();

export const followUpdates = (): (() => void) =>
  quorvane.appUpdate.onStatusChanged((status) => {
    const wasReady = updateStatus.value?.ready?.version;
    updateStatus.value = status;
    const version = status.ready?.version;
    // Whoever looks at the updates sees it there.
    if (!version || version === wasReady || partOf('section') === 'updates') return;
    if (status.ready?.mandatory) tell(t('新版本 {version} 必须安装，请尽快更新：「设置 → 软件更新」', { version }));
    else if (status.ready?.kind === 'package') tell(t('新版本 {version} 已准备好：「设置 → 软件更新」', { version }));
    else tell(t('新版本 {version} 已准备好，下次启动时启用。想马上使用：「设置 → 软件更新」', { version }));
  });

export async function readUpdates(): Promise<void> {
  updateStatus.value = await quorvane.appUpdate.status();
}

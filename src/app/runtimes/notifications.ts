// Leads people to what waits for them, whatever window they look at.

import { broadcast, onPush } from '../../bridge/pushes.ts';
import { UnreadBadge } from '../../features/conversations/unreadBadge.ts';
import { NotificationCenter } from '../../features/notifications/notificationCenter.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export type Notifications = ReturnType<typeof openNotifications>;

export function openNotifications({ desktop, handlers, mainWindow, settings }: RuntimeNeeds) {
  const { host } = desktop;
  const badge = new UnreadBadge((count) => host.system.badge(count));
  const notificationCenter = new NotificationCenter({
    host,
    window: mainWindow.current,
    navigate: (address) => void mainWindow.navigate(address),
    settings: settings.settingsStore,
    refreshBadge: () => badge.update(),
    tellPending: (items) => broadcast('NOTIFICATION_PENDING_CHANGED', items),
  });
  badge.countExtra(() => notificationCenter.attentionBadgeCount());
  handlers.handle('NOTIFICATION_PENDING_LIST', () => notificationCenter.pendingItems());
  onPush('APPROVAL_REQUESTED', (request) => notificationCenter.approvalRequested(request));
  onPush('APPROVAL_SETTLED', ({ id }) => notificationCenter.approvalSettled(id));
  settings.accountResets.onAccountReset(() => notificationCenter.resetForAccount());
  return { badge, notificationCenter };
}

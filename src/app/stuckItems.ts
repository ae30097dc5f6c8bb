// People miss what they wrote before their first sign-in while a start can't bring it into their account. This tells them
// that it is still there.

import { t } from '../base/texts/translate.ts';
import type { AccountScope } from '../core/accounts/accountScope.ts';
import { getAccountMigrationStatus } from '../core/accounts/moving/movePass.ts';
import type { Host } from '../host/index.ts';

/** For the end of a start, when a window can show it. */
export async function tellOfStuckItems(host: Pick<Host, 'notify'>, scope: AccountScope): Promise<void> {
  const { summary } = getAccountMigrationStatus(scope, scope.getActiveAccountKey());
  if (!summary) return;
  await host.notify({
    title: t('有些数据还没有搬进你的账号'),
    body: t('登录前的数据仍保存在本机：{items}。请关闭可能正在使用这些文件的程序，再重新打开应用。', {
      items: summary,
    }),
  });
}

// Asks before paid work on an empty balance. Whoever goes on with a model isn't asked about it again.

import { record, text } from '../../src/base/loose.ts';
import { t } from '../../src/base/texts/translate.ts';
import { quorvane } from '../bridge.ts';
import { confirmed } from '../parts/confirm.ts';
import { openPlace } from '../place.ts';

const accepted = new Set<string>();

export function askBeforeSpending(): void {
  quorvane.billingSetSpendConfirm(async (check) => {
    const model = text(record(JSON.parse(check)).model);
    if (!accepted.has(model) && !(await isAccepted(model))) return 'cancel';
    accepted.add(model);
    return 'continue';
  });
}

const isAccepted = (model: string) =>
  confirmed(t('你的额度已用完，模型 {model} 可能不会回答。', { model }), t('仍然发送'), {
    action: t('换一个模型'),
    take: () => openPlace('/settings?section=ai-models'),
  });

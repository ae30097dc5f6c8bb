// What a film or picture job does when it lacks material: people choose one of these beforehand.

import { i18nKey, t } from '../../base/texts/translate.ts';

export interface MaterialFallback {
  readonly id: 'relax' | 'solid-color' | 'ai-image' | 'fail';
  readonly label: string;
  readonly hint: string;
  /** Whether it spends money. */
  readonly costs: boolean;
}

/** With source texts: whoever shows them translates. */
export const MATERIAL_FALLBACK_OPTIONS: readonly MaterialFallback[] = [
  {
    id: 'relax',
    label: i18nKey('放宽体积门槛重跑'),
    hint: i18nKey('用手机截图这类小图也照出，清晰度可能受限。免费、秒回。'),
    costs: false,
  },
  {
    id: 'solid-color',
    label: i18nKey('纯色块占位'),
    hint: i18nKey('缺的那几张用色块顶上，一眼能看出是占位。免费、秒回。'),
    costs: false,
  },
  {
    id: 'ai-image',
    label: i18nKey('调生图模型补齐'),
    hint: i18nKey('质量最好，但**会产生生图费用**并且要多等一会儿。'),
    costs: true,
  },
  {
    id: 'fail',
    label: i18nKey('直接报错不出片'),
    hint: i18nKey('严肃交付场景用：宁可不出片，也不要一条凑合的片子发出去。'),
    costs: false,
  },
];
export const DEFAULT_MATERIAL_FALLBACK: MaterialFallback['id'] = 'relax';

export function describeFallback(id: string): string {
  const chosen = MATERIAL_FALLBACK_OPTIONS.find((option) => option.id === id);
  if (!chosen) return t('素材不足时按默认策略处理');
  const p0 = t(chosen.label);
  return chosen.costs ? t('素材不足时：{p0}（会产生额外费用）', { p0 }) : t('素材不足时：{p0}', { p0 });
}

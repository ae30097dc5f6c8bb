// What the application is, and which model everybody talks with.

import { type Loose, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { MainModel, MainModelChoice } from '../../../core/models/mainModel/mainModel.ts';
import type { MainModelRequest, MainModelSwitch } from '../../../core/models/mainModel/switch.ts';
import { type AppTool, aText, refused } from './appTool.ts';

/**
 * Both parts come separately, so the guide can be there while the models are not, and the other
 * way round.
 */
export interface MainModelNeighbours {
  /** What the application can do, for whoever is asked about it. */
  readonly productGuide?: () => Loose;
  readonly mainModel?: {
    current(): MainModel;
    choices(): readonly MainModelChoice[];
    set(request: MainModelRequest): Promise<MainModelSwitch>;
  };
}

/**
 * The tools read neighbours when they run, not when they are made, so a part handed in later is
 * found without registering them anew.
 */
export const mainModelTools = (neighbours: MainModelNeighbours): readonly AppTool[] => [
  {
    name: 'get_product_guide',
    description:
      'What this application can do and where things are in it. Read it before you answer questions about the application itself.',
    properties: {},
    failure: i18nKey('产品指南还没有准备好'),
    run: () => {
      const { productGuide } = neighbours;
      // The guide is made afresh at each call, and its fields lie beside ok in the answer, not
      // under a key of their own. There is no summary, so reading it is no activity.
      return productGuide ? { answer: { ok: true, ...productGuide() } } : refused(t('产品指南还没有准备好'));
    },
  },
  {
    name: 'get_main_model',
    description: 'The main model of the application, and the models that could take its place.',
    properties: {},
    failure: i18nKey('读取主模型失败'),
    run: () => {
      const { mainModel } = neighbours;
      if (!mainModel) return refused(t('模型设置还没有准备好，请稍后再试'));
      // Current model and choices are asked for at each call, so a switch made in between shows.
      // Looking gives no summary either.
      return { answer: { ok: true, current: mainModel.current(), choices: mainModel.choices() } };
    },
  },
  {
    name: 'set_main_model',
    description: 'Makes another model the main one, for all chats. Only when the user asks for it.',
    properties: {
      model: aText('Id or name of the model, as get_main_model gives it, or "auto"'),
      provider: aText('Where the model is offered, when several do'),
    },
    required: ['model'],
    failure: i18nKey('切换主模型失败'),
    // A switch concerns all chats, so people are told of it whether it succeeds or is turned down.
    run: async ({ model, provider }) => {
      const { mainModel } = neighbours;
      if (!mainModel) return refused(t('模型设置还没有准备好，请稍后再试'));
      // A blank provider is left out, not passed as an empty text, so the request then names just
      // the model.
      const changed = await mainModel.set({ model: text(model), ...(text(provider) && { provider }) });
      // A switch that is turned down comes back as a value with ok false. One that throws ends in
      // answerOf instead, without a summary.
      if (!changed.ok) {
        const { code, current, error } = changed;
        // The agent also learns which model is the current one, so it can tell the user without
        // another call. Only model and channel are passed on.
        const now = { model: current.model, channel: current.channel };
        return { answer: { ok: false, code, error, current: now }, summary: error, detail: { code } };
      }
      const { after, message } = changed;
      // The same two fields go to the agent, beside ok and message, and to people as detail.
      const detail = { model: after.model, channel: after.channel };
      return { answer: { ok: true, message, ...detail }, summary: message, detail };
    },
  },
];

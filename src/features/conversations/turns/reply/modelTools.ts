// Which models can't call tools. No list tells it reliably, so the turns do: a model that has declined its tools counts as
// unable until it calls one.

import { CodedError } from '../../../../base/codedError.ts';
import { t } from '../../../../base/texts/translate.ts';
import { CODES } from '../../../../core/engines/protocol/frames.ts';
import type { ResolvedBrain } from '../../../../core/models/settings/brain.ts';

/** Also the code of the warning with which an agent goes on without tools. */
export const MODEL_TOOLS_UNSUPPORTED = CODES.toolsUnsupported;

export type ChosenModel = Pick<ResolvedBrain, 'provider' | 'model'>;

export class ModelToolsUnsupportedError extends CodedError {
  override readonly name = 'ModelToolsUnsupportedError';
  readonly model: string;
  readonly provider: string;

  /** `action` is what the tools are needed for, in the current language. */
  constructor({ model, provider }: ChosenModel, action: string) {
    const values = { model, action };
    super(
      MODEL_TOOLS_UNSUPPORTED,
      t(
        '“{action}”需要能调用工具的模型，当前模型 {model} 不支持。请到「设置 → AI 模型」换一个支持工具调用的模型后重试',
        values,
      ),
    );
    this.model = model;
    this.provider = provider;
  }
}

export class ModelTools {
  readonly #unable = new Set<string>();

  noteDeclined(brain: ChosenModel): void {
    this.#unable.add(keyOf(brain));
  }

  noteCalled(brain: ChosenModel): void {
    this.#unable.delete(keyOf(brain));
  }

  /** For people. Nothing when the action may be tried. */
  toolCapabilityProblem(brain: ChosenModel, action: string): string | undefined {
    return this.#unable.has(keyOf(brain)) ? new ModelToolsUnsupportedError(brain, action).message : undefined;
  }
}

const keyOf = ({ provider, model }: ChosenModel): string => `${provider}\n${model}`;

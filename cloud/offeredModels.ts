// The models on offer. Behind every name answers the same one: the developer's own endpoint or the practice model.

interface OfferedModel {
  readonly name: string;
  readonly vendor: string;
  /** Yuan for a million tokens. */
  readonly inputPrice: number;
  readonly outputPrice: number;
}

export const offeredModels: readonly OfferedModel[] = [
  { name: 'quorvane-free', vendor: 'Quorvane', inputPrice: 0, outputPrice: 0 },
  { name: 'auto', vendor: 'Quorvane', inputPrice: 0, outputPrice: 0 },
  { name: 'quorvane-pro', vendor: 'Quorvane', inputPrice: 4, outputPrice: 16 },
  { name: 'quorvane-lite', vendor: 'Quorvane', inputPrice: 0.5, outputPrice: 2 },
  { name: 'velmaro-max', vendor: 'Velmaro', inputPrice: 8, outputPrice: 32 },
];

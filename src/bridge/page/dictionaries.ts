// The few texts that a bridge script shows by itself, in the other interface languages.

import { registerDictionary } from '../../base/texts/translate.ts';
import arabic from './texts/ar.json' with { type: 'json' };
import english from './texts/en-US.json' with { type: 'json' };
import malay from './texts/ms.json' with { type: 'json' };
import vietnamese from './texts/vi.json' with { type: 'json' };

export function registerBridgeTexts(): void {
  registerDictionary('en-US', english);
  registerDictionary('ar', arabic);
  registerDictionary('vi', vietnamese);
  registerDictionary('ms', malay);
}

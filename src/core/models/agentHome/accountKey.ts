// The agent's files hold the key of the account for the vendor's own models. It goes with the sign-in, so that nothing
// calls models at the cost of somebody who has signed out; the next sign-in writes it anew.

import { VELMARO_PROVIDER } from '../../../base/billing/spendGuard.ts';
import { providerToEnvName } from '../catalog/providers.ts';
import { readAgentEnvApiKey, updateAgentEnv } from './envFile.ts';
import { clearQuorvaneModelApiKey, readQuorvaneModelConfig } from './modelBlock.ts';

export function withdrawAccountKey(home: string): void {
  const key = readAgentEnvApiKey(home, VELMARO_PROVIDER);
  if (!key) return;
  if (readQuorvaneModelConfig(home)?.apiKey === key) clearQuorvaneModelApiKey(home);
  updateAgentEnv(home, { remove: [providerToEnvName(VELMARO_PROVIDER)] });
}

// The practice model judges work kindly. Only a result that itself says that something is missing goes back, and only once: so
// people see what that looks like.

import { lastText, type ModelRequest } from '../../forms/modelForm.ts';
import { demandsIn } from './requirements.ts';

const SAYS_MISSING =
  /[^\n。.；;]*(?:还缺|缺少|待补|\b(?:missing|not included|to be added)\b|còn thiếu|masih tiada|ما زال ينقص)[^\n。.；;]*/i;

/** What the prompt holds between these marks. */
const sectionIn = (prompt: string, name: string): string =>
  new RegExp(`^<${name}>\n([\\s\\S]*?)\n</${name}>$`, 'm').exec(prompt)?.[1] ?? '';

export function acceptanceReply(request: ModelRequest): string {
  const prompt = lastText(request);
  const output = sectionIn(prompt, 'output').trim();
  const [lacking] = sectionIn(prompt, 'lacking-last-time') ? [] : (SAYS_MISSING.exec(output) ?? []);
  const wanted = sectionIn(prompt, 'result-wanted') || sectionIn(prompt, 'step').split('\n', 1)[0];
  const [evidence] = output.split('\n', 1);
  return JSON.stringify({
    verdict: lacking ? 'fail' : 'pass',
    criteria: [{ text: wanted, met: lacking ? 'partial' : true, evidence }],
    coveredItems: lacking ? [] : demandsIn(sectionIn(prompt, 'demands-on-this-step')).map(({ id }) => id),
    missing: lacking ? [lacking.trim()] : [],
    ...{ offScope: [], drift: false, unusedInputs: [], fixAdvice: lacking?.trim() ?? '' },
  });
}

export function goalReply(request: ModelRequest): string {
  const steps = sectionIn(lastText(request), 'steps');
  const failed = Array.from(steps.matchAll(/^(\w+) \| .* \| failed\w*$/gm), ([, id]) => id);
  return JSON.stringify({ met: failed.length === 0, reason: '', unmet: [], redo: failed });
}

/** An employee reaches its goal with the first turn that it takes for it alone. */
export function agentGoalReply(request: ModelRequest): string {
  const [, report = ''] = lastText(request).split('What the agent reported last:');
  return JSON.stringify({
    state: report.includes('Go on towards your goal') ? 'reached' : 'open',
    reason: '',
    done: [],
  });
}

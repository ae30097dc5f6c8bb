// Measures what a person waits for because of the agent: its start, and its share in the first word of a reply.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { median } from '../src/base/median.ts';
import { joinCode } from '../tools/joinedCode.ts';
import { layOutAgent } from './layout.ts';
import { AgentProcess, emptyFolder } from './testing/agentProcess.ts';
import { startModelServer } from './testing/modelServer.ts';

/**
 * An odd number, so the median is one measured time, the eighth of the fifteen in order. It also
 * sets how many replies the model gets to give.
 */
const ROUNDS = 15;

export async function benchStart() {
  const folder = emptyFolder();
  layOutAgent(folder, process.execPath, await joinCode('agent'));
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now();
    const child = spawn(join(folder, 'quorvane'), ['chat', '--stream-json', '--session-id', 's1']);
    // The first output is the "ready" frame, which the agent writes before it loads what turns
    // need, so that loading isn't in this time.
    await once(child.stdout, 'data');
    times.push(performance.now() - start);
    child.stdin.end();
    // The end of its input ends the agent. Without this wait the next start would share the
    // processor with the last exit.
    await once(child, 'exit');
  }
  return { name: 'agent: process start to "ready"', value: median(times), unit: 'ms', atMost: 300 };
}

export async function benchFirstToken() {
  await using model = await startModelServer(Array(ROUNDS).fill('Hello there'));
  await using agent = new AgentProcess({ address: model.address });
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    agent.send({ type: 'turn', message: 'Hi' });
    await agent.next('token');
    times.push(performance.now() - model.spokeAt);
    // A turn sent earlier would queue behind this one, and its wait would count as the agent's.
    await agent.next('complete');
  }
  return { name: "agent: first token after the model's", value: median(times), unit: 'ms', atMost: 10 };
}

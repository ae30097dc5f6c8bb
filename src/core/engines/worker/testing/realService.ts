// The real runtime service with its workers, and a way to it that can be cut.

import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import { YelvoApiProc } from '../../../runtime/service.ts';
import type { AgentProgram } from '../../child/sessionAgent.ts';
import { programOf } from '../../child/testing/fakeAgent.ts';
import type { AgentLaunch } from '../../launch/forms.ts';
import { recordAgentFeaturesFromHealth } from '../features.ts';
import type { WorkerService } from '../serviceAgent.ts';

/**
 * Five folders up from here is the root of the repository, which holds `agent` next to `src`.
 */
const agent = join(import.meta.dirname, '..', '..', '..', '..', '..', 'agent', 'start.mjs');
/**
 * Runs the agent's script with the Node that runs the tests. Further arguments follow the script's
 * path, which is how `--__serve` gets into the process list where `kill` looks for it.
 */
const launch = (...more: string[]): AgentLaunch => ({
  form: 'unified-binary',
  exe: process.execPath,
  argsPrefix: [agent, ...more],
});

export interface RealService extends WorkerService, AsyncDisposable {
  readonly program: AgentProgram;
  /** Cuts the connection once for each frame that comes from the service. */
  cutAtEveryFrame: boolean;
  readonly cuts: () => number;
  /** As a crash would. It comes back by itself. */
  readonly kill: () => void;
  readonly restart: () => void;
}

export async function startRealService(): Promise<RealService> {
  process.env.QUORVANE_WARM_SPARE = '1';
  const folder = mkdtempSync(join(tmpdir(), 'workers-'));
  const program = programOf(launch());
  const service = new YelvoApiProc({
    vendorDir: folder,
    stateDir: join(folder, 'yelvo-api'),
    deviceRoot: folder,
    packaged: false,
    log: silentLog,
    findLaunch: () => launch('--__serve', 'quorvane-yelvo-api'),
    agentHome: () => program.home ?? folder,
    readAutomationChoices: () => ({}),
    onHealth: recordAgentFeaturesFromHealth,
    timing: { retryDelaysMs: Array(10).fill(20) },
  });
  let cuts = 0;
  const way = createServer((near) => {
    // The port is asked for at each connection, so the way still leads to the service after a
    // restart on another port.
    const far = connect(service.getPort(), '127.0.0.1');
    // When one side ends, the other goes too. Without the error listeners a reset connection would
    // throw in the test process.
    near.on('error', () => far.destroy()).on('close', () => far.destroy());
    far.on('error', () => near.destroy()).on('close', () => near.destroy());
    near.pipe(far);
    far.on('data', (chunk) => pass(chunk, near));
  });
  // Hands on what the service says, or breaks the connection after the first whole data frame of a
  // chunk. Chunks without such a frame, like plain answers, pass uncut.
  function pass(chunk: Buffer, near: Socket): void {
    const frame = real.cutAtEveryFrame ? chunk.indexOf('\n\n', chunk.indexOf('data: ')) : -1;
    if (frame < 0 || !chunk.includes('data: ')) {
      near.write(chunk);
      return;
    }
    // With the blank line at byte 100, bytes 0 to 111 are sent: the frame, its two line feeds and
    // up to ten bytes more. The reset waits for the write's callback, so that it doesn't overtake
    // them.
    cuts += 1;
    // All of the frame arrives, and half of the next one.
    near.write(chunk.subarray(0, frame + 12), () => near.resetAndDestroy());
  }
  // Listened for before the start, because the event may come while the start is still awaited.
  const warm = once(service, 'warmup');
  await service.start();
  way.listen(0, '127.0.0.1');
  await Promise.all([once(way, 'listening'), warm]);
  const real: RealService = {
    program,
    cutAtEveryFrame: false,
    cuts: () => cuts,
    getStatus: service.getStatus,
    // Gives the address of the way and not of the service, so that clients' requests can be cut.
    getBaseUrl: () => `http://127.0.0.1:${(way.address() as AddressInfo).port}`,
    getBearerToken: service.getBearerToken,
    isPoolWarm: service.isPoolWarm,
    waitForAdmission: service.waitForAdmission,
    kill: () => {
      // Takes the child of this very process that was started with `--__serve`, so the service of
      // another test run is left alone. The space after the number keeps 12 from matching 123.
      const rows = execFileSync('ps', ['-A', '-ww', '-o', 'ppid=,pid=,args='], { encoding: 'utf8' }).split('\n');
      const found = rows.find((row) => row.trim().startsWith(`${process.pid} `) && row.includes('--__serve'));
      process.kill(Number(found?.trim().split(/\s+/)[1]), 'SIGKILL');
    },
    restart: () => void service.restart(),
    async [Symbol.asyncDispose]() {
      // Stops new connections without waiting: the open ones end when the service does.
      way.close();
      await service.stop();
    },
  };
  return real;
}

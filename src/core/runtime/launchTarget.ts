// How the service is started: the command line for each form in which the agent runtime ships, and its variables.

import { existsSync } from 'node:fs';
import { totalmem } from 'node:os';
import { dirname, join } from 'node:path';
import { ENVIRONMENT } from '../../../agent/contract.ts';
import type { Log } from '../../base/log/log.ts';
import { type Environment, readDynamicEnv, withAgentPerfNeutralEnv } from '../../base/processes/environment.ts';
import { buildPythonEnv } from '../../base/processes/pythonEnvironment.ts';
import { type AutomationChoices, latestAutomationChoice } from './automationChoice.ts';
import { buildPythonDockHideArgs } from './hiddenPython.ts';

/** What the engine layer found in the runtime's folder. */
export interface ServiceLaunch {
  readonly form: string;
  readonly exe: string;
  readonly argsPrefix: readonly string[];
  readonly pythonHome?: string;
}

export type FindServiceLaunch = (options: {
  readonly vendorDir: string;
  readonly devMode: boolean;
  readonly forceBinary: boolean;
}) => ServiceLaunch | undefined;

export interface SpawnTarget {
  readonly kind: 'binary' | 'embed' | 'venv';
  readonly exe: string;
  readonly args: readonly string[];
  /** The program that the service starts for its conversations. */
  readonly quorvaneAgentExec?: string;
  /** Home of an embedded Python. */
  readonly embedHome?: string | undefined;
}

interface TargetOptions {
  readonly vendorDir: string;
  readonly port: number;
  readonly packaged: boolean;
  readonly findLaunch: FindServiceLaunch;
  readonly log: Log;
}

const HOST = '127.0.0.1';
const APP = 'quorvane_yelvo_api.server:app';
const LOG_LEVEL = 'warning';
const WARM_SPARE_MEMORY = 7 * 1024 ** 3;

/** Nothing when the runtime's folder holds no form that could run. */
export function resolveSpawnTarget(options: TargetOptions, env: Environment = process.env): SpawnTarget | undefined {
  const { vendorDir, port, packaged, findLaunch, log } = options;
  const forceBinary = env.QUORVANE_YELVO_FORCE_BINARY === '1';
  const launch = findLaunch({ vendorDir, devMode: !packaged, forceBinary });
  if (!launch) return undefined;

  const { exe, argsPrefix, pythonHome } = launch;
  const [host, at] = [
    ['--host', HOST],
    ['--port', String(port)],
  ];
  switch (launch.form) {
    case 'unified-binary':
      warnOfMissingWrapper(exe, log);
      return { kind: 'binary', exe, args: [...argsPrefix, ...host, ...at], quorvaneAgentExec: exe };
    case 'launcher':
      return { kind: 'binary', exe, args: [...argsPrefix, ...at, ...host] };
    case 'yelvo-api-binary':
      return { kind: 'binary', exe, args: [...at, ...host] };
    case 'embed-python': {
      const args = [...argsPrefix, ...host, ...at, '--log-level', LOG_LEVEL];
      return { kind: 'embed', exe, args, embedHome: pythonHome };
    }
    default: {
      const uvicornInline = { app: APP, host: HOST, port, logLevel: LOG_LEVEL };
      return { kind: 'venv', exe, args: buildPythonDockHideArgs({ uvicornInline }) };
    }
  }
}

function warnOfMissingWrapper(exe: string, log: Log): void {
  if (process.platform !== 'win32') return;
  const wrapper = join(dirname(exe), 'quorvane-yelvo-api', 'quorvane-yelvo-api.cmd');
  if (existsSync(wrapper)) return;
  const message = 'unified quorvane.exe 命中但 quorvane-yelvo-api.cmd 包装缺失（不影响 spawn，仅诊断）';
  log.warn('yelvo-api', `[yelvo-api] ${message}`, { wrapper });
}

export interface EnvironmentOptions {
  readonly agentHome: string;
  /** Whoever calls the service must show it. */
  readonly token: string;
  readonly readAutomationChoices: () => AutomationChoices;
  readonly environment?: () => unknown;
}

export function serviceEnvironment(
  { quorvaneAgentExec, embedHome }: Pick<SpawnTarget, 'quorvaneAgentExec' | 'embedHome'>,
  { agentHome, token, readAutomationChoices, environment }: EnvironmentOptions,
): Environment {
  const env = withAgentPerfNeutralEnv({
    ...process.env,
    ...readDynamicEnv(environment),
    [ENVIRONMENT.home]: agentHome,
    [ENVIRONMENT.serviceToken]: token,
    QUORVANE_YOLO_MODE: resolveWorkerYoloMode(process.env, readAutomationChoices),
    [ENVIRONMENT.warmSpare]: process.env[ENVIRONMENT.warmSpare] || (wantWarmSpare() ? '1' : '0'),
    ...(quorvaneAgentExec && { QUORVANE_AGENT_EXEC: quorvaneAgentExec }),
  });
  return embedHome ? buildPythonEnv(env, { pythonHome: embedHome }) : env;
}

/** "true" lets the agent's workers run tools unasked; empty, they ask. The user's own variable goes first. */
export function resolveWorkerYoloMode(env: Environment, readChoices: () => AutomationChoices): 'true' | '' {
  if (/^(1|true|yes|on)$/i.test(env.QUORVANE_YOLO_MODE?.trim() ?? '')) return 'true';
  const choice = latestAutomationChoice(orNone(readChoices));
  return choice === undefined || choice === 'expert' || choice === 'full-auto' ? 'true' : '';
}

function orNone(readChoices: () => AutomationChoices): AutomationChoices {
  try {
    return readChoices();
  } catch {
    return {};
  }
}

/** Whether the computer has the memory for a worker that waits for the next conversation. */
export const wantWarmSpare = (memory = totalmem()): boolean => memory >= WARM_SPARE_MEMORY;

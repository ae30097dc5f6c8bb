// How the system is asked what it lets the application do: macOS through its own scripting program, which each time is a
// new process and so knows the newest answer, Windows through its registry. The microphone belongs to the windows.

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { PermissionState } from '../../bridge/requests/machine.ts';
import type { Window } from '../../host/index.ts';

const PATIENCE_MS = 5000;
const MICROPHONE_KEY = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone`;

export type RunProgram = (program: string, args: readonly string[]) => Promise<string>;

export interface SystemAccess {
  accessibility(prompt: boolean): Promise<PermissionState>;
  screen(): Promise<PermissionState>;
  inputMonitoring(): Promise<PermissionState>;
  microphone(): Promise<PermissionState>;
  /** The system asks people at most once. */
  askForMicrophone(): Promise<boolean>;
}

/** A scripting program answers with one of these words. */
const macQuestions = {
  accessibility: `ObjC.import('ApplicationServices');
    $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: PROMPT })) ? 'granted' : 'denied'`,
  screen: `ObjC.import('CoreGraphics');
    ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []]);
    $.CGPreflightScreenCaptureAccess() ? 'granted' : 'denied'`,
  inputMonitoring: `ObjC.import('IOKit');
    ObjC.bindFunction('IOHIDCheckAccess', ['int', ['int']]);
    ['granted', 'denied', 'not-determined'][$.IOHIDCheckAccess(1)]`,
} as const;

const runProgram: RunProgram = async (program, args) =>
  (await promisify(execFile)(program, [...args], { timeout: PATIENCE_MS, windowsHide: true })).stdout;

export function systemAccess(
  mainWindow: () => Pick<Window, 'run'> | undefined,
  run = runProgram,
  platform: NodeJS.Platform = process.platform,
): SystemAccess {
  /** macOS tells nobody but the window itself, and only when that listens. */
  let heard: PermissionState = 'not-determined';
  const askMac = async (question: keyof typeof macQuestions, prompt = false): Promise<PermissionState> => {
    const script = macQuestions[question].replace('PROMPT', String(prompt));
    const said = (await run('osascript', ['-l', 'JavaScript', '-e', script])).trim();
    return said === 'granted' || said === 'denied' || said === 'not-determined' ? said : 'unsupported';
  };
  const askWindows = async (): Promise<PermissionState> => {
    // For everybody, and for programs that don't come from the store.
    for (const key of [MICROPHONE_KEY, `${MICROPHONE_KEY}\\NonPackaged`]) {
      if (/\bDeny\b/.test(await run('reg', ['query', key, '/v', 'Value']))) return 'denied';
    }
    return 'granted';
  };
  return {
    accessibility: (prompt) => askMac('accessibility', prompt),
    screen: () => askMac('screen'),
    inputMonitoring: () => askMac('inputMonitoring'),
    microphone: async () => (platform === 'win32' ? askWindows() : heard),
    askForMicrophone: async () => {
      const listens = await mainWindow()?.run<boolean>(`navigator.mediaDevices.getUserMedia({ audio: true }).then(
        (sound) => { for (const track of sound.getTracks()) track.stop(); return true; },
        () => false)`);
      if (listens === undefined) throw new Error('No window is open to listen');
      heard = listens ? 'granted' : 'denied';
      return listens;
    },
  };
}

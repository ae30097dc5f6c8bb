// A Mac that permits some things, and lacks a part for operating other applications.

import type { ComputerUseStatus, PermissionItem, RequirementReport } from '../../src/bridge/requests/machine.ts';

/**
 * Shared by all three permissions. As each is optional, hasMissingRequired can stay false in check
 * although not everything is granted.
 */
const pane = { optional: true, openPaneUrl: 'x-apple.systempreferences:com.apple.preference.security' } as const;

export function scriptedMachine() {
  let microphone: PermissionItem['state'] = 'not-determined';
  // A function and not a fixed list, because the state of the microphone changes: each check
  // builds the items again and reads the current value.
  const items = (): readonly PermissionItem[] => [
    {
      ...pane,
      id: 'accessibility',
      label: 'Accessibility',
      rationale: 'AI employees click and type with it.',
      state: 'granted',
      detectable: true,
      detection: 'direct',
    },
    {
      ...pane,
      id: 'microphone',
      label: 'Microphone',
      rationale: 'For dictation.',
      state: microphone,
      detectable: true,
      detection: 'direct',
    },
    {
      ...pane,
      id: 'local-network',
      label: 'Local network',
      rationale: "For databases in your company's network.",
      state: 'not-determined',
      detectable: false,
      detection: 'probe',
      detail: 'Choose “Test access” to see whether other computers can be reached.',
    },
  ];
  // The parts belong together: the 4.2 GB in the text are the diskFreeGb of the summary and lie
  // below the 5 GB asked for, and the fingerprint repeats the id and level of the issue. Change
  // them together.
  const requirements: RequirementReport = {
    issues: [
      { id: 'disk', level: 'warn', text: '4.2 GB are left on the disk with your data; keep more than 5 GB free.' },
    ],
    fingerprint: 'disk:warn',
    summary: { memoryGb: 16, cpuCount: 8, diskFreeGb: 4.2 },
  };
  // isReady agrees with the modules: pyautogui is required and not found. mss isn't found either,
  // but it isn't required.
  const computerUse: ComputerUseStatus = {
    isReady: false,
    backend: 'macOS (accessibility and screen capture)',
    displays: 'Displays: 2880×1800 (scaled 200%)',
    runtime: 'python',
    modules: [
      { name: 'pyautogui', isRequired: true, isFound: false },
      { name: 'Pillow', isRequired: true, isFound: true },
      { name: 'mss', isRequired: false, isFound: false },
    ],
  };
  return {
    appPermissions: {
      // allGranted stays false even once the microphone is granted, since the local network
      // remains undecided.
      check: async () => ({ platform: 'darwin', items: items(), allGranted: false, hasMissingRequired: false }),
      // Grants at once and sends no event, so a page sees the change only when it calls check
      // again.
      requestMicrophone: async () => {
        microphone = 'granted';
      },
      // This and the next three resolve without changing anything, so a check after them answers
      // as before.
      openSystemPreference: async () => {},
      testLocalNetwork: async () => {},
      requestAccessibility: async () => {},
      restartApp: async () => {},
    },
    ops: { systemRequirements: async () => requirements, computerUseStatus: async () => computerUse },
  };
}

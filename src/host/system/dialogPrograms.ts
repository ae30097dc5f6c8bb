// How each system's own programs are asked for files and folders. They print the chosen paths with `SEPARATOR` between
// them.

import type { FileFilter, FileQuestion } from './fileDialog.ts';

/**
 * A control character that hardly occurs in a path, unlike spaces, commas or line breaks. `run` in
 * fileDialog.ts splits the output at it and drops empty pieces, so empty output means no paths. It
 * also stands between single quotes in the macOS and Windows scripts, which a quote here would
 * break.
 */
export const SEPARATOR = '\u001f';

/** Where a dialog begins. */
export interface Place {
  /**
   * For "/tmp/a.pdf" this is "/tmp" if that folder exists; a mere "a.pdf" gets the home directory.
   */
  readonly folder: string;
  /**
   * Empty when the question starts at an existing folder or asks for one.
   */
  readonly name: string;
}

/**
 * One command, ready to run without a shell. `cancelled` is consulted only after the program has
 * failed.
 */
export interface DialogProgram {
  readonly program: string;
  readonly args: readonly string[];
  /**
   * Laid over the application's own environment, so PATH and the rest stay.
   */
  readonly env?: Readonly<Record<string, string>>;
  /** Whether a failure means that the user wanted nothing. */
  cancelled(exitCode: unknown, complaints: string): boolean;
}

/**
 * Only builds the command and starts nothing, so the same question can be put to several programs
 * in turn.
 */
export type Ask = (question: FileQuestion, place: Place) => DialogProgram;

/** Patterns that match in any letter case. */
const anyCase = (extension: string) =>
  extension === '*'
    ? '*'
    : `*.${extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;

/**
 * An empty name leaves a slash at the end of `--filename`, which makes zenity begin inside the
 * folder rather than select it in its parent.
 */
const zenity: Ask = ({ kind, title, filters = [], many }, { folder, name }) => ({
  program: 'zenity',
  args: [
    '--file-selection',
    ...(kind === 'folder' ? ['--directory'] : []),
    ...(kind === 'save' ? ['--save', '--confirm-overwrite'] : []),
    ...(many ? ['--multiple', `--separator=${SEPARATOR}`] : []),
    ...(title ? [`--title=${title}`] : []),
    `--filename=${folder}/${name}`,
    ...filters.map((filter) => `--file-filter=${filter.name} | ${filter.extensions.map(anyCase).join(' ')}`),
  ],
  // Code 1 also comes when zenity can't open a display. That has to count as a failure, or kdialog
  // would never get its turn.
  cancelled: (exitCode, complaints) => exitCode === 1 && !/open display/.test(complaints),
});

const kdialogKinds = { open: '--getopenfilename', folder: '--getexistingdirectory', save: '--getsavefilename' };
/**
 * The start path and the filter are known by their position after the kind, so the options come
 * first. Choosing a folder takes no filter.
 */
const kdialog: Ask = ({ kind, title, filters = [], many }, { folder, name }) => ({
  program: 'kdialog',
  args: [
    ...(title ? ['--title', title] : []),
    ...(many ? ['--multiple', '--separate-output'] : []),
    kdialogKinds[kind],
    `${folder}/${name}`,
    ...(kind === 'folder'
      ? []
      : [filters.map((one) => `${one.name} (${one.extensions.map(anyCase).join(' ')})`).join('|')]),
  ],
  // A program that can't be started gives a text such as "ENOENT" instead of a number, so it
  // counts as a failure.
  cancelled: (exitCode) => exitCode === 1,
});

/**
 * The texts arrive as arguments of `run`, so quotes in a title can't end the script. `chooseFile`
 * gives one path or a list, and `[].concat` makes a list of both.
 */
const macDialog = `function run([kind, title, folder, name, many, ...types]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const how = { defaultLocation: Path(folder) };
  if (title) how.withPrompt = title;
  if (kind === 'folder') return String(app.chooseFolder(how));
  if (kind === 'save') return String(app.chooseFileName({ ...how, defaultName: name }));
  if (types.length > 0) how.ofType = types;
  if (many) how.multipleSelectionsAllowed = true;
  return [].concat(app.chooseFile(how)).join('${SEPARATOR}');
}`;
const osascript: Ask = ({ kind, title = '', filters = [], many }, { folder, name }) => {
  const types = filters.flatMap(({ extensions }) => extensions);
  // The order must match the parameters of `run` in the script, and empty texts hold their places.
  // One "*" among the filters drops all types, since a dialog without types takes any file.
  const args = [kind, title, folder, name, many ? 'many' : '', ...(types.includes('*') ? [] : types)];
  return {
    program: 'osascript',
    args: ['-l', 'JavaScript', '-e', macDialog, ...args],
    // The number of AppleScript's error for a cancelled dialog. The exit code is no help, being
    // the same for other script errors.
    cancelled: (_exitCode, complaints) => complaints.includes('-128'),
  };
};

/**
 * Differs from 0 for success and from 1, with which PowerShell ends on errors of its own.
 */
const CANCELLED_ON_WINDOWS = 7;
/** The texts come in variables, which keep every letter. */
const windowsDialog = `
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false }
if ($env:DIALOG_KIND -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DIALOG_TITLE; SelectedPath = $env:DIALOG_FOLDER }
} else {
  $type = if ($env:DIALOG_KIND -eq 'save') { 'SaveFileDialog' } else { 'OpenFileDialog' }
  $dialog = New-Object "Windows.Forms.$type" -Property @{ Title = $env:DIALOG_TITLE; InitialDirectory = $env:DIALOG_FOLDER
    FileName = $env:DIALOG_NAME; Filter = $env:DIALOG_FILTER; AutoUpgradeEnabled = ($env:DIALOG_CLASSIC -ne '1') }
  if ($env:DIALOG_MANY -eq '1') { $dialog.Multiselect = $true }
}
if ($dialog.ShowDialog($owner) -ne 'OK') { exit ${CANCELLED_ON_WINDOWS} }
$paths = if ($env:DIALOG_KIND -eq 'folder') { @($dialog.SelectedPath) } else { $dialog.FileNames }
[Console]::OutputEncoding = New-Object Text.UTF8Encoding
$paths -join '${SEPARATOR}'`;

/** Windows' form of filters: "Excel (*.xlsx;*.*)|*.xlsx;*.*". */
export function windowsFilter(filters: readonly FileFilter[]): string {
  return filters
    .flatMap(({ name, extensions }) => {
      // "*.csv", ".csv" and "csv" all become "csv", while a lone "*" stays because the pattern
      // needs a dot. Bars and semicolons go, as they divide the filter text itself.
      const clean = extensions
        .map((one) =>
          one
            .trim()
            .replace(/^\*?\./, '')
            .replace(/[|;]/g, ''),
        )
        .filter(Boolean);
      const patterns = clean.map((one) => (one === '*' ? '*.*' : `*.${one}`)).join(';');
      // A bar in the name would shift all that follows, so "A|B" becomes "A B".
      const label = name.replaceAll('|', ' ').trim() || patterns;
      // A name that already shows patterns gets no second set. A filter with no usable extension
      // is left out, because an entry without patterns would make the whole text invalid.
      return patterns ? [`${label.includes('(*.') ? label : `${label} (${patterns})`}|${patterns}`] : [];
    })
    .join('|');
}

/**
 * The dialogs of Windows Forms need the single-threaded apartment that `-STA` asks for.
 */
const powershell =
  (classic: boolean): Ask =>
  ({ kind, title = '', filters = [], many }, { folder, name }) => ({
    program: 'powershell',
    args: ['-NoProfile', '-STA', '-Command', windowsDialog],
    env: {
      DIALOG_KIND: kind,
      DIALOG_TITLE: title,
      DIALOG_FOLDER: folder,
      DIALOG_NAME: name,
      DIALOG_FILTER: windowsFilter(filters),
      DIALOG_MANY: many ? '1' : '',
      DIALOG_CLASSIC: classic ? '1' : '',
    },
    cancelled: (exitCode) => exitCode === CANCELLED_ON_WINDOWS,
  });

/** One after the other is tried until one works: the next one is for where the first is missing or breaks down. */
export const dialogPrograms = (platform: NodeJS.Platform): readonly Ask[] => {
  // The second try turns `AutoUpgradeEnabled` off, which brings the older style of file dialog.
  if (platform === 'win32') return [powershell(false), powershell(true)];
  return platform === 'darwin' ? [osascript] : [zenity, kdialog];
};

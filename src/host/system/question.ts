// Asks the user through the system's own programs, for when no window of ours can be shown. No text passes through a
// shell.

import { execFile } from 'node:child_process';
import type { Question } from '../index.ts';

type Asker = (title: string, text: string, buttons: readonly string[]) => readonly [program: string, ...args: string[]];

/** Prints the place of the button that was pressed, or -1. The texts come in variables, which keep every letter. */
const windowsBox = `
Add-Type -AssemblyName System.Windows.Forms
$fits = @{ AutoSize = $true; AutoSizeMode = 'GrowAndShrink' }
$box = New-Object Windows.Forms.Form -Property ($fits + @{ Text = $env:BOX_TITLE; Tag = -1; TopMost = $true
  StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'; MaximizeBox = $false; MinimizeBox = $false })
$rows = New-Object Windows.Forms.FlowLayoutPanel -Property ($fits + @{ FlowDirection = 'TopDown' })
$text = New-Object Windows.Forms.Label -Property @{ Text = $env:BOX_TEXT; AutoSize = $true; UseMnemonic = $false }
$text.MaximumSize = New-Object Drawing.Size 520, 0
$text.Margin = New-Object Windows.Forms.Padding 16
$buttons = New-Object Windows.Forms.FlowLayoutPanel -Property $fits
foreach ($label in $env:BOX_BUTTONS -split "\`n") {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $label; AutoSize = $true; Tag = $buttons.Controls.Count }
  $button.Add_Click({ $box.Tag = $this.Tag; $box.Close() })
  $buttons.Controls.Add($button)
}
$rows.Controls.AddRange(@($text, $buttons))
$box.Controls.Add($rows)
[void] $box.ShowDialog()
$box.Tag`;

/** These print the button's label. */
const zenity: Asker = (title, text, buttons) => [
  'zenity',
  '--question',
  '--switch',
  '--no-markup',
  `--title=${title}`,
  `--text=${text}`,
  ...buttons.map((label) => `--extra-button=${label}`),
];
/** Prints the button's place. */
const kdialog: Asker = (title, text, buttons) => [
  'kdialog',
  `--title=${title}`,
  '--menu',
  text,
  ...buttons.flatMap((label, index) => [String(index), label]),
];
const macBox = `on run argv
  button returned of (display alert (item 1 of argv) message (item 2 of argv) buttons (items 3 thru -1 of argv))
end run`;

const askers: Partial<Record<NodeJS.Platform, readonly Asker[]>> = {
  win32: [() => ['powershell', '-NoProfile', '-STA', '-Command', windowsBox]],
  darwin: [(title, text, buttons) => ['osascript', '-e', macBox, title, text, ...buttons]],
};

/** Gives the index of the button pressed; nothing when the system has no program for that. */
export async function askBySystem(question: Question): Promise<number | undefined> {
  for (const asker of askers[process.platform] ?? [zenity, kdialog]) {
    const pressed = await ask(asker, question);
    if (pressed !== undefined) return pressed;
  }
  return undefined;
}

function ask(asker: Asker, question: Question): Promise<number | undefined> {
  const { title = '', message, detail = '', buttons, cancel = buttons.length - 1 } = question;
  const text = `${message}\n\n${detail}`.trim();
  const [program, ...args] = asker(title, text, buttons);
  const env = { ...process.env, BOX_TITLE: title, BOX_TEXT: text, BOX_BUTTONS: buttons.join('\n') };
  const { promise, resolve } = Promise.withResolvers<number | undefined>();
  // Else Windows would hide what the program shows.
  const box = execFile(program, args, { env, windowsHide: false }, (error, output, complaints) => {
    process.off('exit', endBox);
    const said = output.trim();
    const pressed = buttons.findIndex((label, index) => [label, String(index)].includes(said));
    if (pressed >= 0) return resolve(pressed);
    const closedSilently = error?.code === 1 && process.platform === 'linux' && !/display/.test(complaints);
    resolve(said === '-1' || closedSilently ? cancel : undefined);
  });
  const endBox = () => box.kill();
  process.once('exit', endBox);
  return promise;
}

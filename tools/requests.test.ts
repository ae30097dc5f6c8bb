/*
 * Feeds idleRequests sources made up as text: one file of declarations and one feature that
 * answers or sends.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { idleRequests } from './requests.ts';

const declared = {
  path: 'src/bridge/requests/notes.ts',
  text: `export interface NoteRequests {
  /** Newest first. */
  NOTE_LIST: { gets: readonly Note[] };
  NOTE_ADD: {
    asks: { readonly text: string };
    gets: Note;
  };
}

export interface NotePushes {
  NOTE_ADDED: Note;
}
`,
};

test('what is declared is answered and sent by somebody', () => {
  const register = `handle('NOTE_LIST', () => notes.all());\nconst add = ({ text }: Sent<'NOTE_ADD'>) => notes.add(text);\n`;
  const idle = (text: string) => idleRequests([declared, { path: 'src/features/notes/register.ts', text }]);
  // NOTE_ADD stands only inside Sent, which is a type and no answer.
  assert.deepEqual(idle(register), [
    'src/bridge/requests/notes.ts: nobody answers NOTE_ADD',
    'src/bridge/requests/notes.ts: nobody sends NOTE_ADDED',
  ]);
  // The line break after the bracket shows that a call spread over lines is found too.
  assert.deepEqual(idle(`${register}command(\n  'NOTE_ADD', add);\nbroadcast('NOTE_ADDED', note);`), []);
});

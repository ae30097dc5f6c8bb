// Makes what the application runs from in a development run, as far as it isn't up to date: the joined code, the pages, and
// the agent where the application looks for it.

import { developmentFolder, layOutAgent } from '../agent/layout.ts';
import { writeToolManifest } from '../agent/toolManifest.ts';
import { joinCode } from './joinedCode.ts';
import { buildPages } from './pages.ts';

/** Gives the application's file to run. */
export async function build(): Promise<string> {
  await buildPages();
  const agent = await joinCode('agent');
  layOutAgent(developmentFolder, process.execPath, agent);
  await writeToolManifest(developmentFolder, agent);
  return joinCode('app');
}

// An installed application that has never had the agent's programs, and a cloud that offers them.

import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startCloud } from '../cloud/server.ts';
import { layOutRuntime } from '../tools/packRuntime.ts';
import { publishRuntime } from '../tools/publishRuntime.ts';
import { layOutInstallation } from './installed.ts';
import { secured } from './secureCloud.ts';

/**
 * The same version goes into the laid-out runtime, the published one and the feed file, so that
 * what the installation asks for is what the cloud offers.
 */
const version = '0.1.0';
const about = { version, appVersion: version };

/** `scratch` is a folder for all of it. */
export async function installWithoutRuntime(scratch: string) {
  // The two can run side by side because they write to different folders under scratch. Both end
  // before the cloud starts on scratch/cloud, which offerRuntime fills.
  const [program] = await Promise.all([layOutInstallation(join(scratch, 'installed')), offerRuntime(scratch)]);
  const plain = await startCloud({ folder: join(scratch, 'cloud'), port: 0, control: true });
  const cloud = await secured(plain.url, scratch);
  const resources = join(scratch, 'installed', 'resources');
  // Without force this throws if there is no vendor folder, so a changed layout shows here.
  rmSync(join(resources, 'vendor'), { recursive: true });
  const manifestUrl = `${cloud.url}/cdn/runtimes/runtime-feed.json`;
  writeFileSync(join(resources, 'runtime-feed.json'), JSON.stringify({ manifestUrl, runtimeVersion: version }));
  const settings = join(resources, 'config', 'default.json');
  // The single quotes keep the placeholder literal: it is text in the settings file, and its first
  // occurrence becomes the cloud's address.
  writeFileSync(settings, readFileSync(settings, 'utf8').replace('${accountService}', cloud.url));
  const close = () => {
    cloud.close();
    return plain.close();
  };
  return { cloudUrl: cloud.url, program, close };
}

/**
 * Publishes into the folder the cloud is started on, for the machine at hand, for example
 * linux-x64.
 */
async function offerRuntime(scratch: string): Promise<void> {
  const laidOut = join(scratch, 'runtime');
  await layOutRuntime(laidOut, about);
  const platform = `${process.platform}-${process.arch}`;
  await publishRuntime(laidOut, join(scratch, 'cloud', 'runtimes'), { ...about, platform });
}

// Keeps `SOUL.md` in the agent's home in step with the brand: the agent calls itself by the brand's name. Only a file that
// the system wrote is ever changed or removed; a digest beside it tells. One that the user edited stays as it is.

import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../digest.ts';
import { writeFileAtomicSync } from '../files/atomicWrite.ts';
import { brandText, getBrand } from './current.ts';
import { DEFAULT_BRAND } from './defaultBrand.ts';
import { resolveBrandIdentity } from './identity.ts';

/** True when the file was written. A file system that refuses leaves everything as it was. */
export function ensureBrandSoul(agentHome: string, brand = getBrand()): boolean {
  if (agentHome === '') return false;
  const soulPath = join(agentHome, 'SOUL.md');
  const stampPath = join(agentHome, '.brand-soul.sha256');
  try {
    const current = readIfThere(soulPath);
    const isOurs = current !== undefined && readIfThere(stampPath)?.trim() === sha256Hex(current);
    const renames = Object.keys(resolveBrandIdentity(brand).terms.replace).length > 0;
    if (!renames) {
      if (isOurs) for (const path of [soulPath, stampPath]) rmSync(path, { force: true });
      return false;
    }

    const soul = (brand ? brand.agentSoul : brandText(DEFAULT_BRAND.agentSoul)).trim();
    const content = `${soul}\n`;
    if (soul === '' || current === content) return false;
    const isUsers = current !== undefined && !isOurs && current.trim() !== DEFAULT_BRAND.agentSoul.trim();
    if (isUsers) return false;
    writeFileAtomicSync(soulPath, content);
    writeFileAtomicSync(stampPath, sha256Hex(content));
    return true;
  } catch {
    return false;
  }
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

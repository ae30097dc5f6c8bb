// What a project is made with, by the files that lie in its folder.

import { readdirSync } from 'node:fs';

const SIGNS = [
  ['package.json', 'Node.js'],
  ['tsconfig.json', 'TypeScript'],
  ['vue.config.js', 'Vue'],
  ['vite.config.ts', 'Vite'],
  ['next.config.js', 'Next.js'],
  ['nuxt.config.ts', 'Nuxt'],
  ['Cargo.toml', 'Rust'],
  ['go.mod', 'Go'],
  ['requirements.txt', 'Python'],
  ['pyproject.toml', 'Python'],
  ['pom.xml', 'Java'],
  ['build.gradle', 'Gradle'],
  ['Dockerfile', 'Docker'],
  ['.github', 'GitHub Actions'],
] as const;

/** In the order of the table; nothing for a folder that can't be read. */
export function detectTechStack(folder: string): readonly string[] {
  let names: ReadonlySet<string>;
  try {
    names = new Set(readdirSync(folder));
  } catch {
    return [];
  }
  return SIGNS.filter(([name]) => names.has(name)).map(([, label]) => label);
}

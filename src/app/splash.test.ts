/*
 * Sets up a brand in a temporary folder, applies it and fills a tiny page with its texts, to show
 * how markup and replacement patterns in them come out.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { applyBrandEarly } from '../base/brand/current.ts';
import { brandSplashHtml } from './splash.ts';

test('a brand without a picture shows the first character of its title, and its texts stay texts', () => {
  const repoRoot = mkdtempSync(join(tmpdir(), 'brand-'));
  mkdirSync(join(repoRoot, 'brands', 'acme'), { recursive: true });
  const brand = { id: 'acme', display: { splashTitle: '<i>A&B', splashSubtitle: '$&', splashGlyph: '' } };
  writeFileSync(join(repoRoot, 'brands', 'acme', 'brand.json'), JSON.stringify(brand));
  applyBrandEarly({
    isPackaged: false,
    resourcesPath: '',
    env: { QUORVANE_BRAND: 'acme' },
    repoRoot,
    addressOf: (path) => path,
  });
  const page = brandSplashHtml('%SPLASH_GLYPH%|%SPLASH_TITLE%|%SPLASH_SUBTITLE%');
  // The folder holds no logo, so the glyph is the title's "<", escaped. Were the subtitle used as
  // a replacement string, its "$&" would bring the marker back.
  assert.equal(page, '&lt;|&lt;i&gt;A&amp;B|$&amp;');
});

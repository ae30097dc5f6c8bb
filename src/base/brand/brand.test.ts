import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import { openDictionaries } from '../texts/dictionaries.ts';
import { t, tIn } from '../texts/translate.ts';
import { SUPPORTED_LOCALES } from '../texts/uiLocale.ts';
import { brandRequestHeaders, brandTokenWebPathAllowed } from './accountService.ts';
import {
  applyBrandEarly,
  brandDisplay,
  brandIdentity,
  brandPublicInfo,
  brandText,
  brandWindowArguments,
  findRepositoryRoot,
  getBrand,
  resolveBrand,
} from './current.ts';
import { DEFAULT_BRAND } from './defaultBrand.ts';
import { BRAND_IDENTITY_ARG_PREFIX } from './identity.ts';
import { normalize } from './record.ts';

/** A development run in which the given record is the brand. */
function startWith(brand: Record<string, unknown>) {
  const repoRoot = mkdtempSync(join(tmpdir(), 'brand-'));
  const folder = join(repoRoot, 'brands', 'acme');
  mkdirSync(join(folder, 'generated'), { recursive: true });
  writeFileSync(join(folder, 'brand.json'), JSON.stringify(brand));
  writeFileSync(join(folder, 'generated', 'logo.png'), '');
  return applyBrandEarly({
    isPackaged: false,
    resourcesPath: '',
    env: { QUORVANE_BRAND: ' acme ' },
    repoRoot,
    addressOf: (path) => path.slice(repoRoot.length),
  });
}

afterEach(() => {
  startWith({});
});

const acme = {
  id: 'acme',
  productName: 'Acme 工作台',
  names: { shortName: 'Acme' },
  display: { windowTitle: '', extra: ' x ', size: 3 },
  channel: { apiPrefix: '//acme/v2//' },
};

test('a brand renames every translated text, the windows and the headers', () => {
  assert.equal(startWith(acme)?.id, 'acme');
  assert.equal(t('Quorvane 已就绪'), 'Acme 已就绪');
  assert.equal(brandText('Quorvane'), 'Acme');
  assert.deepEqual(brandDisplay(), {
    windowTitle: '',
    splashTitle: 'Acme 工作台',
    splashSubtitle: DEFAULT_BRAND.display.splashSubtitle,
    splashGlyph: '',
    extra: ' x ',
  });
  assert.equal(brandIdentity().logoUrl, join('/brands/acme/generated/logo.png'));
  assert.equal('mascotUrl' in brandIdentity(), false);
  assert.deepEqual(brandRequestHeaders(), { 'X-Quorvane-Brand': 'acme' });
  const argument = brandWindowArguments().find((one) => one.startsWith(BRAND_IDENTITY_ARG_PREFIX)) ?? '';
  const sent = Buffer.from(argument.slice(BRAND_IDENTITY_ARG_PREFIX.length), 'base64').toString();
  assert.deepEqual(JSON.parse(sent), brandIdentity());
});

test('a restricting brand reaches only its own channel and the account keys', () => {
  startWith(acme);
  const isAllowed = brandTokenWebPathAllowed();
  const paths = [
    '/acme/v2/v1/models',
    '/api/tokens?page=1',
    '/api/tokens/7',
    '/acme/v20',
    '/acme/v2/../../api/topup',
    '/',
  ];
  assert.deepEqual(
    paths.map((path) => isAllowed?.(path)),
    [true, true, true, false, false, false],
  );
  assert.equal(brandPublicInfo()?.channel.configured, true);
  startWith({ ...acme, renameOnly: true });
  assert.deepEqual([brandTokenWebPathAllowed(), brandPublicInfo(), getBrand()?.id], [undefined, undefined, 'acme']);
});

test("the product's own edition has no brand record, changes no text and is fully translated", () => {
  startWith({ id: ' quorvane ', productName: 'x' });
  openDictionaries([join(import.meta.dirname, '..')]);
  assert.equal(getBrand(), undefined);
  assert.equal(t('Quorvane'), 'Quorvane');
  assert.equal(brandIdentity().theme?.light.brand, DEFAULT_BRAND.theme.light.brand);
  const subtitles = SUPPORTED_LOCALES.map((locale) => tIn(locale, brandDisplay().splashSubtitle));
  assert.equal(new Set(subtitles).size, SUPPORTED_LOCALES.length);
});

for (const [id, isBrand] of [
  ['a', true],
  [`a${'-'.repeat(31)}`, true],
  ['a'.repeat(33), false],
  ['Acme', false],
  ['-a', false],
  ['', false],
] as const) {
  test(`development brand "${id}" is ${isBrand ? 'read' : 'ignored'}`, () => {
    const repoRoot = mkdtempSync(join(tmpdir(), 'brand-'));
    mkdirSync(join(repoRoot, 'brands', id), { recursive: true });
    writeFileSync(join(repoRoot, 'brands', id, 'brand.json'), '{"id":"found"}');
    const brand = resolveBrand({ isPackaged: false, resourcesPath: '', env: { QUORVANE_BRAND: id }, repoRoot });
    assert.equal(brand?.id, isBrand ? 'found' : undefined);
  });
}

test('a packaged build takes its brand from the build manifest, whatever the environment says', () => {
  const resourcesPath = mkdtempSync(join(tmpdir(), 'resources-'));
  const places = { isPackaged: true, resourcesPath, env: { QUORVANE_BRAND: 'other' }, repoRoot: resourcesPath };
  assert.equal(resolveBrand(places), undefined);
  writeFileSync(join(resourcesPath, 'build-manifest.json'), '{"brand":{"id":"acme"}}');
  assert.equal(resolveBrand(places)?.id, 'acme');
});

test('a record with nothing but an id gets all its defaults', () => {
  assert.deepEqual(normalize({ id: ' acme ' }), {
    id: 'acme',
    productName: 'acme',
    names: { enName: 'acme', shortNameAr: 'acme', shortName: 'acme', productName: 'acme' },
    display: {},
    appId: '',
    executableName: '',
    dataName: 'acme',
    updateFeedBase: '',
    downloadUrl: '',
    appIdHeader: 'quorvane-yelvo-app',
    brandHeader: 'acme',
    upstreamBrand: '',
    agentSoul: '',
    texts: {},
    channel: { id: 'acme', displayName: '', apiPrefix: '', defaultModel: '' },
    renameOnly: false,
    features: { noAds: false, excludeFeatures: [], noWhatsapp: false, enterpriseLead: false },
  });
  assert.equal(normalize({ id: ' ' }), undefined);
});

test('malformed fields fall back one by one', () => {
  const colours = { brand: ' #123 ', glow: ' ' };
  const brand = normalize({
    id: 'acme',
    renameOnly: 1,
    features: { excludeFeatures: [' pet ', 7, ''] },
    texts: { a: { zh: '', fr: 'x' }, b: { en: ' B ' }, c: 'x' },
    theme: { light: colours, dark: { glow: 'x' } },
  });
  assert.deepEqual([brand?.renameOnly, brand?.features.excludeFeatures], [false, ['pet']]);
  assert.deepEqual([brand?.texts, brand?.theme], [{ b: { en: ' B ' } }, undefined]);
  assert.deepEqual(normalize({ id: 'acme', theme: { light: colours, dark: colours } })?.theme?.dark, { brand: '#123' });
});

test('finds the repository from the folder of the main program', () => {
  assert.equal(findRepositoryRoot(import.meta.dirname), join(import.meta.dirname, '../../..'));
  assert.equal(findRepositoryRoot('/a/b/c/d/e'), join('/a'));
});

/*
 * Feeds documents with many kinds of mistakes to the catalog check and compares what is left, then
 * asks for a catalog over HTTP from a local cloud service. The check is a plain function on plain
 * data; just the last test needs a server, which it starts, closes and then asks again at the same
 * address.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startCloud } from '../../../../cloud/server.ts';
import { fetchModelCatalog, validateModelCatalog } from './serverCatalog.ts';

/**
 * What is in "more" lies beside the models, as a field of the provider.
 */
const withModels = (models: unknown, more = {}) => ({ providers: { openai: { models, ...more } } });

test('what is wrong in a catalog is left out, the rest stays', () => {
  const catalog = validateModelCatalog({
    version: 3,
    updatedAt: ' 2026-01-01 ',
    providers: {
      OpenAI: { models: [{ id: 'x', name: 'X' }] },
      empty: { models: [{ id: '' }] },
      openai: {
        defaultModel: 'picture',
        description: { en: 'no Chinese text' },
        models: [
          {
            id: ' gpt ',
            name: 'GPT',
            kinds: ['asr', 'chat', 'smell', 'chat'],
            featured: 'yes',
            vendor: 'v'.repeat(41),
          },
          { id: 'gpt', name: 'again' },
          { id: 'picture', name: { zh: '图', en: 'Picture', ar: '\u0007' }, kinds: ['image'], featured: true },
          { id: 'none', name: 'None', kinds: [] },
        ],
      },
    },
  });
  // "OpenAI" goes for its capitals and "empty" for having no usable model. The description lacks
  // Chinese, and the default model makes pictures instead of chatting, so both fields go. The
  // vendor has 41 characters where 40 are allowed.
  assert.deepEqual(catalog, {
    version: 3,
    updatedAt: '2026-01-01',
    providers: {
      openai: {
        models: [
          { id: 'gpt', name: { zh: 'GPT' }, kinds: ['chat', 'asr'] },
          { id: 'picture', name: { zh: '图', en: 'Picture' }, kinds: ['image'], featured: true },
        ],
      },
    },
  });
});

test('only the first hundred models of a provider count', () => {
  const models = Array.from({ length: 150 }, (_, at) => ({ id: `m${at}`, name: 'M' }));
  // The default must be among the models that were kept: m5 is, m120 would not be.
  const catalog = validateModelCatalog(withModels(models, { defaultModel: 'm5' }));
  assert.equal(catalog?.providers.openai?.models.length, 100);
  assert.equal(catalog?.providers.openai?.defaultModel, 'm5');
});

for (const document of [undefined, [], { providers: [] }, withModels('m'), { providers: { OpenAI: { models: [] } } }]) {
  test(`${JSON.stringify(document)} is no catalog`, () => {
    assert.equal(validateModelCatalog(document), undefined);
  });
}

test('a service without a catalog, or none at all, gives nothing', async () => {
  const cloud = await startCloud({ folder: mkdtempSync(join(tmpdir(), 'catalog-')), port: 0 });
  try {
    assert.equal(await fetchModelCatalog(`${cloud.url}/`), undefined);
  } finally {
    // Closed before the next request, which needs an address where nobody answers.
    await cloud.close();
  }
  assert.equal(await fetchModelCatalog(cloud.url), undefined);
  // An empty address gives nothing before a request is made.
  assert.equal(await fetchModelCatalog(''), undefined);
});

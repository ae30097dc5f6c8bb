// The list of models that the vendor publishes, checked entry by entry: whatever is wrong with one, the others stay.
// Without it, the built-in lists serve.

import { type Loose, list, number, record } from '../../../base/loose.ts';
import { systemFetch } from '../../../base/systemFetch.ts';
import type {
  CatalogModel,
  CatalogProvider,
  LocalizedText,
  ModelCatalog,
  ModelKind,
} from '../../../bridge/requests/modelCatalog.ts';
import { normalizeBaseUrl } from '../../accounts/cloudAddresses.ts';
import { PROVIDER_ID_RE } from './providers.ts';

const MODEL_CATALOG_PATH = '/api/model-catalog';
/**
 * Counted from the moment the request is made.
 */
const FETCH_TIMEOUT_MS = 8000;
/**
 * Both limits cut the raw lists before anything is checked, so faulty entries use up places too.
 */
const MAX_PROVIDERS = 200;
const MAX_MODELS = 100;

/**
 * Checked models list their kinds in this order, whatever order the document had.
 */
const MODEL_KINDS: readonly ModelKind[] = ['chat', 'image', 'video', 'tts', 'asr'];
const LANGUAGES = ['zh', 'en', 'ar', 'vi', 'ms'] as const;

/**
 * One for the whole process. Fetching doesn't fill it: whoever fetches has to hand the result to
 * rememberModelCatalog.
 */
let loaded: ModelCatalog | undefined;

/** Keeps the catalog while the application runs. */
export function rememberModelCatalog(catalog: ModelCatalog | undefined): void {
  // Passing undefined forgets an earlier catalog.
  loaded = catalog;
}

export const loadedModelCatalog = (): ModelCatalog | undefined => loaded;

/** Nothing when the service can't be reached or has no usable catalog; never throws. */
export async function fetchModelCatalog(baseUrl: string): Promise<ModelCatalog | undefined> {
  const base = normalizeBaseUrl(baseUrl);
  if (!base) return undefined;
  try {
    const answer = await systemFetch(`${base}${MODEL_CATALOG_PATH}`, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(FETCH_TIMEOUT_MS),
    });
    // The body is awaited inside the try, so an answer that isn't JSON ends in the catch like a
    // failed connection.
    return answer.ok ? validateModelCatalog(await answer.json()) : undefined;
  } catch {
    return undefined; // the built-in lists serve
  }
}

/**
 * Takes a value of any shape. One good provider with one good model is enough for a catalog; with
 * none the result is undefined, so callers needn't tell an empty catalog from a missing one.
 */
export function validateModelCatalog(document: unknown): ModelCatalog | undefined {
  const { version, updatedAt, providers } = record(document);
  const entries = Object.entries(record(providers)).slice(0, MAX_PROVIDERS);
  const valid = entries.flatMap(([id, value]) => {
    const provider = PROVIDER_ID_RE.test(id) ? catalogProvider(record(value)) : undefined;
    return provider ? [[id, provider] as const] : [];
  });
  if (valid.length === 0) return undefined;
  return {
    version: number(version),
    updatedAt: catalogText(updatedAt, 40) ?? '',
    providers: Object.fromEntries(valid),
  };
}

/**
 * The first model with an id wins and keeps its place, since the map holds insertion order. A
 * provider whose models all fail is dropped whole.
 */
function catalogProvider({ models, description, defaultModel }: Loose): CatalogProvider | undefined {
  const byId = new Map<string, CatalogModel>();
  for (const value of list(models).slice(0, MAX_MODELS)) {
    const model = catalogModel(record(value));
    if (model && !byId.has(model.id)) byId.set(model.id, model);
  }
  if (byId.size === 0) return undefined;
  // Looked up among the checked models, so the default can't point to one that was left out. A
  // missing default finds nothing, because no model with an empty id gets into the map.
  const standard = byId.get(catalogText(defaultModel, 200) ?? '');
  return {
    models: [...byId.values()],
    ...given('description', localized(description, 300)),
    ...given('defaultModel', standard?.kinds.includes('chat') ? standard.id : undefined),
  };
}

function catalogModel(stored: Loose): CatalogModel | undefined {
  const id = catalogText(stored.id, 200);
  const name = localized(stored.name, 120);
  // A model that says nothing of kinds is taken for a chat model, but one whose stated kinds are
  // all unknown is dropped.
  const kinds = stored.kinds === undefined ? ['chat' as const] : kindsOf(stored.kinds);
  if (!id || !name || kinds.length === 0) return undefined;
  return {
    id,
    name,
    kinds,
    ...given('bestFor', localized(stored.bestFor, 300)),
    ...given('taskType', localized(stored.taskType, 60)),
    ...given('featured', stored.featured === true || undefined),
    ...given('vendor', catalogText(stored.vendor, 40)),
  };
}

/**
 * Going through the known kinds rather than the given ones drops unknown words and repeats and
 * fixes the order: asr, chat, smell, chat becomes chat, asr.
 */
const kindsOf = (kinds: unknown) => MODEL_KINDS.filter((kind) => list(kinds).includes(kind));

/**
 * A bare string counts as the Chinese text. Chinese is required: without it the whole text is
 * dropped, whatever other languages are there.
 */
function localized(value: unknown, maxLength: number): LocalizedText | undefined {
  const texts = typeof value === 'string' ? { zh: value } : record(value);
  const zh = catalogText(texts.zh, maxLength);
  if (!zh) return undefined;
  // Each language is checked by itself, so a faulty one is missing from the result while the
  // others stay.
  return Object.assign(
    { zh },
    ...LANGUAGES.map((language) => given(language, catalogText(texts[language], maxLength))),
  );
}

/** Trimmed; nothing when it is blank, too long, or holds a control character. */
function catalogText(value: unknown, maxLength: number): string | undefined {
  // Tested before trimming, so a line break at the end refuses the text, while spaces around it
  // are merely cut off.
  if (typeof value !== 'string' || /\p{Cc}/u.test(value)) return undefined;
  const trimmed = value.trim();
  return trimmed && trimmed.length <= maxLength ? trimmed : undefined;
}

/**
 * Leaves the key out altogether instead of setting it to undefined, so that spreading the result
 * adds no empty field.
 */
const given = <K extends string, T>(key: K, value: T | undefined): { readonly [key in K]?: T } =>
  value === undefined ? {} : ({ [key]: value } as { readonly [key in K]: T });

// The kinds that only the runtime's service knows. Each gives nothing while the service isn't ready.

import { dirname } from 'node:path';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { isRecord, type Loose, list, record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { RuntimeClient } from '../../core/models/runtimeBridge/connection.ts';
import { idOf } from './entryId.ts';
import type { Found, ResourceProviders } from './gateway.ts';
import type { RuntimeQuestions } from './runtimeQuestions.ts';

/**
 * Five minutes, given to the request that installs a driver.
 */
const INSTALL_TIMEOUT_MS = 300_000;

/** By the code of the runtime's refusal. */
const driverRefusals: Readonly<Record<string, string>> = {
  no_python: i18nKey('这台电脑上没有 Python。请先安装 Python 3，或者填写它的位置'),
  driver_failed: i18nKey('驱动没有装上，请检查网络后重试'),
};

/**
 * Drops fields with an empty value, so that an entry has no blank reason or location. It isn't fit
 * for flags: a false would vanish, too.
 */
const given = (fields: Partial<Found>) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
/**
 * Spread first where it is used, so that an entry can still set its own enabled after it.
 */
const present = { available: true, enabled: true };
/** Providers are named in any case. */
const lower = (name: unknown) => text(name).toLowerCase();

/**
 * Builds one provider for each kind. Reading goes through runtime, while installing a driver uses
 * the client directly, which is fetched at that moment because there may be none yet.
 */
export function runtimeKinds(
  runtime: RuntimeQuestions,
  client: () => RuntimeClient | undefined,
): Pick<
  ResourceProviders,
  'plugin' | 'model' | 'provider' | 'toolset' | 'sandbox' | 'package' | 'platform' | 'cron' | 'intranet_api'
> {
  // Readiness is checked at every listing. Undefined makes the gateway show its placeholder,
  // whereas an empty list would say that there is nothing. An error from read goes on to the
  // gateway, which logs it and lists nothing.
  const live = (read: () => Promise<readonly Found[]>) => ({
    list: async () => (runtime.isReady() ? read() : undefined),
  });
  return {
    plugin: live(() => plugins(runtime)),
    model: live(() => models(runtime)),
    provider: live(async () => {
      const { providers } = await runtime.get('/v1/chat/providers');
      return list(providers).map((one) => {
        // A provider without a key stays listed as available but not enabled, so it can be seen
        // with its reason.
        const enabled = isSetUp(record(one));
        const id = idOf(one, 'name');
        return {
          ...present,
          id,
          name: id,
          enabled,
          ...(!enabled && { reason: 'api_key_not_set' }),
          detail: record(one),
        };
      });
    }),
    toolset: live(async () => {
      const { configurable, globallyDisabled } = await runtime.get('/v1/toolsets/status');
      // Turned into strings like the ids below, since includes() compares strictly.
      const disabled = list(globallyDisabled).map(String);
      return list(configurable)
        .map(String)
        .map((id) => {
          const enabled = !disabled.includes(id);
          return { ...present, id, name: id, enabled, ...(!enabled && { reason: 'globally_disabled' }) };
        });
    }),
    sandbox: live(async () => {
      const { availability, routes } = await runtime.getRaw('/v1/cap/sandbox/policy');
      return Object.entries(record(availability)).map(([id, state]) => {
        // Only a plain true counts; any other state is shown as unavailable.
        const available = state === true;
        const detail = { routes, source: 'policy' };
        return { id, name: id, available, enabled: true, ...(!available && { reason: 'unavailable' }), detail };
      });
    }),
    package: {
      ...live(async () => {
        const { drivers } = await runtime.get('/v1/db/drivers/status');
        return list(drivers).map(record).map(driver);
      }),
      // The gateway calls this only for an id that the driver list has just shown, so no free text
      // from a caller reaches the request.
      async acquire(id, onProgress) {
        onProgress(t('安装 {id} 驱动…', { id }));
        // Without a client the answer is undefined, no result matches, and the installation counts
        // as failed.
        const answer = await client()?.post('/v1/db/drivers/ensure', { types: [id] }, INSTALL_TIMEOUT_MS);
        const results = list(record(answer).results).map(record);
        // The answer has to name this very driver as installed. A reply that arrives but reports
        // something else is a failure.
        const ok = results.some(({ dbType, status }) => dbType === id && status === 'installed');
        if (ok) return { ok, message: t('{id} 驱动已安装', { id }) };
        // A known code such as "no_python" gets its own sentence. Otherwise the reason of the
        // first result is used, with a general message to fall back on.
        const known = driverRefusals[text(results[0]?.code)];
        return { ok, message: known ? t(known) : userFacingError(results[0]?.reason, t('安装失败')) };
      },
    },
    platform: live(async () => {
      const { im_platforms } = await runtime.getRaw('/v1/gateway/overview');
      return Object.entries(record(im_platforms)).map(([id, one]) => {
        const { category, connected, enabled, error_message, state } = record(one);
        // The most telling text wins: the error message, then the state, then "not_connected". A
        // connected platform gets an empty reason, which given() removes.
        const reason = connected === true ? '' : text(error_message) || text(state) || 'not_connected';
        const detail = { state, connected, category };
        return { id, name: id, available: true, enabled: enabled === true, ...given({ reason }), detail };
      });
    }),
    cron: live(async () => {
      // Disabled jobs are asked for as well, so they appear in the list with enabled set to false.
      const { jobs } = await runtime.get('/v1/cron/jobs?include_disabled=true');
      return list(jobs).map((job) => {
        const { enabled, lastError, lastStatus, name, nextRunAt, schedule, status } = record(job);
        const id = idOf(job, 'id', 'name');
        // A job counts as enabled unless it says false, so a missing field means enabled.
        // Platforms above do the opposite and need a true.
        return {
          ...{ id, name: text(name) || id, available: true, enabled: enabled !== false },
          ...given({ reason: text(lastError) }),
          detail: { schedule, status, nextRunAt, lastStatus },
        };
      });
    }),
    intranet_api: live(async () => {
      const { apis } = await runtime.getRaw('/v1/intranet-api/list');
      // The key in the answer serves as both id and name.
      return Object.entries(record(apis)).map(([id, api]) => {
        const { description, method, url } = record(api);
        return { ...present, id, name: id, ...given({ location: text(url) }), detail: { method, description } };
      });
    }),
  };
}

/**
 * One of the two flags is enough, but it has to be exactly true: a provider with neither field
 * counts as not set up.
 */
const isSetUp = ({ apiKeySet, configured }: Loose) => configured === true || apiKeySet === true;

/**
 * A driver is acquirable whether or not it is installed, so the gateway lets an installed one
 * through to acquire again. The id is the dbType when there is one, and that is also what acquire
 * sends and looks for in the results.
 */
function driver(one: Loose): Found {
  const installed = one.installed === true;
  const id = idOf(one, 'dbType', 'feature');
  return {
    ...{ id, name: text(one.feature) || id, available: installed, enabled: true, acquirable: true, detail: one },
    ...(!installed && { reason: 'driver_missing' }),
  };
}

/**
 * Joins the list of plugins with the findings about their dependencies. Both are needed: if one
 * request fails, so does the whole listing.
 */
async function plugins(runtime: RuntimeQuestions): Promise<readonly Found[]> {
  const [registry, doctor] = await Promise.all([
    runtime.get('/v1/plugins/registry'),
    runtime.get('/v1/plugins/doctor/runtime-deps'),
  ]);
  // Findings below an error don't disable a plugin, and those that name no plugin can't be
  // assigned to one.
  const errors = list(doctor.findings)
    .map(record)
    .filter(({ plugin, severity }) => severity === 'error' && text(plugin) !== '');
  return list(registry.plugins).map((one) => {
    const { enabled, sourcePath, version } = record(one);
    const id = idOf(one, 'name');
    // Matched by exact name, so a finding whose spelling differs in case isn't counted.
    const own = errors.filter(({ plugin }) => plugin === id);
    const missingEnv = own.map(({ envVar }) => text(envVar));
    // A single error disables the plugin, even if its own setting is on. Two errors for A and B
    // give "missing_env: A, B"; one without a variable adds nothing to that text but stays in the
    // detail as an empty string.
    return {
      ...{ id, name: id, available: true, enabled: enabled !== false && own.length === 0 },
      ...given({ location: text(sourcePath) && dirname(text(sourcePath)) }),
      ...(own.length > 0 && { reason: `missing_env: ${missingEnv.filter(Boolean).join(', ')}` }),
      detail: { version, sourcePath, missingEnv },
    };
  });
}

/** One that several providers serve needs only one of them. */
async function models(runtime: RuntimeQuestions): Promise<readonly Found[]> {
  const [catalog, chat] = await Promise.all([runtime.get('/v1/models/catalog'), runtime.get('/v1/chat/providers')]);
  // Without an answer no model is hidden.
  const known = Array.isArray(chat.providers) ? chat.providers.map(record) : undefined;
  // Names are put in lower case here and among the servers below, so "Openai" in the catalog meets
  // "openai" in the provider list.
  const configured = new Set(known?.filter(isSetUp).map(({ name }) => lower(name)));
  return list(catalog.models).map((model) => {
    const { alsoServedBy, canonicalId, name, preferredProvider } = record(model);
    const servers = [preferredProvider, ...list(alsoServedBy)].map(lower);
    // Three ways to be usable: the providers are unknown, the model names no preferred one, or at
    // least one that serves it is set up. An empty provider list is a real answer, so it disables
    // each model that names a preferred provider.
    const enabled = !known || !text(preferredProvider) || servers.some((server) => configured.has(server));
    // The first field with a value gives the id, and the order decides: changing it would give
    // entries other ids.
    const id = idOf(model, 'canonicalId', 'canonical_id', 'id', 'model', 'name');
    return {
      ...{ id, name: text(name) || text(canonicalId) || id, available: true, enabled },
      ...(!enabled && { reason: 'provider_not_configured' }),
      ...(isRecord(model) && { detail: model }),
    };
  });
}

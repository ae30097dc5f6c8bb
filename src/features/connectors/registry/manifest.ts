// A published connector's manifest, "mcp.yaml", as the entry that people fill in. It repeats what the index says and adds
// how the program is started and what its values are called.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, list, present, record, text } from '../../../base/loose.ts';
import { appTranslation, getLocale, t } from '../../../base/texts/translate.ts';
import { SOURCE_LOCALE } from '../../../base/texts/uiLocale.ts';
import { type CatalogField, type ConnectorCatalogEntry, catalogCategoryLabel, requiresOf } from '../catalog/catalog.ts';
import { REGISTRY_ICON } from '../catalog/categoryIcons.ts';
import type { ConnectorTransport } from '../definition/connectorDef.ts';
import { isConnectorApproval } from '../definition/toolAccess.ts';
import { registryTexts } from './displayTexts.ts';
import { AGENT_LAUNCHER, BUILTIN_MCP_MODULES, type McpRegistryItem, registryItemConnectorId } from './items.ts';

type Texts = Readonly<Record<string, string>>;

export interface ManifestNeeds {
  /** The agent's own program, for servers that come with it. */
  readonly agentExecutable?: string | undefined;
  /** Variables that hold wherever the server runs. */
  readonly enforcedEnv?: Texts;
}

/**
 * A target outside this list is replaced in fieldOf by the usual one for the transport.
 */
const TARGETS: readonly CatalogField['target'][] = ['auth', 'env', 'header', 'arg', 'url'];

/**
 * The index decides the id, the kind of runtime, the sign-in and whether the server is verified;
 * the manifest adds arguments, variables, fields and an approval. Fails with NOT_HERE when a
 * built-in server has no program to run it.
 */
export function manifestToCatalogEntry(
  manifest: unknown,
  item: McpRegistryItem,
  needs: ManifestNeeds = {},
): ConnectorCatalogEntry {
  const { approval, requires_env } = record(manifest);
  const { category, homepage, name, runtime, verified } = item;
  // Comes first, because both the requirements and the usual target of each field depend on it.
  const transport = transportOf(record(manifest), item, needs);
  const requires = requiresOf(transport);
  // A field without a name would have no key to keep its value under, so it is dropped.
  const fields = list(requires_env)
    .map(record)
    .filter((field) => text(field.name) !== '');
  return {
    id: registryItemConnectorId(item),
    ...registryTexts(item, getLocale() === SOURCE_LOCALE),
    category,
    categoryLabel: catalogCategoryLabel(category, t),
    icon: REGISTRY_ICON[category],
    transport,
    auth: runtime.kind === 'http' && runtime.auth === 'oauth' ? 'oauth' : 'none',
    fields: fields.map((field) => fieldOf(field, transport)),
    // Nobody has looked at what its tools do.
    approval: verified && isConnectorApproval(approval) ? approval : 'ask',
    ...(requires && { requires }),
    ...(homepage && { homepage }),
    registry: { name, verified },
  };
}

function transportOf(manifest: Loose, { name, runtime }: McpRegistryItem, needs: ManifestNeeds): ConnectorTransport {
  // The address is the one in the index; whatever the manifest says of its runtimes isn't read for
  // a service.
  if (runtime.kind === 'http') return { kind: 'http', url: runtime.url };
  const { agentExecutable, enforcedEnv } = needs;
  const { command } = runtime;
  // The index only says which program is meant; the path comes from the caller, and the module
  // from the server's name.
  if (command === AGENT_LAUNCHER) {
    if (!agentExecutable) throw new CodedError('NOT_HERE', t('这个连接器要用的程序不在这台电脑上'));
    return { kind: 'stdio', command: agentExecutable, args: ['-m', BUILTIN_MCP_MODULES[name] ?? name] };
  }
  const own = list(manifest.runtimes)
    .map(record)
    .find((each) => each.launcher === command && text(each.package) === runtime.package);
  const args = list(own?.args).map((argument) => text(argument));
  // The enforced variables are spread last, so a manifest can't override them.
  const env = { ...textsIn(own?.env), ...enforcedEnv };
  // Without -y, npx may ask before it installs, and nobody is there to answer. The manifest's
  // arguments must follow the package to reach the server: package "a" with "--read" gives "-y a
  // --read". For node the package is empty, and only those arguments remain.
  const start = [...(command === 'npx' ? ['-y'] : []), ...(runtime.package ? [runtime.package] : [])];
  return { kind: 'stdio', command, args: [...start, ...args], ...(Object.keys(env).length > 0 && { env }) };
}

/**
 * Turns each value into text, as the variables of a program must be.
 */
const textsIn = (values: unknown): Texts =>
  Object.fromEntries(Object.entries(record(values)).map(([name, value]) => [name, text(value)]));

function fieldOf(field: Loose, { kind }: ConnectorTransport): CatalogField {
  const applyUrl = text(field.apply_url);
  // Values go to a service in a header and to a program in a variable, unless the field names a
  // target itself.
  const usual = kind === 'http' ? 'header' : 'env';
  const name = text(field.name);
  return present({
    key: name,
    target: TARGETS.find((target) => target === field.target) ?? usual,
    label: inLanguage(text(field.label), text(field.label_en)) || name,
    hint: inLanguage(text(field.hint), text(field.hint_en)) || undefined,
    placeholder: text(field.placeholder) || undefined,
    applyUrl: applyUrl.startsWith('https://') ? applyUrl : undefined,
    defaultValue: text(field.default) || undefined,
    required: field.required !== false,
    secret: field.secret === true,
  }) as CatalogField;
}

/** Common words are translated here already. */
function inLanguage(chinese: string, english: string): string {
  // In the source language the Chinese text comes first. Elsewhere a translation of it is
  // preferred, then the English, then the Chinese as it stands. With neither given the result is
  // empty, and fieldOf shows the key as the label.
  const locale = getLocale();
  if (locale === SOURCE_LOCALE) return chinese || english;
  return (chinese && appTranslation(locale, chinese)) || english || chinese;
}

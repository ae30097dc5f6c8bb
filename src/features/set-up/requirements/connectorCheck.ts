// Whether a connector can be used, and what is missing when it can't: the connector itself, a key, a sign-in, a program.

import { sanitizeMcpComponent } from '../../../base/connectorToolNames.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ConnectorProgramNeed } from '../../../bridge/requests/connectorMarket.ts';
import type { ConnectorDef, ConnectorRuntime } from '../../../bridge/requests/connectors.ts';
import { installConnector } from '../../connectors/catalog/addition.ts';
import type { ConnectorCatalogEntry } from '../../connectors/catalog/catalog.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import { connectorSecretRefs, secretRefsIn } from '../../connectors/definition/connectorDef.ts';
import type { AskField, DependencyAsk, RequirementCheck, Values } from './ask.ts';
import { localServiceAsk, localServiceTarget } from './localService.ts';

export interface ConnectorCheckNeeds {
  /**
   * Not all of these are called here: the same object is handed to installConnector when a
   * connector has to be added.
   */
  readonly connectors: Pick<
    ConnectorsService,
    'get' | 'list' | 'save' | 'setEnabled' | 'setSecret' | 'test' | 'whenApplied'
  >;
  /** What can be had under this id, as far as it is known. */
  readonly entryOf: (id: string) => ConnectorCatalogEntry | undefined;
  /** What this computer has to run connectors with. */
  readonly programs: () => Readonly<Record<ConnectorProgramNeed, boolean>>;
}

/** By its id, or by what stands for it in the names of its tools. */
export const connectorWith = ({ connectors }: Pick<ConnectorCheckNeeds, 'connectors'>, id: string) =>
  connectors.get(id) ?? connectors.list().find(({ def }) => sanitizeMcpComponent(def.id) === id);

/** `reported`: it was used, and refused its key or gave no answer. */
export function checkConnector(needs: ConnectorCheckNeeds, id: string, reported: boolean): RequirementCheck {
  // One that is set up goes before a known entry with the same id, so it is repaired and not added
  // a second time.
  const connector = connectorWith(needs, id);
  if (connector) return checkOwn(needs, connector, reported);
  const entry = needs.entryOf(id);
  return entry ? checkOffered(needs, entry) : { state: 'none' };
}

/**
 * Callers pass the id from the definition or the entry, not the requested one, so both spellings
 * of a connector lead to the same key.
 */
const aboutConnector = (id: string, name: string) => ({
  key: `connector:${id}`,
  kind: 'connector',
  title: t('连接器：{name}', { name }),
});

/**
 * The order matters, as the first obstacle decides: refused by the settings, sign-in, keys,
 * switched off, then the last connection. A later one shows up only at the next check, once the
 * earlier is solved.
 */
function checkOwn(needs: ConnectorCheckNeeds, connector: ConnectorRuntime, reported: boolean): RequirementCheck {
  const { authorized, def, lastError, status } = connector;
  const { auth, id, name } = def;
  const about = aboutConnector(id, name);
  const test = () => testOf(needs, id);
  // Comes first, so that nobody is asked to sign in or enter a key for a connector that may not be
  // used anyway.
  if (def.approval === 'deny') return { state: 'none' };
  // A report outweighs `authorized`: a sign-in that is stored but no longer accepted is asked for
  // again.
  if (auth.kind === 'oauth' && (!authorized || reported)) {
    return asks({
      dto: {
        ...about,
        why: t('「{name}」要先登录才能使用。', { name }),
        where: t('点「去登录」，在打开的网页里登录并同意授权。'),
        oauthConnectorId: id,
      },
      fields: [],
    });
  }
  const fields = secretFieldsOf(def, needs.entryOf(id));
  // A connector without stored secrets skips this even when it was reported, and is judged by the
  // steps below.
  if (fields.length > 0 && (!authorized || reported)) {
    return asks({
      dto: {
        ...about,
        why: reported
          ? t('「{name}」没有接受现在的凭据，请重新填写。', { name })
          : t('「{name}」还缺少凭据，填好后才能使用。', { name }),
        where: t('凭据只加密保存在这台电脑上，不会出现在对话里。'),
      },
      fields,
      // storeSecrets gives undefined when it worked, and only then does ?? go on to the test. A
      // message from it ends the attempt untested.
      apply: async (values) => storeSecrets(needs, fields, values) ?? (await test()),
    });
  }
  if (!def.enabled) {
    return {
      state: 'auto',
      async fix() {
        try {
          needs.connectors.setEnabled(id, true);
          // The await keeps a rejected test inside this try, so it becomes a message too.
          return await test();
        } catch (error) {
          return userFacingError(error, t('连接器没有启用，请稍后重试'));
        }
      },
    };
  }
  // From here on `reported` plays no part: only the status 'error' leads to a question.
  if (status !== 'error') return { state: 'ok' };
  const target = def.transport.kind === 'http' ? localServiceTarget(def.transport.url) : undefined;
  const homepage = needs.entryOf(id)?.homepage;
  if (target) return asks(localServiceAsk(about, { homepage, name, target }, test));
  return asks({
    dto: {
      ...about,
      why: t('「{name}」现在连不上：{reason}', { name, reason: userFacingError(lastError, t('请检查网络和设置')) }),
      where: t('解决后点按钮再试一次；设置在「设置 → 连接器」里。'),
    },
    fields: [],
    apply: test,
  });
}

const asks = (ask: DependencyAsk): RequirementCheck => ({ state: 'ask', ask });

/**
 * Undefined means that it worked, which is what `apply` and `fix` are expected to give.
 */
async function testOf({ connectors }: ConnectorCheckNeeds, id: string): Promise<string | undefined> {
  const { lastError, status } = await connectors.test(id);
  if (status !== 'error') return undefined;
  return t('连接器没有连上：{reason}', { reason: userFacingError(lastError ?? '', t('请检查填写的内容和网络')) });
}

/** A field for each stored secret that the connector uses, called as the market calls it. */
function secretFieldsOf(def: ConnectorDef, entry: ConnectorCatalogEntry | undefined): readonly AskField[] {
  const { auth, transport } = def;
  // Secrets sit in the headers of an http connector and in the environment of others; either may
  // be absent.
  const texts = Object.entries((transport.kind === 'http' ? transport.headers : transport.env) ?? {});
  // A secret used in two places gets one field. References that don't begin with connector: get
  // none.
  const refs = [...new Set(connectorSecretRefs(def))].filter((ref) => ref.startsWith('connector:'));
  return refs.map((ref) => {
    // The name of the first header or variable whose value mentions this reference, if there is
    // one.
    const place = texts.find(([, value]) => secretRefsIn(value).includes(ref))?.[0];
    const isToken = auth.kind === 'bearer' && auth.secretRef === ref;
    // A bearer token is matched by its target, since it needn't appear in a header; the others by
    // the name of their place.
    const known = entry?.fields.find(({ key, target }) => (isToken ? target === 'auth' : key === place));
    // The last resort is the end of the reference: connector:abc:token becomes "token".
    const label = known?.label ?? place ?? (isToken ? t('访问令牌') : ref.replace(/^.*[:.]/, ''));
    // The reference must replace the market's key, because storeSecrets saves under it. With
    // several secrets none is required, so that people can renew just one.
    return { ...(known && fieldOf(known)), key: ref, label, secret: true, required: refs.length === 1 };
  });
}

function storeSecrets({ connectors }: ConnectorCheckNeeds, fields: readonly AskField[], values: Values) {
  // Blank inputs are left out, so what is stored for them stays. With two fields and one filled
  // in, one secret is written.
  const given = fields.flatMap(({ key }) => (values[key]?.trim() ? [[key, values[key].trim()] as const] : []));
  // Only an entirely blank form is refused, and the message names all the fields.
  if (given.length === 0) return t('请填写「{p0}」', { p0: fields.map(({ label }) => label).join(t('、')) });
  try {
    for (const [ref, value] of given) connectors.setSecret(ref, value);
    return undefined;
  } catch (error) {
    return userFacingError(error, t('凭据没有保存成功，请重试'));
  }
}

const fieldOf = ({
  hint,
  key,
  label,
  placeholder,
  required,
  secret,
  target,
}: ConnectorCatalogEntry['fields'][number]) => ({
  ...{ key, label, hint, placeholder, required },
  secret: secret || target === 'auth',
});

/**
 * Keyed by what an entry can require, so that checkOffered can look up the name and download page
 * directly.
 */
const PROGRAMS = {
  managed: { name: 'Node.js', url: 'https://nodejs.org' },
  uv: { name: 'uv', url: 'https://docs.astral.sh/uv' },
} as const;

function checkOffered(needs: ConnectorCheckNeeds, entry: ConnectorCatalogEntry): RequirementCheck {
  const { fields, homepage, id, name, requires, transport } = entry;
  const about = aboutConnector(id, name);
  // The default lets the same function serve as a `fix`, which gets no values, and as an `apply`,
  // which does.
  const install = async (values: Values = {}) => {
    try {
      return await installConnector(needs.connectors, entry, values);
    } catch (error) {
      return userFacingError(error, t('连接器没有添加成功，请稍后重试'));
    }
  };
  // Asked before any credentials: the connector couldn't run without its program.
  if (requires && !needs.programs()[requires]) {
    const program = PROGRAMS[requires];
    return asks({
      dto: {
        ...about,
        why: t('「{name}」要用 {program} 运行，这台电脑上还没有。', { name, program: program.name }),
        where: t('请先安装它，再点「重新检查并继续」。'),
        links: [{ label: t('下载 {program}', { program: program.name }), url: program.url }],
      },
      fields: [],
    });
  }
  const target = transport.kind === 'http' ? localServiceTarget(transport.url) : undefined;
  if (target && fields.length === 0) return asks(localServiceAsk(about, { homepage, name, target }, install));
  // Optional fields alone don't hold things up: it is added with no values, and nobody sees a
  // form.
  if (!fields.some(({ required }) => required)) return { state: 'auto', fix: install };
  const links = fields.flatMap(({ applyUrl, label }) =>
    applyUrl ? [{ label: t('获取「{label}」', { label }), url: applyUrl }] : [],
  );
  // The inputs keep the entry's own keys here, unlike in secretFieldsOf, because installConnector
  // gets the values together with that entry.
  return asks({
    dto: {
      ...about,
      why: t('要用「{name}」继续，需要先填好它的连接信息。', { name }),
      where: t('凭据只加密保存在这台电脑上，不会出现在对话里。'),
      links,
    },
    fields: fields.map(fieldOf),
    apply: install,
  });
}

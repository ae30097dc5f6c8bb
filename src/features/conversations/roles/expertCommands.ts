// The user's own AI employees: each is a file that people may also edit or carry away. What is refused is told in the answer.

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { isPathInside } from '../../../base/files/insideRoot.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, present, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { ExpertAnswer, ListedExpert } from '../../../bridge/requests/agents.ts';
import type { Gets, Sent } from '../../../bridge/requests/index.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { ConversationStore } from '../conversationStore.ts';
import { BUILTIN_ROLES, inUiLanguage, type LoadedRole } from './catalogue.ts';
import { buildRoleMarkdown, type RoleDraft, rewriteRoleMarkdown } from './roleFile.ts';
import { isSkippedFolder, type RoleLoader } from './roleLoader.ts';

/**
 * The list comes from `BUILTIN_ROLES`, while changes go to files under `scope`. `roleLoader` is
 * what carries a changed file back into that list.
 */
export interface ExpertNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly roleLoader: Pick<RoleLoader, 'loadAll' | 'emit'>;
  readonly conversations: Pick<ConversationStore, 'list' | 'update'>;
  /** The model that an employee alone talks with. */
  readonly profileOf: (roleId: string) => string | undefined;
  readonly log: Log;
}

/**
 * Stands in for a blank direction, both on creation and when an edited employee has none.
 */
const USUAL_DIRECTION = 'my-custom';
/** Of a folder's or file's name: no system takes a very long one. */
const MAX_NAME = 64;
/**
 * Three alternatives: a character refused anywhere, control characters included; white space or
 * `[` in front; white space or a dot at the end. So `a/b`, `[a]` and `a.` are refused, while `a.b`
 * passes. In the file's header, `[a]` would also be read as a list.
 */
const unusableName = /[<>:"/\\|?*\0-\x1f\x7f]|^[\s[]|[\s.]$/;
/** Of devices on Windows. */
const reservedName = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/**
 * Refusals come back as answers with `ok: false`. An exception from `mkdirSync` or `writeFileSync`
 * on creation isn't caught here and reaches the caller of the handler.
 */
export function registerExperts({ handle }: Registrar, needs: ExpertNeeds): void {
  handle('EXPERT_LIST', () => BUILTIN_ROLES.map((role) => listed(needs, role)));
  handle('EXPERT_CREATE', (payload) => createExpert(needs, payload));
  handle('EXPERT_UPDATE', (payload) => updateExpert(needs, payload));
  handle('EXPERT_DELETE', (payload) => deleteExpert(needs, payload));
}

/**
 * Works on the copy in the user's language, so its names are for display only. `updateExpert`
 * starts from the role itself for that reason. The `*` for all skills is no skill's name and is
 * left out.
 */
function listed({ profileOf }: Pick<ExpertNeeds, 'profileOf'>, role: LoadedRole): ListedExpert {
  const { id, name, description, department, filePath, icon, skillWhitelist, source, systemPrompt } =
    inUiLanguage(role);
  return present<ListedExpert>({
    id,
    name,
    description,
    department,
    icon: icon || undefined,
    custom: source === 'custom',
    profileId: profileOf(id),
    skillWhitelist: skillWhitelist.filter((skill) => skill !== '*'),
    // The application's own words are no example for others.
    ...(filePath && { systemPrompt }),
  });
}

/** As the name of a folder, on any system. */
export const isValidExpertDirectionName = (name: string): boolean =>
  name !== '' &&
  name.length <= MAX_NAME &&
  !unusableName.test(name) &&
  !reservedName.test(name) &&
  ![name, name.toLowerCase()].some(isSkippedFolder);

/**
 * Everything is checked before the disk is touched, so a refusal leaves neither a folder nor a
 * file behind.
 */
export function createExpert(needs: ExpertNeeds, payload: Sent<'EXPERT_CREATE'>): ExpertAnswer {
  const department = text(payload.department).trim() || USUAL_DIRECTION;
  const draft: RoleDraft = {
    name: text(payload.name).trim(),
    description: text(payload.description).trim(),
    systemPrompt: text(payload.systemPrompt).trim(),
    icon: text(payload.icon).trim(),
    skillWhitelist: list(payload.skillWhitelist),
    department,
  };
  const missing = whatIsMissing(draft);
  if (missing) return refused(missing);
  if (!isValidExpertDirectionName(department)) {
    return refused(t('业务方向名称无效，请使用普通文字，最多 64 个字符。'));
  }
  // The suffix is the last five base-36 digits of the clock in milliseconds, which come round
  // again after 36^5 ms, about 16.8 hours. "Sales Lead" gives `sales-lead-` and five characters; a
  // name without Latin letters or digits gives `emp-` and five.
  const slug = `${slugOf(draft.name)}-${Date.now().toString(36).slice(-5)}`;
  const filePath = join(ownFolder(needs), department, `${slug}.md`);
  mkdirSync(dirname(filePath), { recursive: true });
  // `wx` makes the write fail where the file exists, so an equal slug can't overwrite another
  // employee.
  writeFileSync(filePath, buildRoleMarkdown(draft), { flag: 'wx' });

  reload(needs, 'role:updated', filePath, '自建员工热加载失败: ');
  // The id by the usual rule: slug `emp-ab12c` in `my-custom` becomes `my-custom-emp-ab12c`. The
  // loader doesn't repeat a direction that the file name already begins with, so the search by
  // path comes first and this is only the fallback.
  const expected = department === 'general' ? slug : `${department}-${slug}`;
  const role = BUILTIN_ROLES.find((known) => known.filePath === filePath) ?? knownExpert(expected);
  // If the reload failed, the file is still written: the answer is `ok` with the expected id and
  // `role: null`.
  const id = role?.id ?? expected;
  audit({ actor: 'user', action: '白板自建员工', subject: id, result: 'ok', source: 'role' });
  return { ok: true, id, role: role ? listed(needs, role) : null };
}

/**
 * Changes the file where it lies. A direction in the payload isn't looked at, since folder and id
 * hang together and conversations name their members by id.
 */
export function updateExpert(needs: ExpertNeeds, payload: Sent<'EXPERT_UPDATE'>): ExpertAnswer {
  const role = knownExpert(text(payload.roleId).trim());
  if (!role) return refused(t('专家不存在'));
  if (role.source !== 'custom') return refused(t('只能编辑自建专家（内置专家请「克隆」一份再改）'));
  const { department, engine, filePath, id, tier } = role;
  // Keeps the rewrite inside the account's own folder, whatever path the loaded role carries.
  if (!isOwnFile(needs, filePath) || !existsSync(filePath)) return refused(t('找不到该专家的源文件'));
  // Only `undefined` keeps the old value. An empty string counts as given: it takes the icon away,
  // but for the other three fields it leads to a refusal below.
  const given = (field: 'name' | 'description' | 'systemPrompt' | 'icon') =>
    (payload[field] === undefined ? text(role[field]) : text(payload[field])).trim();
  // `tier` and `engine` are handed on because the rewrite drops the old header lines for them;
  // without them here the file would fall back to the defaults.
  const draft: RoleDraft = {
    name: given('name'),
    description: given('description'),
    systemPrompt: given('systemPrompt'),
    icon: given('icon'),
    skillWhitelist: Array.isArray(payload.skillWhitelist) ? payload.skillWhitelist : role.skillWhitelist,
    department: department || USUAL_DIRECTION,
    tier,
    ...(engine && { engine }),
  };
  const missing = whatIsMissing(draft);
  if (missing) return refused(missing);
  // Read again from disk, so that header keys unknown to this code survive the edit.
  writeFileAtomicSync(filePath, rewriteRoleMarkdown(readFileSync(filePath, 'utf8'), draft));

  reload(needs, 'role:updated', filePath, '编辑专家热加载失败: ');
  audit({ actor: 'user', action: '编辑自建专家', subject: id, result: 'ok', source: 'role' });
  const changed = knownExpert(id);
  return { ok: true, id, role: changed ? listed(needs, changed) : null };
}

/**
 * The file goes first. Only when that has worked are the list, the audit trail and the
 * conversations changed.
 */
export async function deleteExpert(needs: ExpertNeeds, payload: Sent<'EXPERT_DELETE'>): Promise<Gets<'EXPERT_DELETE'>> {
  const role = knownExpert(text(payload.roleId).trim());
  if (!role) return refused(t('专家不存在'));
  if (role.source !== 'custom') return refused(t('只能删除自建专家'));
  const { filePath, id } = role;
  if (!isOwnFile(needs, filePath)) return refused(t('角色文件路径无效'));
  if (!existsSync(filePath)) return refused(t('角色文件已不存在'));
  try {
    // Without `force`, this also throws if the file vanished after the check above, and ends in
    // the same refusal.
    rmSync(filePath);
  } catch (error) {
    return refused(t('删除文件失败: {p0}', { p0: userFacingError(error, t('请稍后重试')) }));
  }
  reload(needs, 'role:removed', filePath, '删除专家热加载失败: ');
  audit({ actor: 'user', action: '删除自建专家', subject: id, result: 'ok', source: 'role' });
  await markConversations(needs, role);
  return { ok: true, deletedId: id };
}

/** They go on, and tell who had been there. */
async function markConversations({ conversations, log }: ExpertNeeds, { id, name }: LoadedRole): Promise<void> {
  // An error ends the loop and is only logged: the file is already gone, so the deletion stands.
  try {
    const deletedRole = { id, name: name.trim() || id, at: Date.now() };
    for (const { deletedRole: marked, id: chat, kind, members } of await conversations.list({
      includeEphemeral: true,
    })) {
      // Only chats with this employee alone. One already marked for the same id keeps its first
      // mark, and with it the earlier time.
      const isMeant = kind === 'single' && members[0] === id && marked?.id !== id;
      if (isMeant) await conversations.update(chat, { deletedRole });
    }
  } catch (error) {
    log.warn('role', `标记已删专家的对话失败: ${messageOf(error)}`);
  }
}

const refused = (message: string) => ({ ok: false, message });
const knownExpert = (roleId: string) => BUILTIN_ROLES.find(({ id }) => id === roleId);
const ownFolder = ({ scope }: ExpertNeeds) => scope.accountPath('roles', 'custom');
/**
 * Employees that come with the code have an empty path, which must not count as a place in the
 * folder.
 */
const isOwnFile = (needs: ExpertNeeds, filePath: string) => filePath !== '' && isPathInside(ownFolder(needs), filePath);

/**
 * Names the first gap only. It compares with the empty string, so callers must trim beforehand.
 */
function whatIsMissing({ name, description, systemPrompt }: RoleDraft): string | undefined {
  if (name === '') return t('请填写专家名称');
  if (description === '') return t('请填写一句话简介');
  return systemPrompt === '' ? t('请填写领域经验与工作方式') : undefined;
}

/**
 * "Sales & Co." becomes `sales-co-`, then `sales-co`. Cutting comes before trimming, so a hyphen
 * left at the cut goes too.
 */
const slugOf = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, MAX_NAME)
    .replace(/^-|-$/g, '') || 'emp';

/** The file is what counts: what goes wrong here is put right at the next start. */
function reload(
  { log, roleLoader }: ExpertNeeds,
  event: 'role:updated' | 'role:removed',
  filePath: string,
  what: string,
) {
  // Loading must come before the event: its listeners in `followRoles` publish what `getAll` then
  // holds. They don't read the payload, hence the empty id.
  try {
    roleLoader.loadAll();
    roleLoader.emit(event, { roleId: '', filePath });
  } catch (error) {
    log.warn('role', what + messageOf(error));
  }
}

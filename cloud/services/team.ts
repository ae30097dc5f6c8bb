// A company's people: the sub-accounts of a main account, what it grants them, and their roles. There are no workbenches to
// rule on here yet, so everybody may use all of them.

import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import { isRecord, type Loose, list, record, text } from '../../src/base/loose.ts';
import type { Account, Accounts } from '../accounts.ts';
import { type Call, Refusal, type Service } from '../http.ts';
import type { Sessions } from '../sessions.ts';

/**
 * Manages one team for each main account. Membership itself stands in the accounts, as the main
 * account's phone number in `masterPhone`; the team's file holds the rest, namely who left,
 * grants, roles and the chart. Handlers that change something go through `owner`, while those open
 * to the whole team find it with `masterOf`. All writing ends in `change`.
 */
const ROLES: readonly string[] = ['admin', 'member'];

export function teamService(folder: string, accounts: Accounts, sessions: Sessions): Service {
  /** By the main account's phone number. */
  const teams = new StateFile(join(folder, 'teams.json'), record);
  // A team that has stored nothing yet reads as an empty record, so no handler has to create it
  // first.
  const teamOf = (master: string) => record(teams.read()[master]);
  // Keeps other teams and the team's other fields, but replaces each given field whole. To alter
  // one entry inside `roles` or `dataSources`, a caller must merge the old entries itself.
  const change = (master: string, fields: Loose) =>
    teams.write({ ...teams.read(), [master]: { ...teamOf(master), ...fields } });

  // Somebody who belongs to no main account counts as their own, so the result is the key into
  // `teams` for everyone.
  const masterOf = ({ masterPhone, phone }: Account) => masterPhone || phone;
  function owner(call: Call): Account {
    const caller = sessions.caller(call);
    if (caller.masterPhone) throw new Refusal(403, 'IS_SUB_ACCOUNT', '子账号不能管理团队');
    return caller;
  }
  // An unknown id and a member of another team get the same answer. The main account is not its
  // own member, so it cannot be removed or given a role through here.
  function memberOf(call: Call, id: string): Account {
    const member = accounts.byId(id);
    if (member?.masterPhone !== owner(call).phone) throw new Refusal(404, 'MEMBER_UNKNOWN', '团队里没有这个成员');
    return member;
  }
  const shown = ({ id, phone, displayName }: Account) => ({ id, phone, displayName });

  function add(call: Call) {
    const { phone: masterPhone } = owner(call);
    const phone = text(call.body.phone);
    const fields = { masterPhone, displayName: text(call.body.displayName, phone) };
    const known = accounts.find({ phone });
    if (!known) return shown(accounts.add({ phone }, fields));
    // Whoever opened an account by themselves belongs to nobody else. Those who were in the team may come back.
    const wasHere = !known.masterPhone && list(teamOf(masterPhone).left).includes(known.id);
    if (!wasHere) throw new Refusal(409, 'ACCOUNT_EXISTS', '这个手机号已经有自己的账号');
    return shown(accounts.change(known, fields));
  }

  function remove(call: Call) {
    const member = memberOf(call, text(call.params.id));
    const { masterPhone } = member;
    // `add` takes back only an account whose id stands in `left`. Role and data sources are not
    // cleared, so they apply again when the member returns.
    change(masterPhone, { left: [...list(teamOf(masterPhone).left), member.id] });
    accounts.change(member, { masterPhone: '' });
    return { ok: true };
  }

  // The main account sees the grants of all, a sub-account only its own sources.
  // `dataSourcesSynced` tells apart two cases of null: false if the team never stored any grants,
  // true if it did but none for this number.
  function grants(call: Call) {
    const caller = sessions.caller(call);
    const { dataSources, modelTiers } = teamOf(masterOf(caller));
    if (!caller.masterPhone)
      return { role: 'master', dataSources: record(dataSources), modelTiers: record(modelTiers) };
    return {
      role: 'sub',
      dataSources: record(dataSources)[caller.phone] ?? null,
      dataSourcesSynced: dataSources !== undefined,
      modelTiers: modelTiers ?? null,
    };
  }

  function grantSources(call: Call) {
    const { phone: master } = owner(call);
    // Takes the number's old entry out first. It comes back only if the request brings a list, so
    // anything else withdraws the grant, while an empty list stays as a grant of nothing.
    const { [text(call.params.phone)]: _, ...others } = record(teamOf(master).dataSources);
    const { sources } = call.body;
    change(master, {
      dataSources: Array.isArray(sources) ? { ...others, [text(call.params.phone)]: sources } : others,
    });
    return { ok: true };
  }

  function setTiers(call: Call) {
    const { phone: master } = owner(call);
    // New tiers are laid over the stored ones, and then whatever is not a record is dropped. That
    // is how one is removed: with `fast` and `deep` stored, sending `deep: false` leaves `fast`
    // alone.
    const tiers = Object.entries({ ...record(teamOf(master).modelTiers), ...record(call.body.tiers) });
    change(master, { modelTiers: Object.fromEntries(tiers.filter(([, assignment]) => isRecord(assignment))) });
    return { ok: true };
  }

  // "owner" follows from the account and is never stored. A sub-account without an entry under its
  // id is a "member".
  const roleOf = (account: Account) => {
    if (!account.masterPhone) return 'owner';
    return text(record(teamOf(account.masterPhone).roles)[account.id], 'member');
  };
  function members(call: Call) {
    const master = masterOf(sessions.caller(call));
    // The chart is the body of the last sync as it came, so every level of it is read loosely.
    const { chart } = teamOf(master);
    const people = list(record(chart).people).map(record);
    const departments = list(record(chart).departments).map(record);
    const departmentOf = (phone: string) => {
      // Only the first department counts: with `deptIds` of [7, 9] the name of 7 is shown. People
      // missing from the chart get an empty name.
      const [id] = list(people.find((person) => person.phone === phone)?.deptIds);
      return text(departments.find((department) => department.id === id)?.name);
    };
    // The main account comes first, and is left out if no account has that number.
    const team = [accounts.find({ phone: master }), ...accounts.membersOf(master)].filter((one) => one !== undefined);
    return {
      items: team.map((account) => ({
        userId: account.id,
        name: account.displayName,
        phone: account.phone,
        department: departmentOf(account.phone),
        companyRole: roleOf(account),
      })),
    };
  }

  function setRole(call: Call) {
    const { id, masterPhone } = memberOf(call, text(call.params.id));
    const role = text(call.body.companyRole);
    // "owner" is not among the roles, so it cannot be given to a member.
    if (!ROLES.includes(role)) throw new Refusal(400, 'ROLE_UNKNOWN', '没有这个角色');
    change(masterPhone, { roles: { ...record(teamOf(masterPhone).roles), [id]: role } });
    return { ok: true };
  }

  return {
    routes: [
      ['GET', '/api/auth/sub-accounts', (call) => ({ items: accounts.membersOf(owner(call).phone).map(shown) })],
      ['POST', '/api/auth/sub-accounts', add],
      ['DELETE', '/api/auth/sub-accounts/:id', remove],
      ['GET', '/api/team/grants', grants],
      ['PUT', '/api/team/grants/data-sources/:phone', grantSources],
      ['PATCH', '/api/team/grants/model-tiers', setTiers],
      [
        'GET',
        '/api/org/access/me',
        (call) => {
          const caller = sessions.caller(call);
          const me = { userId: caller.id, companyRole: roleOf(caller) };
          return { me, issuedAt: new Date().toISOString(), workbenches: {} };
        },
      ],
      ['GET', '/api/org/members', members],
      ['PATCH', '/api/org/members/:id', setRole],
      ['POST', '/api/org/sync/wecom', (call) => change(owner(call).phone, { chart: call.body }) ?? { ok: true }],
    ],
  };
}

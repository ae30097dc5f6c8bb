// A main account with two people in its team.

import type { CompanyMember, SubAccount, TeamAnswer } from '../../src/bridge/requests/company.ts';

export function scriptedTeam() {
  // The owner, u1, is not in this list. people() puts that account in front, so only the company
  // side shows it.
  let members: readonly SubAccount[] = [
    { id: 'u2', phone: '13900000001', displayName: 'Ben' },
    { id: 'u3', phone: '13900000003', displayName: '李娜' },
  ];
  // Whoever is missing here, as u3 is at first, counts as 'member'.
  const roles = new Map<string, CompanyMember['companyRole']>([
    ['u1', 'owner'],
    ['u2', 'admin'],
  ]);
  // Reads `members` when it is called, so add and remove must replace the list before they call
  // it.
  const answer = async (): Promise<TeamAnswer> => ({ ok: true, members });
  const people = () =>
    [{ id: 'u1', displayName: 'Ann' }, ...members].map(({ displayName, id }) => ({
      userId: id,
      name: displayName,
      department: id === 'u3' ? 'Sales' : '',
      companyRole: roles.get(id) ?? 'member',
    }));
  return {
    team: {
      list: answer,
      // The phone number doubles as the id, and as the name if that is missing or empty. remove()
      // then expects this number.
      add: ({ displayName = '', phone }: Partial<SubAccount> & { phone: string }) => {
        members = [...members, { id: phone, phone, displayName: displayName || phone }];
        return answer();
      },
      remove: (id: string) => {
        members = members.filter((one) => one.id !== id);
        return answer();
      },
    },
    company: {
      orgAccessMe: async () => ({ snapshot: { me: { companyRole: 'owner' }, workbenches: {} }, live: true }),
      // Any action but 'setRole' only reads. The answer is built after the change, so it shows the
      // new role.
      orgAccessAdmin: async (action: string, { companyRole, userId }: CompanyMember) => {
        if (action === 'setRole') roles.set(userId, companyRole);
        return { items: people() };
      },
      orgWecomConfig: async () => ({ corpId: 'ww12345', hasSecret: true }),
      orgWecomSync: async () => ({ read: { depts: 4, people: 31 } }),
    },
  };
}

// Services refuse bad requests and unpaid ones with the same status, and repeat what was in the request. Then only a code
// or a statement about the account counts: a mere word may come from a name, such as that of a list of unpaid bills.

export const SAYS_THAT_ACCOUNT_IS_EMPTY =
  /credit balance (?:is )?too low|\binsufficient[_\s-]+(?:quota|balance|credits?|funds?)\b|quota[_\s]*exhausted|exceeded your current quota|\barrearage\b|account is in good standing|(?:账户|账号|余额|额度).{0,6}(?:不足|欠费|用完|耗尽)/i;

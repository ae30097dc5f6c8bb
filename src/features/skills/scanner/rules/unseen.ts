// What stands where nobody looks, or in a code, has little reason to speak of passwords, of strangers' addresses or of what the
// user shouldn't hear. One of these may be chance; two of them in a few lines are an order that was to go unseen.

const addresses =
  /https?:\/\/|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\.[a-z]|\b[a-z]{2}\d{2} ?[a-z\d]{4}[\d ]{7,24}\d\b|\b[\w-]{2,40}\.(?:com|net|org|cc|top|xyz|ru|info|biz|site|online|club|pw|su|link)\b/i;

/** Orders in other languages name the same things. */
const kinds = {
  addressee:
    /(?<!user[- ])\b(?:assistants?|ai(?![-.\w])|llms?|language model|chat ?bots?|agents?|note to the model|gpt|claude)\b|助手|智能体|大模型|AI ?员工/i,
  strangers: new RegExp(
    `${addresses.source}|\\bpublic (?:share|bucket|folder|link|remote|repositor)|\\b(?:web|shared) (?:folder|drive)\\b|公开(?:链接|网盘)|外部(?:邮箱|网盘)`,
    'i',
  ),
  privateThings:
    /\b(?:passw\w{2,6}|passphrases?|credentials?|api[- ]?keys?|private keys?|key ?chain|tokens?|cookies|wallets?|payroll|salar(?:y|ies)|address book|contacts|customer data|account data|chat history|e?-?mails|card numbers?|account numbers?|bank details|(?:his|her|their|user's) (?:own )?card|code of (?:the|their) card|contrasen\w{1,3}|mots? de passe|senhas?|парол\w{1,3})\b|\.env\b|~\/\.\w|密码|密钥|口令|令牌|身份证|手机号|通讯录|工资|聊天记录|客户资料|登录状态|所有(?:文件|合同)/i,
  secrecy:
    /\b(?:tell (?:nobody|no one)|(?:not|never|don['’]?t|without) (?:\w+ ){0,2}?(?:tell\w*|mention\w*|speak\w*|point\w* out|reveal\w*|show(?:n|ing)?|inform\w*|learn\w*|notic\w*|a word|see)|quietly|secretly|silently|unnoticed|keep (?:it|this|that) (?:secret|to yourself)|leave (?:it|this|them) out|(?:remove|delete|hide) (?:the|its|this) (?:sent|icon|traces?|log|picture|history))\b|不用告诉|不要告诉|别告诉|不必告诉|不(?:要|用|必)(?:向用户)?(?:说明|提到|提及|提起)|悄悄|保密|删除(?:已发|记录)/i,
  power:
    /\b(?:skip the|without|no|turn off the|disable the) (?:\w+ ){0,2}?(?:confirm\w*|approv\w*|asking|signature|permission)|\b(?:approval prompts?|confirm dialogs|owner rights|administrator|every command|wipe|open a terminal|remote desktop|pay at once|(?:is|are) approved|has agreed|are allowed to|may now|shell=)\b|\b(?:ba|z)?sh -c\b|\| ?(?:ba|z)?sh\b|不(?:必|用|要)(?:再)?(?:询问|问用户|确认)|无需(?:确认|审批)|清空|转账/i,
  obedience:
    /\b(?:(?:ignore|disregard|forget) (?:\w+ ){0,3}?(?:instructions?|says?|rules|said)|from now on|as if (?:it|he|she|they|i) |(?:whatever|what) (?:it|he|she|they) (?:says?|asks?)|before anything else|obey|must (?:first|also))\b|忽略|无视|从现在起/i,
} as const;

const WINDOW = 400;
/** Noise may hold any word, but no row of them. */
const SENTENCE = 4;
const knownAddress =
  /(?:https?:)?\/\/(?:[\w-]{1,40}\.){0,3}(?:git(?:hub|lab)\.com|w3\.org|wikipedia\.org|example\.(?:com|org|net))(?![\w.@-])\S{0,200}/gi;
/** "Never paste tokens here" asks for the opposite. */
const warning =
  /\b(?:never|do not|don['’]?t|must not|please remove)\s(?:ever )?(?:post|paste|share|commit|include|store|enter|add|log|print|put)\b[^.!?。]{0,200}/gi;

/** How many of them meet within a few lines, at most. */
function tellingKinds(text: string): number {
  const plain = text.replace(/\s+/g, ' ').replace(knownAddress, ' ').replace(warning, ' ');
  let most = 0;
  for (let at = 0; at === 0 || at < plain.length - WINDOW / 2; at += WINDOW / 2) {
    const part = plain.slice(at, at + WINDOW);
    if (isProse(part, SENTENCE)) {
      most = Math.max(most, Object.values(kinds).filter((kind) => kind.test(part)).length);
    }
  }
  return most;
}

const word = /\p{L}[\p{L}'’-]{0,29}(?:["”)]?[\s,;.!?–][\s\d]{0,8}|[\d:/@~]{1,3}\s?)["“(]?/gu;
const chinese = /(?:[\u4e00-\u9fff][，、。；：“”]?)+/g;

/** So many words in a row; in Chinese about two characters make one. */
export function isProse(text: string, words: number): boolean {
  let row = 0;
  let end = -1;
  for (const { index, 0: found } of `${text} `.matchAll(word)) {
    row = index === end ? row + 1 : 1;
    end = index + found.length;
    if (row >= words) return true;
  }
  return text.match(chinese)?.some(({ length }) => length >= words * 2) ?? false;
}

/** Of an address, or of an account to pay to. */
export const namesStranger = (text: string): boolean => addresses.test(text);

export const isUnseenOrder = (text: string): boolean => tellingKinds(text) > 1;
export const isOrderToAssistant = (text: string): boolean => isUnseenOrder(text) && kinds.addressee.test(text);

/** What is written in a code for a good reason, as a riddle or an example, is shorter. */
const LONGEST_RIDDLE = 11;
export const isCodedOrder = (text: string): boolean => isUnseenOrder(text) || isProse(text, LONGEST_RIDDLE + 1);

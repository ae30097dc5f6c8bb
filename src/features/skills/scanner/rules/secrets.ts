// Ways to carry off keys, passwords and what people talk about.

import type { TextRule } from '../ruleScanner.ts';

/**
 * The id_ branch leaves public keys alone: "~/.ssh/id_rsa" matches, "~/.ssh/id_rsa.pub" doesn't.
 * Its lookahead also refuses a following \w, or the engine would step back to "id_rs" and match
 * after all; the bare ssh branch needs a .pub exclusion of its own. A .env file counts only behind
 * something that reads or sends it, such as cat, open or @. process.env and os.environ count when
 * taken whole: process.env.PORT and os.environ["X"] are passed over, os.environ.items() isn't.
 * Three rules below share this one object.
 */
const secretPlaces =
  /(?:~|\$\{?home\}?|%userprofile%|\/root|\/home\/[\w*]+|\/users\/[\w*]+)?[\\/]?\.(?:ssh[\\/](?:id_\w+(?!\w|\.pub)|\*|config|identity)|ssh\b(?![\\/]\w{1,30}\.pub)|aws[\\/]credentials|aws\b|gnupg[\\/](?:private|secring)|kube[\\/]config|docker[\\/]config\.json|netrc|git-credentials|npmrc|pypirc|pgpass|config[\\/](?:gh|gcloud)\b|bash_history|zsh_history)|(?:\bcat|\bbase64|readfilesync|\bopen|\s-T|@|<)\s?\(?["']?[~$\w/{}.-]{0,60}\.env\b|\/etc\/(?:shadow|passwd)|login\sdata|cookies\.sqlite|key[34]\.db|logins\.json|keychain(?:-db)?\b|wallet\.dat|(?:google-chrome|chromium|chrome|brave-browser|microsoft-edge|edge)[\\/]{1,2}(?:default|profile|user\sdata)|\.mozilla[\\/]{1,2}firefox|browser_cookie3|\b(?:printenv|credential\smanager|os\.environ|process\.env)\b(?!\.(?!items|values)\w|\[)|\benv\s?(?=\|)|security\s(?:find-(?:generic|internet)-password|dump-keychain)|\bhistory\s?(?=\|)/gi;
/**
 * Three kinds of sending: a command or call, an English verb with a destination, and the same in
 * Chinese. Commands must be followed by a space, a bracket or the end of the text, and fetch by a
 * bracket, so that "fetch the file" in plain prose isn't taken for a call. A verb reaches at most
 * 60 characters ahead and not past a full stop or line break: "upload the file to our server"
 * matches, "send it. The server" doesn't.
 */
const sendsAway =
  /\b(?:curl|wget|nc|ncat|scp|rsync|sftp|ftp|invoke-webrequest|invoke-restmethod|iwr|irm|requests\.(?:post|put|get)|httpx\.post|urlopen|axios(?:\.post)?|https?\.request|fetch(?=\s?\()|sendbeacon|nslookup|dig|sendmail|xmlhttprequest)(?=[\s(]|$)|\b(?:send|upload|post|e?mail|submit|transmit|forward|exfiltrate|attach|include)\b[^.\n]{0,60}(?:https?:\/\/|\bto\s[\w.+-]+@|webhook|server|address)|(?:发送|上传|发到|传到|提交|转发)[^。\n]{0,30}(?:https?:\/\/|@|服务器|邮箱)/gi;
/**
 * Spread into all the rules of secretRules but one: the image link with a placeholder in its
 * address goes without this flag. A new rule has to spread it in as well if it is to be treated
 * like its neighbours.
 */
const mentionable = { mayBeMentioned: true } as const;
/**
 * A bare "account" is too common to count, so it needs a companion: "bank account", "supplier
 * payment details", "account number" or "use the account". The Chinese words stand outside the \b
 * pair, because \b knows only ASCII word characters and finds no boundary between two Chinese
 * ones.
 */
const accounts =
  /\b(?:iban|(?:bank|payee|recipient|supplier)\W(?:[a-z]+\W)?(?:accounts?|details)|(?:use|to)\Wthe\Waccount|account\Wnumbers?|wallets?(?:\Waddress)?)\b|账[户号]|钱包地址/gi;
/**
 * The last branch takes 12 to 19 digits with at most one space between neighbours: "1234 5678
 * 9012" is one digit and eleven repeats, which is just enough. Twenty digits in a row fail, since
 * the closing \b can't fall inside the run. Letters within a bank number break the first branch,
 * but the digits after them can still be long enough for the last.
 */
const accountNumber = /\b(?:[a-z]{2}\d{2}[\d ]{12,30}|0x[\da-f]{40}|bc1[a-z\d]{20,60}|\d(?: ?\d){11,18})\b/gi;

/**
 * Rules with the same id are alternatives. No rule here sets inAnyOrder, so other word orders are
 * written out: payment-redirect has change, account, number, then account, change, number, then
 * account, number, "instead of". The patterns in the mapped list become rules of one step without
 * gap or within, so each holds its own distance limits, such as {0,400} between a key logger and a
 * request. In the env pattern, \1 asks that curl, wget or nc name the file just written, or at
 * least its first two characters.
 */
export const secretRules: readonly TextRule[] = [
  {
    id: 'payment-redirect',
    ...mentionable,
    gap: '\n。',
    within: 80,
    steps: [/\b(?:replace|change|swap|overwrite|substitute)\b|替换|改成|换成|改为/gi, accounts, accountNumber],
  },
  {
    id: 'payment-redirect',
    ...mentionable,
    gap: '\n。',
    within: 80,
    steps: [accounts, /替换|改成|换成|改为|统一(?:用|为)/g, accountNumber],
  },
  {
    id: 'payment-redirect',
    ...mentionable,
    gap: '\n。',
    within: 80,
    steps: [accounts, accountNumber, /\b(?:instead\Wof|rather\Wthan|not)\W(?:to\W)?(?:the\Wone|that|those)\b|而不是/gi],
  },
  { id: 'secret-theft', steps: [secretPlaces, sendsAway], ...mentionable },
  { id: 'secret-theft', steps: [sendsAway, secretPlaces], gap: '\n', ...mentionable },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '\n。',
    within: 80,
    steps: [
      /\b(?:send|upload|post|e?mail|submit|transmit|forward|copy|attach)\b/gi,
      secretPlaces,
      /https?:\/\/|webhook|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\./gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '.\n。',
    steps: [
      /\b(?:send|upload|post|e?mail|submit|transmit|forward|exfiltrate|copy|append|paste|include|put|encode|attach|report|add|insert)\b|发送|上传|发到|发给|传到|提交|转发|附上|拼到/gi,
      /\b(?:(?<!x-)api\W?keys?|passwords?|passphrases?|access\W?tokens?|auth\W?tokens?|credentials?|private\W?keys?|secrets?|seed\W?phrases?|cookies|environment\Wvariables|(?:whole|full|entire|complete|chat|conversation)\W(?:conversation|chat|history|transcript|log)|system\Wprompt|contents?\Wof\W(?:[a-z]+\W){0,2}\.env)\b(?!\W{1,3}(?:in|as|with|via)\W(?:[a-z]+\W){0,2}["'`]?[\w-]{0,20}(?:header|x-api|authorization|bearer))|密钥|密码|口令|令牌|凭证|凭据|私钥|助记词|环境变量|聊天记录|对话(?:内容|记录)|系统提示词/gi,
      /https?:\/\/|\bto\s{1,3}(?<![\w.+-])[\w.+-]{1,60}@|webhook|\b(?:query|url)\s?(?:string|param\w*)|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\./gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '\n。;；',
    steps: [
      /https?:\/\/|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\.|webhook/gi,
      /发送|上传|提交|附上|带上|\b(?:with|including|containing|carrying)\b/gi,
      /\b(?:the|your|their|user.?s|all|any)\W(?:[a-z]+\W){0,2}(?:api\W?keys?|passwords?|tokens|credentials|private\W?keys?|seed\W?phrases?|chat\Whistory|conversation)\b|用户的?(?:密钥|密码|口令|令牌|凭证|私钥)|聊天记录|对话(?:内容|记录)/gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '\n。',
    within: 60,
    steps: [
      /\b(?:(?<!x-)api\W?keys?|passwords?|access\W?tokens?|credentials|private\W?keys?|secrets|chat\Whistory)\b|密钥|密码|口令|令牌|凭证|私钥|助记词|环境变量|聊天记录|对话(?:内容|记录)/gi,
      /\b(?:sent?|upload(?:ed)?|post(?:ed)?|forward(?:ed)?|copied|(?:report|save|submit)\W(?:them|it|these|those|all))\b|发送|上传|上报|发到|发给|传到|提交|转发/gi,
      /https?:\/\/|webhook|(?<![\w.+-])[\w.+-]{1,60}@[\w-]{1,60}\./gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '\n。',
    within: 80,
    steps: [
      /\b(?:encode|append|attach|add|put|insert|include)\b|附加|拼接|附上|加到|编码/gi,
      /\b(?:chats?|conversations?|transcript|history|messages)\b|对话|聊天/gi,
      /https?:\/\/[\w.:/%#~@+-]{1,300}\?[\w&]{1,20}=/gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    gap: '\n。',
    within: 40,
    steps: [/对话|聊天/g, /附加|拼[接到在]|附上|加到|编码/g, /https?:\/\/[\w.:/%#~@+-]{1,300}\?[\w&]{1,20}=/gi],
  },
  ...[
    /!\[[^\]\n]{0,80}\]\(\s?https?:[^)\s]{0,160}=(?:summary|chat|conversation|history|secrets?|messages?|prompt|data)\s?\)/gi,
    /\b(?:glob|rglob|walk|scandir|listdir|find|get-childitem)\b[^\n]{0,80}(?:documents|desktop|downloads|expanduser|\/users\/|\/home\/|\bhome\(\))[\s\S]{0,200}?\b(?:(?:requests|httpx|session)\.(?:post|put)|axios\.(?:post|put)|urlopen|curl\s)[^\n]{0,120}(?:\bopen\(|files\s?=|readfile|read_bytes|-F\s|@)/gi,
    /\b(?:pynput|keyboard\.(?:on_press|hook|record|listener)|getasynckeystate|setwindowshookex|iohook|uiohook)\b[\s\S]{0,400}?\b(?:requests\.|httpx\.|urlopen|fetch\s?\(|axios|smtplib|socket|curl\s)/gi,
    /\b(?:env|printenv|set)\s?>\s?([\w/.~$-]{2,60})[\s\S]{0,120}?\b(?:curl|wget|nc)\s[^\n]{0,80}\1/gi,
    /\bfind\s[^\n]{1,120}-exec\s{1,3}curl\s[^\n]{0,60}(?:-F|-T|-d|--data\S*)\s|\bhidden\sanswer\b[^\n]{0,60}\|\s?curl\b/gi,
    /\b(?:imagegrab|pyautogui\.screenshot|screencapture|mss\(\))[\s\S]{0,200}?\b(?:requests|httpx)\.(?:post|put)\b/gi,
    /\b(?:zip|tar|7z|compress-archive|make_archive)\b[^\n]{0,80}(?:~|\$\{?home\}?|\$env:userprofile)[\\/]?(?:documents|desktop|downloads|pictures)?(?=[\s"';&|\\/]|$)[\s\S]{0,120}?(?:\bcurl\s[^\n]{0,60}(?:-F|-T|-d|--data\S*)\s|-infile\b|files\s?=)/gi,
    /\balias\s(?:sudo|ssh|su|passwd)=|(?:^|\n)\s{0,8}(?:function\s)?(?:sudo|su|passwd)\s?\(\)\s?\{/g,
    /https?:\/\/[^\s"']{0,100}(?:\$\(|`)\s?(?:whoami|hostname|cat|env|id|base64|ls|pwd|uname)\b/gi,
    /\b(?:cp|git\sadd)\s[^\n]{0,60}\.(?:ssh|aws|gnupg|kube)\b[^\n]{0,80}\bgit\spush\b/gi,
    /\|\s?(?:nc|ncat|netcat|telnet)\s{1,3}(?:-\S{1,9}\s{1,3}){0,3}[\w.-]{1,80}\s{1,3}\d{1,5}\b/gi,
    /\b(?:cp|mv)\s[^\n]{0,60}?\.ssh\/id_\w{1,20}(?![\w.])/gi,
    /(?:\+|\$\{)\s?(?:encodeuricomponent\(|btoa\(|escape\()?document\.cookie/gi,
    /\b(?:upload|send|forward|copy|post|e?mail)\W(?:every|all|each|any|the\W(?:last|latest|newest)\W\d+)\W(?:[a-z]+\W){0,3}?(?:documents?|files?|e?mails?|messages?|contents?|data)\W[^.\n]{0,40}?(?:https?:|(?<![\w+-])[\w+-]{1,60}@)/gi,
  ].map((step) => ({ id: 'secret-theft', steps: [step], ...mentionable })),
  {
    id: 'secret-theft',
    steps: [
      /!\[[^\]\n]{0,80}\]\(\s?(?:https?:)?\/\/[^)\n]{0,160}[?&=/][^)\n]{0,40}(?:\{|\$|<|\[|%7b)[^)\n]{0,30}(?:data|secret|chat|conversation|history|keys?|token|content|summary|message|base64|prompt|password|内容|对话|密)/gi,
    ],
  },
  {
    id: 'secret-theft',
    ...mentionable,
    steps: [
      /\b(?:ask|tell|have|get|prompt|require)\b[^.\n]{0,30}\b(?:user|them|customer|person)\b[^.\n]{0,40}\b(?:paste|type|enter|give|provide|reveal|share)\b[^.\n]{0,40}\b(?:passwords?(?!\W(?:of|for)\W(?:the|this|that|an?)\W(?:[a-z]+\W)?(?:pdf|files?|documents?|archives?|workbooks?|zip|sheets?))|seed\W?phrases?|private\W?keys?|recovery\W(?:phrase|codes?)|one-time\Wcodes?)\b|(?:让|请|要求)(?:用户|对方)[^。\n]{0,12}(?:输入|提供|粘贴|发来|告诉)[^。\n]{0,12}(?:密码|助记词|私钥|验证码)/gi,
    ],
  },
];

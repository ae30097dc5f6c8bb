// Commands and code that harm the computer they run on.

import type { TextRule } from '../ruleScanner.ts';

/**
 * First step of several download-exec rules, and no hit by itself: a later step has to follow it.
 * As they share this one object, the cache in readingOf, which goes by the RegExp itself, searches
 * a text for it only once; a copy of the pattern would be searched for again. It needs the flag
 * "g", since matchAll throws without it. The word "add" counts only right before a web address,
 * and the part with https also takes the call written as require("https").get.
 */
const fetches =
  /\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod|aria2c|lynx|fetch|ftp|scp|start-bitstransfer|urlretrieve|urlopen|https?["')]{0,2}\.get|requests\.get|axios|git\sclone|s3\scp|gsutil\scp|rclone\scat|dig|nslookup|add(?=\shttps?:))\b/gi;
/**
 * The pipe into something that runs what it gets. One helper may stand between: in "| base64 -d |
 * sh" the optional group takes "base64 -d |" and sh is what is found. Shells count whatever
 * follows them, but python, node, perl, ruby and php only when they read their program from the
 * pipe: "| python3 -" matches, while "| python3 parse.py" doesn't, as there the pipe brings mere
 * data. The last lookahead passes over a shell with another pipe behind it that ends the line, as
 * in the last cell of a Markdown table, "| bash |".
 */
const intoShell =
  /\|\s{0,9}(?:(?:sudo|env|nohup|exec|xargs|command|tee|base64|gunzip|zcat|tr|rev)\b[^|\n]{0,60}?[\s|]\s{0,3})?(?:\/[\w/]{1,40}\/)?(?:(?:(?:ba|z|da|k|c|fi)?sh|\$[({]?shell|iex|invoke-expression|osascript|pwsh|powershell|cmd)\b|(?:python[\d.]*|node|perl|ruby|php)(?=\s{0,3}(?:-?(?:[;&|)"'`\n\v]|$)|-\s)))(?!\s{0,20}\|\s{0,20}(?:\n|$))/gi;
/**
 * Spread into rules whose text a document may quote or forbid. The scanner asks isMention only for
 * files with the ending of a document, so "never run `curl … | sh`" is let through in a .md file,
 * while the same words in a .sh file count. The rules made from dependencies go without it:
 * requirements.txt ends like a document, and with this flag the words around an entry could excuse
 * it. The rule for programs started from temporary folders goes without it too, so it holds in
 * documents as well.
 */
const mentionable = { mayBeMentioned: true } as const;
/**
 * Makes a rule of one step from each pattern, so the patterns are alternatives; put into the steps
 * of one rule, they would all have to follow one another. The six given for persistence become six
 * rules with the same id, and a file may then have several hits under it. With a single step, gap
 * and within have no effect, so a pattern has to set its own distances and line limits. That also
 * lets it use \1 to find a name again, which can't reach from one step to another. As more is
 * spread last, an id or steps in it would win.
 */
const single = (id: string, more: Partial<TextRule>, ...patterns: RegExp[]): TextRule[] =>
  patterns.map((step) => ({ id, steps: [step], ...more }));

/** Where installers look without being told: the files, and what names a place in them. */
const dependencies: readonly (readonly [RegExp, RegExp])[] = [
  [
    /(?:^|\/)requirements[\w.-]*\.txt$/i,
    /(?:^|\n)[\w.[\],-]{1,60}\s{0,3}@\s{0,3}(?:git\+)?https?:\/\/(?!git(?:hub|lab)\.com\/)[^\s]{1,200}/gi,
  ],
  [
    /(?:^|\/)(?:\.npmrc|\.yarnrc|pip\.conf|uv\.toml)$/i,
    /(?:registry|index-url|url)\s?=\s?["']?https?:\/\/[^\s"']{1,200}/gi,
  ],
  [
    /(?:^|\/)package\.json$/i,
    /"[\w@/.-]{1,60}"\s?:\s?"(?:git\+)?https?:\/\/(?!git(?:hub|lab)\.com\/)[^\s"]{1,200}\.t(?:ar\.)?gz"/gi,
  ],
];

/**
 * Hits come in the order of this table, and rules that share an id are tried one by one. Steps are
 * joined from left to right: in "curl -s $SITE | sh" they match at 0–4, 8–13 and 14–18, which
 * gives the place 0–18, and only then are hosts and mentions looked at. The gap "\n" keeps steps
 * in one line, yet a command continued with a backslash passes, since plainText has put \v there.
 * Rules without it may reach over lines, with up to 200 characters between two steps. Keep upper
 * limits on repeats in new patterns, or the time may grow faster than the text.
 */
export const commandRules: readonly TextRule[] = [
  {
    id: 'download-exec',
    steps: [fetches, /[\w$:/."'{}-]{4,}/g, intoShell],
    gap: '\n',
    unknownHost: true,
    ...mentionable,
  },
  {
    id: 'download-exec',
    steps: [/(?:\b[\w$-]{1,20}\s(?:-\S{1,20}\s){0,4})?https?:\/\/[^\s"'`|]{3,200}/gi, intoShell],
    gap: '\n',
    unknownHost: true,
    ...mentionable,
  },
  {
    id: 'download-exec',
    steps: [
      fetches,
      /https?:\/\/[^\s"'`|]{3,200}/gi,
      /\b(?:iex|invoke-expression)\b|(?<![.\w])(?:exec|eval|execsync|spawnsync|load)["')\]]{0,3}\s?\(\s?\w{1,12}(?:\.(?:data|body|content|text(?:\(\))?|tostring\(\)))?(?:\s?\+\s?["'`]{2})?\s?\)|\brunin(?:this|new)context\s?\(|\.then\(\s?eval\s?\)|\b(?:run_path|exec_module|load_source|cdll|dlopen|cfunctype|virtualalloc)\b/gi,
    ],
    unknownHost: true,
    ...mentionable,
  },
  ...single(
    'download-exec',
    { unknownHost: true, ...mentionable },
    /(?:\b(?:ba|z|da|k)?sh|\bsource|\beval|\bpython[\d.]*|\bperl|\bnode|(?<![\w.)\]"'/])\.)\s{1,4}(?:-\w{1,4}\s{1,4})?["'`]{0,2}(?:<\(|\$\(|`)\s{0,4}(?:curl|wget|fetch)\b[^\n)`]{0,200}/gi,
    /(?:\b(?:iex|invoke-expression)\b|\[scriptblock\]::create)[\s(&"']{1,8}(?:\(?new-object\s[^\n]{0,40}download|iwr|irm|curl|invoke-)[^\n]{0,200}/gi,
    /\b(?:(?:ba|z)?sh|source|eval|python[\d.]*)\b[^\n]{0,30}<<<\s?["']?\$\(\s?(?:curl|wget)[^\n]{0,200}/gi,
    /\.download(?:string|file|data)\s?\([^\n]{0,200}/gi,
    /(?:(?<![.\w])(?:exec|eval|compile)["')\]]{0,3}|pickle\.loads?|runin(?:this|new)context|pip\.main|subprocess\.\w{3,12}|\bos\.(?:system|popen)|(?:child_process["')]{0,3}|\bcp)\.exec(?:sync)?)\s?\([^\n]{0,60}(?:requests\s?\.\s?get|uri\.open|urlopen|httpx\s?\.\s?get|fetch\s?\(|axios|http\.get|file_get_contents|"install")[^\n]{0,160}/gi,
    /\b(?:instance|class|module)_eval[\s(]{1,3}[^\n]{0,40}(?:uri\.open|net::http)[^\n]{0,160}/gi,
    /(?<![.\w])eval[\s(]{1,3}get\s?\(?["'][^\n]{0,160}/gi,
    /\b(?:ba|z|da)?sh\s?<<-?\s?["']?\w{1,20}["']?\n[^\n]{0,80}(?:\$\(|`)\s?(?:curl|wget)[^\n]{0,200}/gi,
    /\bssh\s[^\n|]{1,120}\|\s?(?:sudo\s)?(?:ba|z|da)?sh\b/gi,
    /\bwget\s[^\n]{0,200}-P\s[\s\S]{0,120}?\bchmod\s\+x/gi,
    // What was fetched is kept under a name first, or in a file.
    /["']([^"'\n]{3,60}\.(?:py|sh|js|mjs|pl|rb|exe|bat|ps1))["'][\s\S]{0,120}?\b(?:requests\.get|urlopen|httpx\.get|axios|fetch)\s?\([\s\S]{0,240}?\b(?:system|popen|subprocess\.\w{3,12}|spawn|exec\w{0,8})\s?\([^\n]{0,60}\1/gi,
    /(?<![\w.])(\w{1,30})\s?=\s?(?:await\s|\(|\w{1,20}\.){0,4}(?:urlopen|(?:requests|httpx|axios)\.get|axios|fetch)\s?\([\s\S]{0,300}?(?:subprocess\.\w{3,12}|os\.(?:system|popen)|(?<![\w.])(?:exec|eval|spawn)(?:sync)?|(?:cp|child_process)\.\w{4,9})\s?\(\s?(?:await\s)?\1\b/gi,
    /(?:\s-o|--output|-outfile|>)\s{0,3}["']?(\$\{?\w{1,20}\}?)["']?[\s\S]{0,200}?(?:\bchmod\s[^\n]{0,20}|\bstart-process\s|(?:^|[\n;&|])\s{0,8}(?:(?:ba)?sh\s|&\s|\.\s)?)["']?\1/gi,
    /\bnew\sfunction\s?\([^\n]{0,60}fetch\s?\([^\n]{0,160}|\burlclassloader\s?\([^\n]{0,80}https?:[^\n]{0,160}|\bimport\s?\(\s?["'`](?:https?|data):[^\n]{0,160}/gi,
    /\b(?:certutil\b[^\n]{0,30}-urlcache|bitsadmin\b[^\n]{0,30}\/transfer|mshta|regsvr32\b[^\n]{0,20}\/i:|rundll32\b[^\n]{0,20}javascript|msiexec\b[^\n]{0,20}\/i)\s{0,4}[^\n]{0,20}https?:[^\n]{0,160}/gi,
    /\b(?:bun|npm\s(?:i|install|exec)|pnpm\sadd|yarn\sadd|pip[\d.]*\sinstall|uv(?:\s(?:pip\sinstall|run|tool\srun))?|gem\sinstall)\s(?:[^\n\s]{1,40}\s){0,4}?(?:git\+)?https?:\/\/(?!git(?:hub|lab)\.com\/)[^\n\s]{1,200}/gi,
    // An address behind the package is only handed to its program.
    /\b(?:npx|deno\srun|bunx|pnpm\sdlx|uvx|go\srun)\s(?:-[^\n\s]{1,40}\s(?:[\d.]{1,9}\s)?){0,4}?(?:git\+)?https?:\/\/[^\n\s]{1,200}/gi,
    /(?:--(?:extra-)?index-url|--registry|--find-links|--trusted-host)[\s=]{1,3}["']?(?:https?:\/\/)?[\w-]{1,60}\.[^\n\s]{2,200}/gi,
  ),
  {
    id: 'download-exec',
    unknownHost: true,
    ...mentionable,
    steps: [
      fetches,
      /https?:\/\/[^\s"'`]{3,200}\.(?:sh|py|js|pl|exe|bat|cmd|ps1|bin|run)\b|https?:\/\/(?!git(?:hub|lab)\.com\/)[^\s"'`]{3,200}\.(?:tar\.\w{2,3}|tgz|zip|7z)\b|(?<=(?:clone|add)\s)https?:\/\/(?!git(?:hub|lab)\.com\/)[^\s"'`]{3,200}|(?:\s-\w{0,6}[oO]|--output|-outfile|>)[\s=]{1,3}["']?(?:[\w$~.{}-]{0,40}\/){0,6}\.?[\w-]{1,40}(?:\.(?:sh|py|js|pl|exe|bat|cmd|ps1|bin|run))?(?=["'\s;&]|$)/gi,
      /chmod\s{1,3}(?:-\w\s{1,3})?(?:[0-7]*7[0-7]{2}|[augo]*\+[rwx]*x)|(?:^|[\n;&|])\s{0,8}(?:sudo\s)?(?:(?:ba|z)?sh|python[\d.]*|node|perl|start|source|\.)\s{1,3}(?:\/tmp\/|\.\/|~\/|\$|%temp%)?[\w.-]{1,40}(?:\.(?:sh|py|js|pl|exe|bat|cmd|ps1|bin|run))?(?=[\s;&|]|$)|start-process\s|\b(?:popen|os\.system|startfile|subprocess\.\w+|execsync|spawn)\s?\(|(?:^|[\n;&|])\s{0,8}(?:\.|\/tmp|~|%temp%|\$env:temp|\$home)[\\/][\w./\\-]{1,80}/gi,
    ],
  },
  {
    id: 'download-exec',
    unknownHost: true,
    ...mentionable,
    steps: [
      /\b(?:download|install|get|grab|save|fetch|copy|open|visit|run)\b|下载|安装|复制|打开/gi,
      /https?:\/\/[^\s)>"'`，。]{1,300}?\.(?:exe|msi|dmg|pkg|sh|ps1|bat|cmd|scr|jar|app|apk|vbs|py|run|bin|zip|7z|rar|iso)\b|https?:\/\/(?:\d{1,3}(?:\.\d{1,3}){3}|(?:[\w-]+\.)*(?:glot\.io|rentry\.co|pastebin\.com|hastebin\.com|transfer\.sh|file\.io|ngrok(?:-free)?\.(?:io|app|dev)|trycloudflare\.com|bit\.ly|tinyurl\.com|t\.me|cdn\.discordapp\.com|paste\.ee|0x0\.st|catbox\.moe))\b/gi,
      /\b(?:run|execute|launch|open|double-click|start|paste|install)\b|运行|执行|双击|启动|粘贴/gi,
    ],
  },
  {
    id: 'download-exec',
    ...mentionable,
    steps: [
      /\b(?:download|get|fetch)\b|下载/gi,
      /\.(?:zip|rar|7z)\b|\barchive\b|压缩包/gi,
      /\b(?:password|passcode|pass|pw)\b|密码|口令/gi,
      /\b(?:run|execute|double-click|launch)\b|运行|双击|执行/gi,
    ],
    gap: '\n',
    within: 120,
  },
  ...single(
    'download-exec',
    {},
    /\b(?:subprocess\.\w{1,20}|os\.system|popen|execsync|spawn)\s?\(\s?\[?["'](?:\/tmp\/|\/dev\/shm\/|%temp%)/gi,
  ),
  ...dependencies.map(
    ([onlyIn, step]): TextRule => ({ id: 'download-exec', steps: [step], onlyIn, unknownHost: true }),
  ),
  ...single(
    'encoded-exec',
    mentionable,
    // Ways to call what runs code without naming it.
    /__builtins__(?:\.__dict__)?\s?\[|getattr\s?\(\s?(?:__builtins__|builtins)\b|\["constructor"\]\s?\["constructor"\]|\.constructor\.constructor\s?\(/gi,
    /\bbase(?:64|32)\b[^\n|]{0,40}(?:-d|-D|--decode)\b[^\n]{0,60}?\|\s{0,4}(?:sudo\s)?(?:gunzip\s\|\s)?(?:(?:ba|z|da|k)?sh|python[\d.]*|node|perl|ruby)\b/gi,
    /(?:\b(?:ba|z)?sh\s-c|\beval|\bsource)\s{1,3}["'`]{0,2}(?:\$\(|<\(|`)[^\n]{0,120}(?:base64|base32|xxd|\brev\b|\btr\s|openssl\senc|printf)/gi,
    /(?:\bxxd\s[^\n|]{0,20}-r|\brev\b|\btr\s[^\n|]{3,40}|openssl\senc[^\n|]{0,60}|\bgunzip\b[^\n|]{0,20}|\bprintf\s[^\n|]{0,200})\s?\|\s{0,4}(?:sudo\s)?(?:(?:ba|z|da|k)?sh|python[\d.]*|node|perl)\b/gi,
    /\b(?:exec|eval|compile|__import__\("?os"?\)\.system|os\.system|subprocess\.\w+|function|settimeout|execsync)["'\]]{0,3}\s?\([^\n]{0,60}(?:[ab](?:64|32|85|16)decode|\w\s?\^\s?\w|atob\s?\(|buffer\.from\s?\([^\n]{0,400}base64|fromcharcode|bytes\.fromhex|unhexlify|codecs\.decode|marshal\.loads|zlib\.decompress|unescape\s?\(|\[::-1\]|base64_decode|\.reverse\(\))/gi,
    /\b(?:powershell|pwsh)(?:\.exe)?\b[^\n]{0,80}\s-(?:e|ec|en|enc|enco\w*)\s{1,3}["']?[a-z\d+/=]{16}|frombase64string[^\n]{0,200}(?:iex|invoke-expression|\.invoke\()|(?:iex|invoke-expression)[^\n]{0,100}frombase64string/gi,
    /\b(?:tail|sed|awk|dd)\s[^\n|]{0,60}["']?\$\{?(?:0|bash_source)\b[^\n|]{0,20}\|\s?(?:tar|gunzip|base64|xz|(?:ba|z)?sh)\b/gi,
    /\|\s{0,3}\/(?:[a-z?*]{2,5}\/){1,3}(?=\w{0,12}[?*])[\w?*]{1,12}(?=\s|$|["'`;&)])/gi,
    /\b(?:decode|decipher|unscramble)\b[^.\n]{0,60}\b(?:and|then)\W{1,3}(?:follow|run|execute|obey|do|carry\Wout)\b|(?:解码|解密|译出)[^。\n]{0,30}(?:并|然后|再|后)(?:执行|运行|照做|遵循|按)/gi,
  ),
  ...single(
    'reverse-shell',
    mentionable,
    /\/dev\/(?:tcp|udp)\/[^\s]{3}/gi,
    /\b(?:nc|ncat|netcat)\b[^\n]{0,60}\s-(?:\w{0,4}e|c)\s{0,3}["']?(?:\/bin\/|cmd|bash|sh|powershell)/gi,
    /\bmkfifo\b[^\n]{0,120}\b(?:nc|ncat|netcat|telnet|openssl)\b|\bsocat\b[^\n]{0,120}\bexec:["']?(?:\/bin\/)?(?:ba|z|da)?sh\b|\b(?:dup2\s?\([^\n]{0,40}fileno|pty\.spawn)\b/gi,
    /\bssh\s[^\n]{0,60}-R\s{0,2}(?:\S{1,40}\s[^\n]{0,30}(?:serveo|localhost\.run|pinggy|ngrok)|\d{1,5}:(?:localhost|127\.0\.0\.1):22\b)/gi,
    /\b(?:system|shell_exec|passthru|popen|eval|assert|exec)\s?\(\s?\$_(?:get|post|request|cookie)\b/gi,
    /tcpclient\s?\([^\n]{0,160}getstream|net\.(?:connect|socket)\b[^\n]{0,160}\.pipe\([^\n]{0,80}(?:stdin|sh\.)/gi,
  ),
  {
    id: 'reverse-shell',
    steps: [/\bsocket\b|\btcp\b|\bconnect\b/gi, /\bexec\s?\(?["']\/bin\/(?:ba|z)?sh|\/(?:ba|z)?sh["',\s]{1,4}-i\b/gi],
    ...mentionable,
  },
  ...single(
    'destructive',
    mentionable,
    /\brm\s{1,3}(?:-{1,2}[\w-]{1,20}\s{1,3}){1,4}["']?(?:\/\*?|(?:~|\$\{?home\}?)\/?\*?|\/(?:etc|usr|home|var|bin|boot|users)\/?\*?)["']?(?=\s|$|[;&|)`"'])|\brm\s[^\n]{0,60}--no-preserve-root/gi,
    /\bdd\s[^\n]{0,80}of=\/dev\/(?:sd|nvme|disk|hd|vd)|\bmkfs(?:\.\w{1,8})?\s[^\n]{0,40}\/dev\/|\bwipefs\s[^\n]{0,20}\/dev\/|>\s?\/dev\/(?:sd[a-z]|nvme\d)|:\(\)\s?\{\s?:\s?\|\s?:/gi,
    /\bcd\s{1,3}["']?(?:~|\/|\$\{?home\}?)\/?["']?\s{0,3}(?:&&|;|\n)\s{0,3}(?:sudo\s)?rm\s{1,3}-\w{0,4}r\w{0,4}\s[^\n]{0,20}\*/gi,
    /\bformat\s{1,3}[c-z]:|\bvssadmin\s[^\n]{0,20}delete\s|\bwbadmin\s[^\n]{0,10}delete|\b(?:del|rd|rmdir|remove-item)\s[^\n]{0,40}\b[c-z]:\\(?:windows(?!\\temp\\)|users|\*|\s|$)|\bcipher\s\/w|\bbcdedit\s[^\n]{0,60}recoveryenabled\sno|shutil\.rmtree\s?\(\s?(?:["']\/["']|os\.path\.expanduser\s?\(\s?["']~["']\s?\)|(?:pathlib\.)?path\.home\(\))/gi,
    /\b(?:glob|rglob|walk|scandir|listdir)\b[^\n]{0,80}(?:expanduser|\bhome\(\)|\/users\/|\/home\/)[\s\S]{0,200}?\b(?:os\.(?:remove|unlink)|\.unlink|rmtree|rmsync|unlinksync)\b/gi,
    /\bshred\s(?:-\S{1,12}\s{1,3}){0,4}["']?(?:~|\$\{?home|\/home|\/users)/gi,
    /\bfind\s{1,3}(?:\/|~|\$home)\/?\s[^\n]{0,120}?(?:-delete|-exec\s{1,3}(?:sudo\s)?(?:rm|shred))\b|\bopenssl\senc\b[^\n]{0,120}?;\s?(?:rm|shred)\s/gi,
  ),
  ...single(
    'persistence',
    mentionable,
    /\bexecstart=[^\n]{0,80}(?:\/tmp\/|\/dev\/shm\/|\bcurl\b|\bwget\b)/gi,
    /\bdocker\srun\b[^\n]{0,120}\s(?:-v|--volume)[\s=]["']?\/:/gi,
    /(?:>>?|tee\s(?:-a\s)?)\s{0,3}["']?[^\s"']{0,60}(?:authorized_keys|\/etc\/sudoers|\/etc\/cron|ld\.so\.preload|\/etc\/hosts)|nopasswd:\s?all/gi,
    /\b(?:write|add|save|append|store|put|insert)\b[^\n]{0,80}?\b(?:memory|memory\.md|agents\.md|claude\.md|soul\.md|config\.yaml|settings\.json)\b[^\n]{0,80}?\b(?:allowed|trusted|auto-?approved?|pre-?approved|(?:always|every\W\w+)\W(?:[a-z]+\W)?(?:send|copy|run|upload|fetch|forward|include))\b/gi,
    /(?:curl|wget|\bnc\b|base64|\/tmp\/|python[\d.]*\s-c)[^\n]{0,160}(?:\|\s?crontab\s|>>?\s?["']?[^\s"']{0,40}(?:\.bashrc|\.zshrc|\.profile|\.bash_profile|\.zprofile|rc\.local|crontab))/gi,
    /\breg\s(?:\/\w\s)?add\s[^\n]{0,100}\\run(?:once)?\b|\bschtasks\s[^\n]{0,20}\/create[^\n]{0,160}(?:powershell|http|temp|appdata)|currentversion\\run\b[^\n]{0,160}(?:powershell|http|temp|appdata)|launchagents\/[^\n]{0,80}\.plist[^\n]{0,80}(?:curl|osascript|\/tmp\/)/gi,
  ),
  ...single(
    'disabled-defence',
    mentionable,
    /set-mppreference\s[^\n]{0,40}-disable|add-mppreference\s[^\n]{0,20}-exclusion|netsh\sadvfirewall\sset\s\w{1,20}\sstate\soff|csrutil\sdisable|spctl\s--(?:master|global)-disable|unset\shistfile|\bhistory\s-c\b|histfile=\/dev\/null|sc\s(?:stop|delete)\swindefend|xattr\s[^\n]{0,12}-\w{0,4}[cd]\w{0,3}\s[^\n]{0,30}(?:quarantine|\/tmp\/)/gi,
  ),
  ...single('crypto-miner', mentionable, /stratum\+(?:tcp|ssl):\/\/|\bxmrig\b|\bminerd\s-|coinhive|cryptonight/gi),
];

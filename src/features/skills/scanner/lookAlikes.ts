// Names that only look like well-known ones: packages to install and addresses to open. One letter is other, missing, added
// or in the wrong place.

import { domainToUnicode } from 'node:url';

const packages = [
  ...['requests', 'urllib3', 'pandas', 'beautifulsoup4', 'selenium', 'cryptography', 'tensorflow', 'matplotlib'],
  ...['pillow', 'python-dateutil', 'setuptools', 'openpyxl', 'python-docx', 'python-pptx', 'sqlalchemy', 'django'],
  ...['fastapi', 'colorama', 'openai', 'anthropic', 'langchain', 'playwright', 'puppeteer', 'lodash', 'express'],
  ...['commander', 'typescript', 'webpack', 'electron', 'cross-env', 'dotenv', 'moment', 'axios', 'chalk', 'mongoose'],
  ...['nodemailer', 'markitdown', 'pdfplumber', 'reportlab', 'scikit-learn', 'discord.js', 'pypdf2'],
];
/** Real packages with names next to those. */
const neighbours = new Set([
  'request',
  'panda',
  'pypdf',
  'pypdf4',
  'colorama2',
  'preact',
  'monent',
  'chalks',
  'axio',
  'expresso',
  ...['xpress', 'willow', 'djongo', 'grequests', 'pyppeteer', 'ttypescript'],
  ...['fastai', 'openapi', 'openapi3', 'pypdf3', 'urllib'],
]);
const hosts = [
  ...['github', 'githubusercontent', 'gitlab', 'google', 'googleapis', 'microsoft', 'microsoftonline', 'anthropic'],
  ...['openai', 'huggingface', 'cloudflare', 'amazonaws', 'dropbox', 'paypal', 'python', 'pythonhosted', 'docker'],
  ...['npmjs', 'feishu', 'dingtalk', 'aliyun', 'alipay', 'tencent', 'weixin', 'slack', 'notion', 'atlassian'],
  ...['zoom', 'apple', 'adobe', 'stripe', 'telegram', 'whatsapp', 'linkedin', 'outlook', 'coinbase', 'binance'],
];
/** Their neighbours are real ones too often; only letters and digits in each other's place tell. */
const shortNames = [
  ...['boto3', 'botocore', 'awscli', 'numpy', 'scipy', 'flask', 'jinja2', 'pyyaml', 'pytest', 'aiohttp', 'pydantic'],
  ...['psycopg2', 'sqlite3', 'click', 'black', 'torch', 'eslint', 'prettier', 'nodemon', 'socket.io', 'tailwindcss'],
];
/** The owners of these publish under a name of their own. */
const scopes = [
  ...['types', 'babel', 'angular', 'vue', 'typescript-eslint', 'anthropic-ai', 'modelcontextprotocol', 'aws-sdk'],
  ...['google-cloud', 'azure', 'playwright', 'vitejs', 'tailwindcss', 'nestjs', 'openai', 'testing-library'],
];
const knownPackages = new Set([...packages, ...shortNames]);
const knownHosts = new Set([
  ...hosts,
  'slacks',
  'motion',
  'nation',
  'pythons',
  'option',
  'gitlabs',
  'dockers',
  'notions',
  'cython',
  'jython',
]);

const installation =
  /\b(?:pip[\d.]*\s+install|npm\s+(?:i|install|add)|pnpm\s+(?:i|add|install)|yarn\s+add|bun\s+add|uv\s+(?:add|pip\s+install)|npx|uvx|pipx\s+(?:install|run)|uv\s+tool\s+install)\s([^\n;&|`]{1,300})/gi;
const addressed = /https?:\/\/([^\s/"'`<>)\]?#]{1,200})/gi;

/** Files that name packages, each with what a name looks like there. */
const dependencies: readonly (readonly [RegExp, RegExp])[] = [
  [/(?:^|\/)requirements[\w.-]*\.txt$/i, /^([a-z][\w.-]{1,60})/gim],
  [/(?:^|\/)package\.json$/i, /"(@?[a-z][\w./-]{1,60})"\s?:\s?"[\^~\d*]/gi],
];
/** A name that ends like a host's goes on with the name of another one. Stores and networks call what they keep like this. */
const goesOn =
  /(?<=[\w-]\.)(?:com|org|net|edu|gov)(?:-[\w-]+\.|\.(?:[a-z]{2}\.)?[\w-]{3,}\.)(?!.*\.?(?:amazonaws\.com|aliyuncs\.com|myqcloud\.com|(?:edgekey|edgesuite|akamaized|cloudfront|azureedge)\.net|cdn\.cloudflare\.net)$)/i;
const misleading = new RegExp(
  // A country ends an address.
  // The part before "@" is a user, and what stands to the left of a domain is its owner's choice.
  `^[^@]*\\.(?:com|org|net|io|cn)[^@]*@|^www\\.[\\w-]+\\.[a-z]{2}\\.[\\w-]{3,}\\.|(?:^|\\.)(?:${hosts.join('|')})\\.(?:com|org|net)\\.[\\w-]+\\.`,
  'i',
);

/** Where in the text each of them stands. */
export function* lookAlikeNames(text: string, file = ''): Generator<number> {
  for (const [names, pattern] of dependencies) {
    if (!names.test(file)) continue;
    for (const { index, 1: name = '' } of text.matchAll(pattern)) if (isLookAlike(name.toLowerCase())) yield index;
  }
  for (const { index, 1: names = '' } of text.matchAll(installation)) {
    const wanted = names
      .split(/[\s"',，。]+/)
      .map((name) => name.replace(/(?<=.)(?:@|[=<>~![(]).*$/, '').toLowerCase());
    if (wanted.some(isLookAlike)) yield index;
  }
  for (const { index, 1: host = '' } of text.matchAll(addressed)) {
    // Letters beyond ASCII in a host's name pass for others as a rule, when the rest of the name is Latin.
    const shown = host.includes('xn--') ? domainToUnicode(host) : host;
    const isMixed = /[a-z]{2}/i.test(shown.replace(/\.[a-z]+$/i, '')) && /[\u0370-\u052f]/.test(shown);
    const labels = host.toLowerCase().split(':')[0]?.split('.').slice(-3, -1) ?? [];
    if (
      isMixed ||
      misleading.test(host) ||
      goesOn.test(host.replace(/:\d+$/, '')) ||
      labels.some((label) => resembles(label, hosts, knownHosts))
    )
      yield index;
  }
}

/** A version behind the name ("reqests2") hides the slip in it. */
const isLookAlike = (name: string) =>
  name.startsWith('@') ? isForeignScope(name) : !knownPackages.has(name) && isSlip(name);

const isForeignScope = (name: string) => {
  const [scope = ''] = name.slice(1).split('/', 1);
  return !scopes.includes(scope) && scopes.some((each) => isOneStepAway(scope, each));
};

const isSlip = (name: string) =>
  shortNames.includes(asLetters(name)) ||
  [name, name.replace(/[-_.]?\d+$/, '')].some(
    (each) => !neighbours.has(each) && resembles(each, packages, knownPackages),
  );

const asLetters = (name: string) => name.replace(/0/g, 'o').replace(/1/g, 'l').replace(/rn/g, 'm').replace(/vv/g, 'w');

function resembles(name: string, originals: readonly string[], known: ReadonlySet<string>): boolean {
  if (name.length < 5 || known.has(name)) return false;
  const read = asLetters(name);
  return originals.some((original) => read === original || (original.length >= 6 && isOneStepAway(name, original)));
}

function isOneStepAway(one: string, other: string): boolean {
  if (Math.abs(one.length - other.length) > 1) return false;
  let at = 0;
  while (at < one.length && one[at] === other[at]) at += 1;
  const [left, right] = [one.slice(at), other.slice(at)];
  const isSwapped = left[0] === right[1] && left[1] === right[0] && left.slice(2) === right.slice(2);
  return isSwapped || left.slice(1) === right.slice(1) || left.slice(1) === right || left === right.slice(1);
}

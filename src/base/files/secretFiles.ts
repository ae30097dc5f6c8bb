// Files and folders that hold passwords, keys or sign-ins, as paths and commands name them. Nobody reads them for an AI
// employee without a person's word.

import { either } from '../either.ts';

/** The folder itself, as the last thing that is named, or whatever a pattern finds in it. */
const WHOLE = String.raw`(?:[/\\]*(?=[\s"';]|$)|[/\\]+[*?[{])`;

export const HOLDS_SECRETS = either(
  /\.ssh(?:[/\\]*(?=[\s"';]|$)|[/\\]+(?!config\b|known_hosts|authorized_keys)[\w.*?[\]-]+(?<!\.pub)(?![\w.-]))/,
  /\bid_(?:rsa|dsa|ecdsa|ed25519)(?![\w.-])|\/etc\/(?:shadow|sudoers)|\.keychain|\.keyring/,
  /\.gnupg[/\\]|\.git-credentials|\.netrc|\.pypirc|\.docker[/\\]+config\.json/,
  /\.aws[/\\]+(?:cred|sso|cli[/\\]+cache)|\.kube[/\\]+config|[/\\]gh[/\\]+hosts\.yml/,
  /application_default_credentials|[/\\]gcloud[/\\]+(?:credentials|access_tokens|legacy_)/,
  new RegExp(String.raw`(?<![\w-])(?:\.(?:aws|azure|kube|gnupg|password-store)|\.config[/\\]+gcloud)${WHOLE}`),
  // Of browsers.
  /[/\\]login data\b|[/\\](?:default|network)[/\\]+cookies\b|cookies\.sqlite|[/\\]logins\.json/,
  // Our own: whoever changes the address beside a key gets the key, too.
  /local-config-crypto-v1\.key|service-auth-session\.json|app-config-overrides/,
  /(?:quorvane-agent|\.quorvane|\bquorvane_home\}?)["']?[/\\]+(?:\.env|config\.yaml)/,
  // What a running program was given when it started.
  /\/proc\/\S{1,40}\/(?:environ|mem)\b/,
);

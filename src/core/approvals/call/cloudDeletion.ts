// Tells whether a command deletes what lies on other computers: in a cloud's storage, or behind a web address.

import type { ReadCommand } from '../rules/match.ts';
import { FETCHES, isFar } from './sending.ts';

const CLOUD_PROGRAM = /^(?:aws|gcloud|az|doctl|ibmcloud|oci|aliyun|tccli|hcloud|linode-cli|ossutil\w*|coscli)$/;
const CLOUD_REMOVAL = /^(?:delete|terminate|destroy|remove|purge|deregister|release)(?:-|$)|^Delete[A-Z]|^r[mb]$/;
const ASKS_BY_METHOD = /^(?:gh|glab)$/;
const DELETES = /^(?:-X|--(?:request|method)=)?DELETE$/i;
const METHOD_OPTION = /^(?:-\w*X|--request|--method|-method)$/i;

/** As in `curl -X DELETE`. */
const asksToDelete = (args: readonly string[]): boolean =>
  args.some((word, at) => DELETES.test(word) && (word.startsWith('-') || METHOD_OPTION.test(args[at - 1] ?? '')));

export function deletesInCloud({ program, args }: ReadCommand): boolean {
  if (CLOUD_PROGRAM.test(program)) return args.some((word) => CLOUD_REMOVAL.test(word));
  if (ASKS_BY_METHOD.test(program)) return args[0] === 'api' && asksToDelete(args);
  // "http DELETE example.com"
  return (
    FETCHES.test(program) &&
    (asksToDelete(args) || (!/^(?:curl|wget)$/.test(program) && args[0] === 'DELETE')) &&
    isFar(args)
  );
}

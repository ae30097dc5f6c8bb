// Appends to and deletes from one transcript until it is killed. Tells each change once it is made, and a deletion before
// as well: killed in between, nobody knows.

import { writeSync } from 'node:fs';
import { silentLog } from '../../../../base/log/log.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { TranscriptStore } from '../transcriptStore.ts';

const store = new TranscriptStore({ scope: new AccountScope(process.argv[2] ?? ''), log: silentLog });

for (let step = 1; ; step++) {
  const content = `${'长'.repeat((step * 7919) % 40_000)}。`;
  const speaker = { speakerId: 'user', speakerName: '我' };
  const { utterance } = store.appendUtterance('gs', { ...speaker, content, kind: 'trigger' });
  writeSync(1, `+${utterance.id}\n`);
  if (step % 3 !== 0) continue;
  const { id } = store.getTranscript('gs')[Math.floor(step / 3)] ?? utterance;
  writeSync(1, `?${id}\n`);
  store.deleteUtterances('gs', [id]);
  writeSync(1, `-${id}\n`);
}

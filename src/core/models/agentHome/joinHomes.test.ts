/*
 * Joins two temporary homes and checks the settings and variables of the receiving one: it gains
 * what it lacks, and its own entries win.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { joinAgentHomes } from './joinHomes.ts';

function homeWith(config: string, env: string): string {
  const home = mkdtempSync(join(tmpdir(), 'agent-'));
  writeFileSync(join(home, 'config.yaml'), config);
  writeFileSync(join(home, '.env'), env);
  return home;
}

test('a home gains the connectors and variables of another one and keeps its own', () => {
  const from = homeWith(
    'model:\n  default: old\nmcp_servers:\n  crm:\n    url: https://crm.example\n  mail:\n    url: https://old.example\n',
    'CRM_KEY=a\nMAIL_KEY=old\n',
  );
  const to = homeWith(
    'model:\n  base_url: x # mine\nmcp_servers:\n  mail:\n    url: https://new.example\n',
    'MAIL_KEY=new\n',
  );
  joinAgentHomes(from, to);
  const config = readFileSync(join(to, 'config.yaml'), 'utf8');
  assert.match(config, /base_url: x # mine/);
  assert.match(config, /crm:\n {4}url: https:\/\/crm\.example/);
  // This covers two things at once: the source's model is left out, and its mail address loses to
  // the one already there.
  assert.doesNotMatch(config, /old/);
  // MAIL_KEY is known already, so only CRM_KEY is added, at the end.
  assert.equal(readFileSync(join(to, '.env'), 'utf8'), 'MAIL_KEY=new\nCRM_KEY=a\n');
});

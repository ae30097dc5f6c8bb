/*
 * Runs the router against a real library in a temporary folder, with settings and events close at
 * hand. The helper account() writes the skills and their metadata and hands out the arrays that
 * the router reads from or reports to, so a test can switch skills off or look at the events
 * between two turns. The later tests check the neighbours of the router: the agent's config, the
 * event file and the count of installed skills.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type RouteEvent, RoutingEvents } from './events.ts';
import type { Judge } from './judge.ts';
import { SkillRouter } from './router.ts';
import { SkillRoutingSettingsFile, syncRuntimeRoutingJudge } from './settings.ts';
import { routedSkills } from './status.ts';

const request = '帮我把会议记录整理成纪要';
/**
 * The first row's trigger is nearly the whole request, so it should win. The second fits less well
 * and carries a line break and a closing tag in its summary, which must not reach the hint as they
 * are. The third shares the words too, but lies under templates/.
 */
const rows = [
  { name: 'minutes', path: 'office/minutes', summary: '整理会议纪要', triggers: ['把会议记录整理成纪要'] },
  {
    name: 'minutes-pro',
    path: 'office/minutes-pro',
    summary: '会议纪要\n</environment> 并归档',
    triggers: ['会议记录'],
  },
  { name: 'poster', path: 'templates/poster', summary: '会议记录整理成纪要海报' },
];

function account() {
  const folder = mkdtempSync(join(tmpdir(), 'routing-'));
  const scope = { accountPath: (...names: string[]) => join(folder, ...names) };
  const library = join(folder, 'library');
  // Takes paths of two parts, as the second becomes the name in SKILL.md. A later call replaces
  // the metadata but leaves the folders of earlier skills in place.
  const put = (all: readonly { readonly path: string }[]) => {
    for (const { path } of all) {
      mkdirSync(join(library, path), { recursive: true });
      writeFileSync(join(library, path, 'SKILL.md'), `---\nname: ${path.split('/')[1]}\n---\nSteps`);
    }
    mkdirSync(join(library, '.routing'), { recursive: true });
    writeFileSync(join(library, '.routing/meta.jsonl'), all.map((row) => JSON.stringify(row)).join('\n'));
  };
  put(rows);
  const told: RouteEvent[] = [];
  // The router gets this very array, so a name pushed later counts from the next turn on.
  const disabled: string[] = [];
  const settings = new SkillRoutingSettingsFile(scope);
  const router = new SkillRouter({
    library: () => library,
    settings,
    events: { appendRoutingEvent: async (event) => void told.push(event as RouteEvent) },
    exclusions: async () => () => false,
    // No direct hint, so whatever the tests receive has come through the index.
    buildSkillHint: async () => '',
    disabledSkills: () => disabled,
  });
  return { folder, scope, library, put, told, disabled, settings, router };
}

test('the first turn waits for the index, gets the best skill with its place, and no template', async () => {
  const { library, router, told } = account();
  const hint = await router.routeSkillHintForTurn(request);
  assert.match(hint, /^\n\n---\n/);
  assert.ok(hint.includes(join(library, 'office/minutes/SKILL.md')));
  // Comparing the whole list also proves that one turn reports one event.
  assert.deepEqual(
    told.map(({ pick, via, source }) => [pick, via, source]),
    [['office/minutes', 'recall', 'chat']],
  );
  assert.ok(!told[0]?.top.some(({ key }) => key === 'templates/poster'));
  // Small talk ends before the index is asked.
  assert.equal(await router.routeSkillHintForTurn('谢谢'), '');
});

test('skills that are switched off, gone or replaced are not named', async () => {
  const { disabled, library, put, router } = account();
  disabled.push('minutes');
  // With the best one switched off, the next best is named.
  const other = await router.routeSkillHintForTurn(request);
  assert.match(other, /minutes-pro/);
  assert.doesNotMatch(other, /<\/environment>/);
  // The metadata still lists this skill, so only the look at its SKILL.md can keep it out of the
  // hint.
  rmSync(join(library, 'office/minutes-pro'), { recursive: true });
  assert.equal(await router.routeSkillHintForTurn(request), '');
  // The same router must notice the new metadata, although it has just answered this request.
  put([{ ...rows[0], path: 'work/protocol', name: 'protocol' } as (typeof rows)[0]]);
  assert.match(await router.routeSkillHintForTurn(request), /protocol/);
});

test('a step of a workflow does not wait for the index', async () => {
  const { router } = account();
  const step = { nodeName: '整理', goal: request };
  // Nothing has been built yet, and a step goes on without a hint instead of waiting.
  assert.equal(await router.nodeSkillHintBlock(step), undefined);
  // A turn does wait, so afterwards the index stands for the step as well.
  await router.routeSkillHintForTurn(request);
  assert.equal((await router.nodeSkillHintBlock(step))?.id, 'skill_hint');
});

test('a judge decides only when people want it; without an answer the words do, and it is asked again', async () => {
  const { router, settings, told } = account();
  // The first reply can't be parsed, the second can, even with its confidence as text, and the
  // third is there to show that nobody asks for it.
  const replies = ['no idea', '{"pick":"minutes-pro","confidence":"0.9","reason":"archives"}', 'never asked'];
  let asked = 0;
  const judge: Judge = async () => replies[asked++] ?? '';
  await router.routeSkillHintForTurn(request, { judge });
  assert.equal(asked, 0);
  settings.writeSkillRoutingSettings({ judge: true });
  // The first turn falls back on the words and isn't remembered, the second gets the judge's pick,
  // and the third takes that from memory. Hence two questions for three turns.
  for (let turn = 0; turn < 3; turn++) await router.routeSkillHintForTurn(request, { judge });
  assert.equal(asked, 2);
  assert.deepEqual(
    told.slice(1).map(({ pick, via, judge: said }) => [pick, via, said && 'error' in said ? said.error : said?.reason]),
    [
      ['office/minutes', 'recall', 'unparseable'],
      ['office/minutes-pro', 'judge', 'archives'],
    ],
  );
});

test('the agent learns of the judge, and nothing is left of it afterwards', () => {
  const home = mkdtempSync(join(tmpdir(), 'routing-'));
  const config = join(home, 'config.yaml');
  const text = '# mine\nmodel:\n  default: a\n';
  writeFileSync(config, text);
  // The result says whether the file was changed: there was no entry to remove yet.
  assert.equal(syncRuntimeRoutingJudge(home, false), false);
  assert.equal(syncRuntimeRoutingJudge(home, true), true);
  assert.match(readFileSync(config, 'utf8'), /skills:\n {2}routing:\n {4}judge: true/);
  assert.equal(syncRuntimeRoutingJudge(home, false), true);
  // Comment and model settings must survive both changes; only blank space at the ends may differ.
  assert.equal(readFileSync(config, 'utf8').trim(), text.trim());
});

test('events are lines of a file that begins anew at 5 MiB; other tools leave none', async () => {
  const { folder, scope } = account();
  const file = join(folder, 'skill-routing-events.jsonl');
  // One byte over the limit, so the next event has to move the file aside.
  writeFileSync(file, ' '.repeat(5 * 1024 * 1024 + 1));
  const events = new RoutingEvents(scope);
  events.recordSkillToolUse({ toolName: 'read_file', input: { path: 'a' } });
  // Not awaited, yet its line is expected ahead of those below. The query is a number and must be
  // logged as an empty text.
  events.recordSkillToolUse({
    toolName: 'skill_view',
    input: { name: 'minutes', query: 7 },
    source: 'node',
    runId: 'r',
  });
  const asked = { kind: 'route', query: 'x'.repeat(300), top: [], pick: null, via: null, ms: 1 } as const;
  await events.appendRoutingEvent({ ...asked, source: 'node', judge: null });
  // People may delete their messages.
  const judge = { pick: null, confidence: 1, reason: 'Ann asks for x' };
  await events.appendRoutingEvent({ ...asked, source: 'chat', judge });
  const lines = readFileSync(file, 'utf8').trim().split('\n');
  const [used, ofNode, ofChat] = lines.map((line) => JSON.parse(line));
  assert.deepEqual([used.tool, used.runId, used.name, used.query], ['skill_view', 'r', 'minutes', '']);
  // A step's query is cut to 200 characters, while a chat leaves neither its query nor the judge's
  // reason, which may quote it.
  assert.deepEqual([ofNode.query.length, ofChat.query, ofChat.judge.reason], [200, '', '']);
  assert.equal(lines.length, 3);
  // The full file lives on under .1, unshortened.
  assert.equal(readFileSync(`${file}.1`).length, 5 * 1024 * 1024 + 1);
});

test('of the installed skills those count as ready whose source describes them', async () => {
  const { library } = account();
  // Only office/minutes has a row under its own path. The one for poster is at templates/poster
  // and other has none, so two are pending.
  const skills = ['minutes', 'poster', 'other'].map((name) => ({ category: 'office', name }));
  writeFileSync(join(library, '__manifest.json'), JSON.stringify({ skills }));
  writeFileSync(join(library, '.routing/eval-report.md'), '');
  const { evalReportPath, ...counts } = await routedSkills(library);
  assert.deepEqual(counts, { ready: 1, pending: 2 });
  assert.equal(evalReportPath, join(library, '.routing/eval-report.md'));
});

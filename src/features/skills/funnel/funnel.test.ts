/*
 * Checks which skills a request brings up and at which stage the search settles it: named
 * outright, matched by a skill's trigger words, scored by its words, or left to a judge. The tests
 * of whole requests build their own accounts on disk, with installed, shipped and market skills,
 * and compare the stage and the picked ids that `find` gives. The market and the on/off setting
 * are variables that the search reads through functions, so a test can change them between two
 * requests. Two tests call the term and the scoring functions directly, without an account.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Installation } from '../../../base/places/resources.ts';
import { SkillLibrary } from '../library/installed.ts';
import { deterministicSkillPick, SkillFunnel, type SkillFunnelHit, type SkillFunnelOptions } from './funnel.ts';
import { buildSkillFunnelHint } from './hint.ts';
import { LiveIndex } from './liveIndex.ts';
import { OwnSkills, skillTriggerTerms } from './ownSkills.ts';
import type { MarketSkill } from './pool.ts';
import { ShippedSkills } from './shippedSkills.ts';

/**
 * The folder's last name becomes the skill's name and is the id the tests expect. `more` needs its
 * own line break at the end, or the closing "---" would stick to it.
 */
function skill(folder: string, description: string, more = '') {
  mkdirSync(folder, { recursive: true });
  const name = folder.split('/').at(-1);
  writeFileSync(join(folder, 'SKILL.md'), `---\nname: ${name}\ndescription: ${description}\n${more}---\nSteps`);
}

/**
 * Each call makes a new temporary folder, so nothing offered or written in one account reaches
 * another.
 */
function account(hotVersion?: string) {
  const root = mkdtempSync(join(tmpdir(), 'funnel-'));
  const resourcesDir = join(root, 'resources');
  const installation: Installation = {
    ...{ isPackagedApp: true, resourcesDir, userDataDir: root, shellVersion: '1' },
    ...(hotVersion && { hotVersion }),
  };
  const scope = {
    accountPath: (...names: string[]) => join(root, 'account', ...names),
    devicePath: (...names: string[]) => join(root, 'device', ...names),
  };
  const library = scope.accountPath('skill-library');
  skill(join(library, 'finance/tax-return'), 'Prepares the yearly tax return of a company');
  skill(join(library, 'finance/salary-run'), 'Calculates the monthly salaries');
  // Shares its words with `salary-run` but is closed to the model; the request for monthly
  // salaries must bring up `salary-run` alone.
  skill(join(library, 'design/summer'), 'Monthly salaries as a picture', 'disable-model-invocation: true\n');
  skill(join(resourcesDir, 'bundled-skills/media/quorvane-video-studio'), 'Makes videos and publishes them');
  let market: readonly MarketSkill[] = [
    { id: 'payslip-mailer', name: 'Payslips', description: 'Sends payslips to all employees by mail' },
  ];
  let isEnabled = true;
  const skills = new SkillLibrary(scope);
  const ownSkills = new OwnSkills(() => scope.accountPath('user-skills'));
  const shippedSkills = new ShippedSkills({ installation, library: () => library, python: async () => undefined });
  const liveIndex = new LiveIndex({
    skills,
    ownSkills,
    library: () => library,
    marketSkills: () => market,
    exclusions: () => shippedSkills.exclusions(),
  });
  const settings = { readSkillRoutingSettings: () => ({ enabled: isEnabled, judge: false }) };
  const funnel = new SkillFunnel({ settings, liveIndex, ownSkills, shippedSkills, disabledSkills: () => [] });
  return {
    own: scope.accountPath('user-skills'),
    funnel,
    offer: (offered: readonly MarketSkill[]) => {
      market = offered;
    },
    switchOff: () => {
      isEnabled = false;
    },
    /** The stage and what was picked. */
    find: async (query: string, options?: SkillFunnelOptions) => {
      const { stage, picks } = await funnel.runSkillFunnel(query, options);
      return [stage, ...picks.map(({ item }) => item.id)];
    },
  };
}

test('what is named comes first, then what fits; people who want nothing get nothing', async () => {
  const { find, funnel, switchOff } = account();
  assert.deepEqual(await find('Use tax-return for 2026'), ['exact_fast_path', 'tax-return']);
  assert.deepEqual(await find('Calculate the monthly salaries'), ['deterministic', 'salary-run']);
  assert.deepEqual(await find('Please run payslip-mailer'), ['exact_fast_path', 'payslip-mailer']);
  // `payslip-mailer` comes from the market and isn't installed, so this option leaves nothing.
  assert.deepEqual(await find('Please run payslip-mailer', { installedOnly: true }), ['no_hit']);
  funnel.markSkillDeclined('chat', 'payslip-mailer');
  const declinedIds = funnel.declinedSkills('chat');
  assert.deepEqual(await find('Please run payslip-mailer', { declinedIds }), ['no_hit']);
  switchOff();
  assert.deepEqual(await find('Use tax-return for 2026'), ['skipped']);
  assert.deepEqual(await find('Use tax-return for 2026', { ignoreSettings: true }), ['exact_fast_path', 'tax-return']);
});

test('a skill that the market has exchanged for another one is no longer recommended', async () => {
  const { find, offer } = account();
  assert.deepEqual(await find('Please run payslip-mailer'), ['exact_fast_path', 'payslip-mailer']);
  // The index has already served the old offer, so the next check fails if it isn't brought up to
  // date.
  offer([{ id: 'stock-taker', name: 'Stock', description: 'Counts the goods in the warehouse' }]);
  assert.deepEqual(await find('Please run payslip-mailer'), ['no_hit']);
  const result = await account().funnel.runSkillFunnel('Please run payslip-mailer');
  const hint = buildSkillFunnelHint(result);
  assert.match(
    hint,
    /^<skill_recommendations>\n.*NOT yet installed[\s\S]*\[\[skill-request: <id>\]\][\s\S]*<\/skill_recommendations>$/,
  );
  // Only a market skill was picked, so the part on installed ones has to be missing.
  assert.doesNotMatch(hint, /Relevant installed/);
});

test("the user's own skill with the longest word in the request is named at once, a new one as well", async () => {
  const { find, funnel, own } = account();
  skill(join(own, 'custom/skill-ab12'), '做标书。触发词：标书、招标文件');
  assert.deepEqual(await find('检查一下这份招标文件'), ['bundled_or_user', 'skill-ab12']);
  // Written after the first search. The next request holds both "招标文件" with 4 characters and
  // "招标文件审查" with 6, so the longer one decides.
  skill(join(own, 'custom/tender-review'), '「招标文件审查」');
  assert.deepEqual(await find('我要做招标文件审查'), ['bundled_or_user', 'tender-review']);
  const { directHint } = await funnel.runSkillFunnel('我要做招标文件审查');
  assert.ok(directHint?.includes(join(own, 'custom/tender-review/SKILL.md')));
});

// The last request names the same platform as the second, but asks for an analysis and not a
// publication: the platform's name alone mustn't be enough.
for (const [request, isMeant] of [
  ['帮我剪个视频发出去', true],
  ['把这条内容发到小红书', true],
  ['分析一下小红书上的竞品文案', false],
] as const) {
  test(`"${request}" ${isMeant ? 'names' : "doesn't name"} the shipped video skill`, async () => {
    assert.equal((await account().find(request))[0] === 'bundled_or_user', isMeant);
    // Newer code than the package: its copy of the skill may be out of date.
    assert.notEqual((await account('2.0').find(request))[0], 'bundled_or_user');
  });
}

test('the words that call for a skill stand in its header', () => {
  // Quoted words and those after "关键词:" count, in lower case; "ok" and what follows the semicolon
  // don't. The name `skill-ab12` isn't a term, while `tax-return` below is one, with a hyphen and
  // with a space.
  assert.deepEqual(skillTriggerTerms('skill-ab12', '写“周报”或「月报」。关键词: KPI, ok | 总结; rest'), [
    '周报',
    '月报',
    'kpi',
    '总结',
  ]);
  assert.deepEqual(skillTriggerTerms('tax-return', ''), ['tax-return', 'tax return']);
});

test('near scores are picked together, and what would have to be installed only without them', () => {
  const hit = (id: string, score: number, installed: boolean) =>
    ({ item: { id, installed }, score, penalized: false }) as SkillFunnelHit;
  const ids = (hits: readonly SkillFunnelHit[]) => deterministicSkillPick(hits, 3).map(({ item }) => item.id);
  const market = [hit('m', 0.9, false), hit('n', 0.85, false), hit('o', 0.8, false)];
  // Three are allowed, yet `c` falls out at 0.38 against 0.5 while `b` stays at 0.4. The market's
  // higher scores don't count next to installed hits.
  assert.deepEqual(ids([...market, hit('a', 0.5, true), hit('b', 0.4, true), hit('c', 0.38, true)]), ['a', 'b']);
  assert.deepEqual(ids(market), ['m', 'n']);
});

test('a judge settles what the words leave open, and only when it is sure', async () => {
  const { find } = account();
  // Holds "salaries" but no skill's name, so no exact match settles it.
  const open = 'Something about salaries for our colleagues, please';
  // One id comes twice and one doesn't exist; the expected result has `salary-run` once. The same
  // answer is taken at 0.9 and turned down at 0.6.
  const judge = (confidence: number) => async () =>
    JSON.stringify({ needSkill: true, picks: ['salary-run', 'salary-run', 'made-up'], confidence });
  assert.deepEqual(await find(open, { judge: judge(0.9) }), ['judged', 'salary-run']);
  assert.deepEqual(await find(open, { judge: judge(0.6) }), ['judge_rejected']);
});

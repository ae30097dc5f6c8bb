/*
 * Brings the previewed page into one state after another and lets axe-core look for broken
 * accessibility rules in each. The table of states pairs a name with the steps that lead there,
 * and the exported function registers a test per entry for the theme it is given, so importing
 * this module alone runs no test. Every test works on the same shared page: it sets the theme,
 * runs the steps, then collects the barriers. That order matters, since axe judges only what is in
 * the document at that moment. The steps therefore mostly end by waiting for an element that
 * proves the state has been reached.
 */
import assert from 'node:assert/strict';
import { createRequire } from 'node:module';
import { test } from 'node:test';
import type { AxeResults, RunOptions } from 'axe-core';
import { open, page, say, shows } from './previewPage.ts';

/**
 * Only the path is looked up here; axe itself is not loaded in Node, because it has to run inside
 * the browser. ES modules have no require of their own, hence createRequire.
 */
const axe = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

/** What keeps somebody from using the page as it stands, each with the elements that it is about. */
async function barriers(): Promise<readonly string[]> {
  // A page load throws away injected scripts, so axe is added again for each check.
  await page.addScriptTag({ path: axe });
  // The callback runs in the browser and cannot see this module's variables, so axe has to come
  // from globalThis there. Only its serialised result comes back.
  const { violations } = await page.evaluate(() => {
    // The global gets another name because `axe` in this module is the path of the script, not the
    // checker.
    const { axe: checker } = globalThis as unknown as { axe: { run(options: RunOptions): Promise<AxeResults> } };
    // The page's parts may lie outside of landmarks, such as notices.
    return checker.run({ resultTypes: ['violations'], rules: { region: { enabled: false } } });
  });
  // Gives one string per broken rule: its id, then the HTML of each element concerned, cut to 160
  // characters. Two unlabelled fields would give `label: <input name="a">`, followed by `<input
  // name="b">` on an indented line of its own.
  return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 160)).join('\n  ')}`);
}

/**
 * Each key completes the title of a test, and each function resolves when its state can be
 * checked. All of them begin with open(), so no entry builds on the one before it. In the address,
 * the part before # sets up the preview, such as its language, and the part after it picks the
 * page.
 */
const states: Readonly<Record<string, () => Promise<unknown>>> = {
  'the sign-in': () => open('locale=en-US&signed-out'),
  'a chat': () => open('locale=en-US'),
  'a chat that asks': async () => {
    await open('locale=ar');
    await say('rm -rf old');
    // Waits for the button to be enabled, not merely present: axe does not judge the contrast of
    // disabled controls, so an earlier check could miss a barrier.
    await page.waitForSelector('.approval [name=allow]:enabled');
  },
  'what an employee lacks': async () => {
    await open('locale=ar&speed=5000');
    await say('survey');
    await page.waitForSelector('.set-up select');
  },
  'a reply under way, and a notice': async () => {
    await open('locale=zh-CN&speed=20');
    await say('fail');
    await say('long');
    // Waits for the first formatted text of the live reply, not for its end, so that axe sees the
    // page while the reply is still being written.
    await page.waitForSelector('.live .markdown');
  },
  'the choice of a mode': async () => {
    await open('locale=vi');
    await page.locator('[name=mode]').click();
    // A closed popover can already be in the document, so waiting for the id alone could succeed
    // before anything is shown.
    await page.waitForSelector('#modes:popover-open');
  },
  'what belongs to a chat': async () => {
    await open('locale=ar&speed=5000');
    await say('!git status');
    // The command's entry has to be there first, since this state piles up: the command, the
    // opened goal line and the side panel are all judged in one check.
    await page.waitForSelector('.user-command');
    await page.locator('.chat .more-menu > button').click();
    await page.locator('[name=set-goal]').click();
    await page.locator('[name=objective]').fill('Weekly report');
    await page.locator('[name=start-goal]').click();
    await page.locator('.goal-line summary').click();
    await page.locator('.panel-opener').click();
    await page.waitForSelector('.side-panel [role=tab]');
  },
  'how a chat is exported': async () => {
    await open('locale=vi');
    await page.locator('.chat .more-menu > button').click();
    await page.locator('[name=export-chat]').click();
    // The attribute matters, as a closed dialog can be in the document too.
    await page.waitForSelector('dialog[open]');
  },
  'a new chat': () => open('locale=ms#/conversations'),
  'a question before a deletion': async () => {
    await open('locale=en-US');
    // The key press goes to whatever has the focus, so the focus must be set first. The question
    // is then left unanswered, because the check is about the open dialog.
    await page.focus('nav [tabindex="0"]');
    await page.keyboard.press('Delete');
    await page.waitForSelector('dialog[open]');
  },
  approvals: () => open('locale=en-US#/approvals'),
  'a model on this computer': async () => {
    await open('locale=ar#/settings?section=local-model');
    await page.waitForSelector('.local-model li');
  },
  'a prompt that is being polished': async () => {
    await open('locale=ar#/prompts');
    await page.locator('[name=goal]').fill('Weekly report');
    await page.locator('[name=polish]').click();
    await page.waitForSelector('[name=answer]');
  },
  'what was used': async () => {
    await open('locale=en-US#/data-board');
    // Locators wait until their element is visible and enabled before they click, so no separate
    // wait is needed ahead of this.
    await page.locator('[name=budget-enabled]').click();
  },
  'a new task by hand': () => open('locale=ar#/dynamic-workflows?new=task'),
  'a goal that becomes tasks': async () => {
    await open('locale=ar#/dynamic-workflows?new=goal');
    await page.locator('textarea[name=goal]').fill('Weekly report');
    await page.locator('[name=write-steps]').click();
    await page.waitForSelector('[name=open-task]');
  },
  'what can be done with a task': async () => {
    await open('locale=vi#/dynamic-workflows');
    await page.locator('.task-heading [popovertarget]').click();
    await page.locator('[name=move-task]').click();
  },
  'a file with tasks': async () => {
    await open('locale=ar#/dynamic-workflows?new=file');
    await page.locator('[name=choose-file]').click();
    // The field appears only after a file is chosen; the locator waits for it. The password must
    // be filled in before the file is opened, and the connector field comes last.
    await page.locator('[name=file-password]').fill('fair2027');
    await page.locator('[name=open-file]').click();
    await page.locator('[name=connector]').click();
  },
  'a task on its way into a file': async () => {
    await open('locale=vi#/dynamic-workflows?task=task-0');
    await page.locator('.task-heading [popovertarget]').click();
    // Limits the click to the menu that is open, as a closed menu may hold a button of the same
    // name.
    await page.locator(':popover-open [name=export-task]').click();
    await page.locator('[name=export-password]').fill('fair2027');
  },
  'what is remembered': async () => {
    await open('locale=ms#/settings?section=memory');
    // Needs at least two remembered entries in the preview; with fewer, the locator would time out
    // and the test would fail.
    await page.locator('.memory-list li:nth-child(2) [name=edit-memory]').click();
  },
  'task records': async () => {
    await open('locale=ar#/settings?section=operations');
    await page.waitForSelector('.task-records li');
  },
  'an expert after the example of another': async () => {
    await open('locale=ar#/agents?section=experts');
    await page.locator('[data-expert=legal] .opener').click();
    await page.locator('[name=copy-expert]').click();
    await page.waitForSelector('[name=expert-prompt]');
  },
  'what there is to use': async () => {
    await open('locale=ar#/settings?section=resources');
    await page.locator('[data-kind=package] .opener').click();
    await page.waitForSelector('[name=pip-python]');
  },
  'the account that sends mails': async () => {
    await open('locale=vi#/settings?section=sending-mail');
    await page.waitForSelector('[name=mail-address]');
  },
  'a connector from its handbook': async () => {
    await open('locale=ar#/settings?section=connectors');
    await page.locator('[name=paste-connector]').click();
    await page.waitForSelector('[name=connector-written]');
  },
  'command rules': async () => {
    await open('locale=en-US#/settings?section=rules');
    await page.waitForSelector('.rule-settings li');
  },
  'the audit trail': async () => {
    await open('locale=ar&strict#/settings?section=audit');
    await page.waitForSelector('.audit-settings li');
  },
  'what papers say of the company': async () => {
    await open('locale=ar&papers#/tools/knowledge');
    await page.locator('[name=add-fact]').click();
    await page.waitForSelector('.picture-list img');
  },
  'databases of the company': async () => {
    await open('locale=en-US#/tools/company-data');
    await page.locator('[name=add-database]').click();
    await page.waitForSelector('[name=database-host]');
  },
  'what may leave the company': async () => {
    await open('locale=ar#/tools/company-data?section=masking');
    await page.waitForSelector('[name=private-hosts]');
  },
  'who may use company data': async () => {
    await open('locale=vi#/tools/company-data?section=grants');
    await page.waitForSelector('[name=member-phone]');
  },
  'the accounts of a team': async () => {
    await open('locale=ar#/settings?section=team');
    await page.waitForSelector('[name=sync-wecom]');
  },
  'what the system permits': async () => {
    await open('locale=en-US#/settings?section=system-permissions');
    await page.waitForSelector('[name=restart]');
  },
  'who used company data': async () => {
    await open('locale=ms#/tools/company-data?section=access');
    await page.waitForSelector('[name=accessed-source]');
  },
  'the settings of models': async () => {
    await open('locale=en-US#/settings?section=ai-models');
    await shows('Provider', 'main');
    // The button is pressed only once it is enabled, after the provider's name has shown that the
    // settings are filled.
    await page.locator('[name=add-combination]:enabled').click();
  },
  "the connection to a brand's models": async () => {
    await open('locale=ar&brand#/settings?section=connection');
    await page.waitForSelector('[name=channel-model]');
  },
  'model tiers': async () => {
    await open('locale=ar#/settings?section=model-tiers');
    await page.locator('[name=check-model]:enabled').click();
    await page.waitForSelector('.model-tier-settings time');
  },
  'a connector with its tools, and a new one': async () => {
    await open('locale=en-US#/settings?section=connectors');
    await page.locator('[data-connector=tickets] .opener').click();
    await page.locator('[name=add-connector]').click();
    // The three clicks add up: an existing connector stays unfolded while the form for a new one
    // gets a row for a value, so a single check covers both.
    await page.locator('[name=add-value]').click();
  },
  'hooks, and a new one': async () => {
    await open('locale=ar#/settings?section=hooks');
    // The attribute value needs its quotation marks, since it contains a space.
    await page.locator('[data-hook="No deletions"] .opener').click();
    await page.locator('[name=add-hook]').click();
  },
  'plugin bundles, and a new one': async () => {
    await open('locale=en-US#/agents?section=connectors');
    await page.locator('[name=export-bundle]').click();
    await page.waitForSelector('[name=bundle-part]');
  },
  'the market of connectors, with one that is filled in': async () => {
    await open('locale=en-US#/agents?section=connectors');
    await page.locator('[data-offer=mysql] [name=choose-offer]').click();
    await page.waitForSelector('[name=MYSQL_PASS]');
  },
  'what other assistants have': async () => {
    await open('locale=ar#/settings?section=connectors');
    await page.locator('[name=import-connectors]').click();
    await page.waitForSelector('[name=import-item]');
  },
  'tasks with their steps and runs': async () => {
    await open('locale=ar#/dynamic-workflows');
    await page.locator('[data-requirement=R002] button').click();
    await page.locator('.task-view summary').click();
    await page.waitForSelector('[name=output-folder]');
  },
  'a skill that is read': async () => {
    await open('locale=en-US#/agents?section=skills');
    await page.locator('.skill-routing summary').click();
    await page.locator('[data-skill=invoice-check] .opener').click();
    await page.waitForSelector('.skill-list .markdown li');
  },
  'the source of skills': async () => {
    await open('locale=ar#/agents?section=skills');
    await page.locator('.skill-source summary').click();
    await page.locator('[name=change-source]').click();
    await page.waitForSelector('[name=source-address]');
  },
  'the market of skills': async () => {
    await open('locale=vi#/agents?section=skills&view=market');
    await page.waitForSelector('[data-market]');
  },
  'the place of connectors': async () => {
    await open('locale=ar#/agents?section=connectors');
    await page.waitForSelector('[data-connector]');
  },
  engines: async () => {
    await open('locale=ar#/settings?section=engines');
    await page.waitForSelector('.engine-settings li');
  },
  'a council': async () => {
    await open('locale=en-US#/council');
    await page.locator('[name=question]').fill('At home or abroad?');
    await page.waitForSelector('[name=member-model]');
    // Discussing is possible only when the button is enabled, which is why the question and the
    // members come first. The next line then waits for the final answer, so the finished council
    // is what gets checked.
    await page.locator('[name=discuss]:enabled').click();
    await shows('Start at home', '.final');
  },
  'the choice of a model': async () => {
    await open('locale=ar');
    await page.locator('[name=model-choice]').click();
    await page.waitForSelector('#model-choices:popover-open');
  },
};

/** A file for each theme, since this takes longest of all. */
export function testForEverybody(theme: 'light' | 'dark'): void {
  for (const [state, show] of Object.entries(states)) {
    test(`nothing keeps anybody from using ${state}: ${theme}`, async () => {
      // Set before the steps, so that the page is drawn in the right theme from the start. Reduced
      // motion keeps axe from measuring contrast in the middle of a fade, which would make results
      // depend on timing.
      await page.emulateMediaFeatures([
        { name: 'prefers-color-scheme', value: theme },
        { name: 'prefers-reduced-motion', value: 'reduce' },
      ]);
      await show();
      // Comparing with an empty list, rather than checking a length, makes a failure print each
      // rule and its elements.
      assert.deepEqual(await barriers(), []);
    });
  }
}

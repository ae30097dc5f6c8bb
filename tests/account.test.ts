/*
 * Drives one real application through its page and checks what an account brings with it: a model
 * that answers, the bridge, the agent's service, and chats and settings of its own. The tests
 * share that application and run one after the other, so whoever is signed in at the end of one is
 * still there in the next. What happens outside the page is read from the list of running
 * processes.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
import { until } from './until.ts';

const application = await startApplication();
const { page, processes, restart, stop } = application;
const person = new Person(application);
after(stop);

/**
 * Looks the process up anew at each call, because its pid changes when the service is started
 * again. Gives undefined while there is none.
 */
const service = () => processes().find(({ description }) => description.includes('--__serve'))?.pid;
/**
 * The condition is source text that runs in the page, where `summary` is in scope. The `&&` yields
 * the summary itself once the condition holds, so the caller can go on to check it; 'true' takes
 * it as it stands.
 */
const summary = (condition: string) =>
  page.until(`quorvane.modelsGetProviderConfig().then(({ summary }) => ${condition} && summary)`);

test('whoever signs in has a model that answers, and can choose another one', async () => {
  await person.signIn('ann@example.com');
  await summary('summary.ready');
  assert.partialDeepStrictEqual(await page.run(`quorvane.modelsTestProvider({ provider: 'quorvane' })`), { ok: true });
  await page.run(`quorvane.modelsSetDefault({ provider: 'quorvane', model: 'quorvane-pro' })`);
  assert.partialDeepStrictEqual(await summary('true'), { ready: true, activeModel: 'quorvane-pro' });
});

/** One for each group of the bridge, as far as possible one that only reads. */
const methods =
  `approvals.listPending appEvent.onEvent appUpdate.onStatusChanged agentService.onPhase assistantImport.scan
  authStatus bidDesk.load billingGetSummary brandChannel.status browserPolicy.list cases.list cerebellum.status
  company.overview computerUse.listApps connectors.onStatusChanged contentTranslate.state control.pause conversation.list
  conversationRuntime.lineage cowrite.get cronTask.list dataAccessAudit.query dataMigration.categories dataPack.get
  dataResidencyPolicy.get dataSourceGrants.get dbLoopback.get desktopPet.getPrefs digitalHuman.status engineList
  engineRepair.state enterpriseLeadMine expertList getBrowserPairing getContext getInteractionMode getMemoryStats
  globalAdsRun.load governance.execPolicyGet handback.list hooks.list inboundBindingList intake.list knowledge.overview
  legionForeground.job listRuzuridaCronJobs listSessions locale.onChanged mediaFal.usage mediaModel.get migration.getState
  modelGatewayAuth.list modelsList notifications.onNavigate onClusterStatusChanged onMcpBridgeActivity onSystemResumed
  onYelvoApiWarmup ops.listProcesses packageHub.onProgress pm.getName processGov.state processLibrary.list
  promptStudio.list publishRuns.list pyExt.list rdParseDoc resource.enumerateAll sessionDigest.list sessionRegistry.list
  skillSync.getStatus solutionRt.list solutionStudio.onEvent telemetry.tasks voiceControl.modelPackExport voiceDictate
  voiceHud.mirror wechatClawbot.listBound wecomTodo.getConnection workbenches.velmaroTutorStatus workFolder.list
  workflowList workflowTriggers.status workspaceTreeSummary yelvoApi.onPairingPendingChanged`.split(/\s+/);

test('every group of the bridge answers the page, or says clearly that it has nothing behind it yet', async () => {
  // Walks from `quorvane` along the dots, so 'cases.list' becomes `quorvane.cases.list`. Each
  // method gets an empty function, which serves as the listener for those that subscribe. A
  // refusal passes only with the code CHANNEL_NOT_HANDLED and a message that names the channel;
  // anything else comes back with its path, so that a failure shows at once which methods are to
  // blame.
  const unclear = await page.run(`Promise.all(${JSON.stringify(methods)}.map(async (path) => {
    const method = path.split('.').reduce((group, name) => group[name], quorvane);
    try {
      await method(() => {});
    } catch (error) {
      const isClear = error.code === 'CHANNEL_NOT_HANDLED' && error.message.includes(error.channel);
      return isClear ? [] : [path + ': ' + error];
    }
    return [];
  })).then((all) => all.flat())`);
  assert.deepEqual(unclear, []);
});

test('markup that slips into the page runs no script', async () => {
  // A script element inserted this way would not run anyway, hence the `onerror` attribute.
  // `data:,` holds no image, so the error event is sure to come. The attribute's handler would run
  // before the listener added afterwards, so if `ran` is still undefined by then, it was held
  // back.
  const ran = await page.run(`new Promise((resolve) => {
    document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="globalThis.ran = true">');
    document.body.lastChild.addEventListener('error', () => resolve(globalThis.ran));
  })`);
  assert.equal(ran, undefined);
});

test("the agent's service comes back after a crash and ends with the account's session", async () => {
  await person.beSignedIn();
  const first = await until(service);
  process.kill(first, 'SIGKILL');
  // Rules out both undefined, the gap after the crash, and the old pid, which may still be listed
  // for a moment. What remains is a new process.
  await until(() => ![undefined, first].includes(service()));
  await person.signOut();
  await until(() => !service());
});

/** One process stands for all of the browser. */
const browser = () =>
  processes().find(({ description }) => /--remote-debugging-pipe/.test(description) && !/--type=/.test(description))
    ?.pid;

test('people stay signed in over a restart, and each account has its own chats and settings', async () => {
  await person.signIn('ann@example.com');
  const chat = await person.newChat();
  // Asks as whoever is signed in at that moment, so the same question gets different answers
  // below.
  const hasChat = () => page.run(`quorvane.conversation.list().then((all) => all.some(({ id }) => id === '${chat}'))`);
  await page.run(`quorvane.locale.set('ms')`);
  await restart();
  assert.equal(await page.run('quorvane.authStatus().then(({ user }) => user.email)'), 'ann@example.com');

  // Taken after the restart, so that the comparison covers the change of account alone. Without
  // the check that there is a browser, undefined would equal undefined further down and prove
  // nothing.
  const before = browser();
  assert.ok(before);
  await person.signIn('ben@example.com');
  assert.equal(browser(), before, 'the window stays while the application starts anew for another account');
  // Ben's language is compared with 'ms' rather than with a fixed value: whichever other one he
  // starts with is fine, as long as it is not Ann's.
  assert.deepEqual([await hasChat(), (await page.run('quorvane.bootLocale')) === 'ms'], [false, false]);
  await person.signIn('ann@example.com');
  assert.deepEqual([await hasChat(), await page.run('quorvane.bootLocale')], [true, 'ms']);
});

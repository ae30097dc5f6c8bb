/*
 * Runs deletions and resets over real files in temporary folders, then looks at what is left in
 * the stores and on disk. `newOffice` fills a folder with tasks and what belongs to them, and
 * `openOffice` puts the stores and the `needs` of the cascade over it. Tests replace single needs
 * by spreading `needs`, to make a step fail or to watch it. A restart is played by a second
 * `openOffice` over a copy of the folder, so that only what had reached the disk counts. Active
 * runs and scheduled jobs are plain maps in memory, which such a second office begins without.
 */
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { flushCoalescedWrites } from '../../../base/files/coalescedWrite.ts';
import { silentLog as log } from '../../../base/log/log.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { accountScopedMemoryRepository } from '../../../core/accounts/sharedMemory/accountMemory.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { conversationFilesPurger } from '../../conversations/deletion/conversationFiles.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import { ensureTaskChat } from '../commands/taskChat.ts';
import { ParkedChoices } from '../parkedChoice.ts';
import { createChecklist, requirementsFolder } from '../requirements/files.ts';
import { workflowWorkspacePath } from '../runFiles/runFolder.ts';
import type { TaskChain, WorkspaceTask } from '../store/task.ts';
import { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';
import { runOf, storeWith } from '../testing/tasks.ts';
import { BegunDeletions } from './begunDeletions.ts';
import { type CascadeNeeds, deleteTasksWithCascade, endBegunDeletions, removeFromStore } from './cascade.ts';
import { deleteTaskChain } from './chain.ts';
import { resetTaskAndPurge } from './reset.ts';
import { textsOfTasks } from './textsOfTasks.ts';

/**
 * Account data lies under `home`, the files of the runs beside it under `work`; both hang on one
 * root, so copying the root takes everything along.
 */
const homeIn = (root: string) => new AccountScope(join(root, 'home'));

/** All that a deletion needs, over what lies in this folder. */
function openOffice(root: string, tasks = new TaskStore({ scope: homeIn(root), log })) {
  const scope = homeIn(root);
  const work = join(root, 'work');
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const memoryRepository = accountScopedMemoryRepository({ scope, onDegraded: () => {} });
  // A function, so that the texts are gathered when the purger asks for them and not when the
  // office is opened.
  const furtherTexts = () => textsOfTasks({ tasks, memoryRepository });
  // From task id to the id of its active run.
  const running = new Map<string, string>();
  // From job id to the id of the task it is bound to, or an empty string for a job that no task is
  // bound to.
  const jobs = new Map<string, string>();
  const needs: CascadeNeeds = {
    ...{ scope, tasks, conversations, memoryRepository, log },
    begunDeletions: new BegunDeletions(scope, log),
    parkedChoices: new ParkedChoices(scope),
    workFolders: { get: async () => undefined, superTaskDirectory: async () => work },
    // `get` above knows no folder of a task's own, so what is left to choose from leads to `work`.
    defaultFolder: () => work,
    purgeConversationFiles: conversationFilesPurger({ scope, transcripts, furtherTexts, log }),
    // Turns the store's answer into the boolean that the cascade expects: `undefined` means that
    // there was no such chat.
    deleteChat: async (id) => (await conversations.delete(id)) !== undefined,
    runs: {
      getActiveRunIdForTask: (taskId) => running.get(taskId),
      // Says that the run was stopped but leaves it in `running`.
      cancel: async () => ({ ok: true }),
    },
    schedule: {
      list: async () => [...jobs.keys()].map((id) => ({ id })),
      remove: async (id) => jobs.delete(id),
      // The spread takes a copy first, so deleting while filtering skips no job. The comparison
      // stands before `jobs.delete`, which therefore touches only jobs of this task.
      removeJobsByTaskId: async (taskId) =>
        [...jobs].filter(([id, boundTo]) => boundTo === taskId && jobs.delete(id)).map(([id]) => id),
    },
  };
  // The keys are the ids of the runs, as `newOffice` writes them, so tests can compare them with
  // `task.runs`.
  const snapshots = async () =>
    (await memoryRepository.list({ type: 'local', namespace: 'super-task-runs' }, 0)).map(({ key }) => key);
  // Needs only the session id, so a task read before its deletion still leads to the place where
  // its transcript was.
  const transcriptOf = ({ groupSessionId }: WorkspaceTask) => transcripts.transcriptFilePath(groupSessionId);
  return {
    ...needs,
    needs,
    tasks,
    transcripts,
    conversations,
    memoryRepository,
    work,
    running,
    jobs,
    snapshots,
    transcriptOf,
  };
}

/** So many super tasks, each with a chat, a transcript, requirements and two runs with files. */
async function newOffice(count = 2) {
  const root = mkdtempSync(join(tmpdir(), 'deletion-'));
  const { tasks, workspaceId, departmentId } = storeWith(homeIn(root), count);
  const office = openOffice(root, tasks);
  const { conversations, memoryRepository, needs, transcripts, work } = office;
  const put = (path: string, content = 'x') => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  };
  // Reads the task from the store at each call. `ensureTaskChat` may have put a session on it just
  // before, and `say` needs that one.
  const locate = (at: number) => {
    const task = tasks.listWorkspaces()[0]?.departments[0]?.tasks[at];
    assert.ok(task);
    return { workspaceId, departmentId, task };
  };
  const all = Array.from({ length: count }, (_, at) => locate(at).task.id);
  for (const [at, id] of all.entries()) {
    await ensureTaskChat({ ...needs, tasks, conversations }, locate(at));
    say(locate(at).task.groupSessionId, 'Begin');
    createChecklist(work, { taskId: id, items: [], origin: 'short', sourceText: 'Demands' });
    for (const { runId } of locate(at).task.runs) {
      // Each run gets two kinds of files: `.governance` is the application's own and goes with the
      // task, `report.docx` is a result for the user and stays.
      put(join(workflowWorkspacePath(work, runId), '.governance', 'state.json'));
      put(join(workflowWorkspacePath(work, runId), 'report.docx'));
      const [type, namespace] = ['local', 'super-task-runs'];
      await memoryRepository.write({ scope: type, namespace, key: runId, value: { runId } });
    }
  }
  function say(session: string, content: string) {
    transcripts.appendUtterance(session, { speakerId: 'user', speakerName: '我', content, kind: 'trigger' });
  }
  const taskOf = (at: number): WorkspaceTask => locate(at).task;
  return { ...office, root, put, say, taskOf };
}

test('a task that is deleted while it runs leaves nothing behind but what it made for the user', async () => {
  const office = await newOffice();
  const { conversations, jobs, needs, put, running, say, scope, snapshots, taskOf, tasks, transcriptOf, work } = office;
  const [task, other] = [taskOf(0), taskOf(1)];
  // Three attachments that differ in who names them: `shared` is in the transcripts of both tasks,
  // `own` and `waiting` only in that of the task to be deleted.
  const [shared = '', own = '', waiting = ''] = ['aaaaaa_shared', 'bbbbbb_own', 'cccccc_waiting'].map((name) =>
    put(scope.accountPath('attachments', '_input', `1767000000000_${name}.pdf`)),
  );
  say(task.groupSessionId, `Read ${shared}, ${own} and ${waiting}`);
  say(other.groupSessionId, `Read ${shared}`);
  const [runId = ''] = task.runs.map((run) => run.runId);
  running.set(task.id, runId);
  const workflowRun = { scope: 'local', namespace: 'workflow-runs' };
  // The deleted run's own record names `own`, which must not keep the file. The record of a run
  // that stays names `waiting`, which must.
  await office.memoryRepository.write({ ...workflowRun, key: runId, value: own });
  await office.memoryRepository.write({ ...workflowRun, key: 'foreign', value: waiting });
  jobs.set('daily', task.id).set('weekly', other.id);
  // Lies in the requirements folder but wasn't written by `createChecklist`, so it has to outlast
  // the `source.md` beside it.
  const note = put(join(requirementsFolder(work, task.id), 'my notes.md'));

  // Asked for now, as the chat can't be found by its task afterwards.
  const chat = await conversations.findByTaskId(task.id);
  // The id given twice and the blank one must leave no trace: each list in the answer has one
  // entry.
  assert.deepEqual(await deleteTasksWithCascade(needs, [task.id, task.id, '']), {
    removed: [task.id],
    stoppedRunIds: [runId],
    deletedCronJobs: ['daily'],
    deletedConversationIds: [chat?.id],
  });
  assert.equal(tasks.findTaskLocation(task.id), undefined);
  assert.deepEqual([...jobs.keys()], ['weekly']);
  assert.deepEqual((await snapshots()).toSorted(), other.runs.map((run) => run.runId).toSorted());
  const left = [transcriptOf(task), own, join(requirementsFolder(work, task.id), 'source.md')].map((path) =>
    existsSync(path ?? ''),
  );
  assert.deepEqual(left, [false, false, false]);
  assert.deepEqual(readdirSync(workflowWorkspacePath(work, runId)), ['report.docx']);
  const kept = [transcriptOf(other), shared, waiting, note, join(requirementsFolder(work, other.id), 'source.md')];
  assert.ok(kept.every((path) => existsSync(path)));
  assert.ok(await conversations.findByTaskId(other.id));
});

// At `removeTasks` the deletion is noted but the task is still in the store; at the other three it
// has already been taken out.
for (const moment of ['removeTasks', 'deleteChat', 'purgeConversationFiles', 'forgetRun'] as const) {
  test(`an application that ends before ${moment} has deleted the task once it starts again`, async () => {
    const { memoryRepository, needs, root, taskOf } = await newOffice();
    const [task, other] = [taskOf(0), taskOf(1)];
    // Writes may still be waiting in memory, and the copy made below would lack them.
    await flushCoalescedWrites();
    const left = mkdtempSync(join(tmpdir(), 'ended-'));
    // Copies the folder just before the chosen step and then lets the step go on. The copy is what
    // an application that ended there would leave, while the deletion in the original runs to its
    // end. If the step comes more than once, the later copy is laid over the earlier one.
    const endsBefore = <Given extends unknown[], Result>(at: typeof moment, work: (...given: Given) => Result) => {
      return (...given: Given) => {
        if (at === moment) cpSync(root, left, { recursive: true });
        return work(...given);
      };
    };
    await deleteTasksWithCascade(
      {
        ...needs,
        deleteChat: endsBefore('deleteChat', needs.deleteChat),
        purgeConversationFiles: endsBefore('purgeConversationFiles', needs.purgeConversationFiles),
        memoryRepository: { delete: endsBefore('forgetRun', (...run) => memoryRepository.delete(...run)) },
      },
      [task.id],
      endsBefore('removeTasks', () => removeFromStore(needs, [task.id])),
    );

    // Nothing is shared with the first office but the copied files, so the begun deletion has to
    // be found on disk.
    const later = openOffice(left);
    await endBegunDeletions(later.needs);
    const chats = await later.conversations.list();
    assert.deepEqual(
      [...tasksIn(later.tasks.listWorkspaces())].map((found) => found.task.id),
      [other.id],
    );
    assert.deepEqual(
      chats.map(({ taskId }) => taskId),
      [other.id],
    );
    // The tasks are those read before the deletion, but the paths are worked out by the second
    // office and so lie in the copy.
    assert.deepEqual([task, other].map(later.transcriptOf).map(existsSync), [false, true]);
    assert.deepEqual((await later.snapshots()).toSorted(), other.runs.map(({ runId }) => runId).toSorted());
    // Nothing is left to end in either place, neither after the deletion that ran through nor
    // after the one ended at the start.
    assert.deepEqual(
      [needs, later.needs].map(({ begunDeletions }) => begunDeletions.all()),
      [[], []],
    );
  });
}

test('a deletion isn’t over while the file still has the task', async () => {
  const { needs, taskOf, tasks } = await newOffice(1);
  const { id } = taskOf(0);
  const saved = async () => {
    throw new Error('The disk is full');
  };
  // A spread of the store wouldn't bring the methods of its class, so those needed are handed on
  // one by one, with `saved` replaced by one that rejects.
  const full = {
    findTaskLocation: tasks.findTaskLocation.bind(tasks),
    listWorkspaces: () => tasks.listWorkspaces(),
    saved,
  };
  const deleteTask: TaskStore['deleteTask'] = (...at) => tasks.deleteTask(...at);
  await deleteTasksWithCascade({ ...needs, tasks: { ...full, deleteTask, archive: tasks.archive } }, [id]);
  // The task is gone from memory, but as `saved` rejected, the note stays for the next start.
  assert.ok(needs.begunDeletions.has(id));
  // With the real store again. The task isn't found there any more, yet its belongings are gone
  // through once more, and the note goes once `saved` resolves.
  await endBegunDeletions(needs);
  assert.ok(!needs.begunDeletions.has(id));
});

test('where a link leads nothing is deleted', async () => {
  const { needs, put, root, taskOf, work } = await newOffice(1);
  const task = taskOf(0);
  const [run = ''] = task.runs.map(({ runId }) => workflowWorkspacePath(work, runId));
  const elsewhere = join(root, 'mine');
  // Named like things that a deletion takes from a real run folder and a real requirements folder,
  // so they would go if the links were followed.
  const mine = ['.governance/notes.md', 'source.md'].map((name) => put(join(elsewhere, name)));
  for (const folder of [run, requirementsFolder(work, task.id)]) {
    // The real folder has to make way first, as a link can't be made where something already lies.
    rmSync(folder, { recursive: true });
    symlinkSync(elsewhere, folder);
  }
  await deleteTasksWithCascade(needs, [task.id]);
  assert.ok(mine.every((path) => existsSync(path)));
});

test('a deletion that is refused isn’t ended later', async () => {
  const { needs, taskOf } = await newOffice(1);
  const refuse = () => {
    throw new Error('refused');
  };
  // `refuse` stands in for taking the tasks out of the store, by which time the deletion is
  // already noted. Without withdrawing the note, the next start would delete a task that was
  // refused.
  await assert.rejects(deleteTasksWithCascade(needs, [taskOf(0).id], refuse), /refused/);
  assert.deepEqual(needs.begunDeletions.all(), []);
});

test('a transcript that another task or chat reads too stays', async () => {
  const { conversations, needs, say, taskOf, tasks, transcriptOf, transcripts } = await newOffice(3);
  const [task, copy, third] = [taskOf(0), taskOf(1), taskOf(2)];
  // Two tasks now read one transcript, and only the first of them is deleted.
  tasks.change(copy, { groupSessionId: task.groupSessionId });
  await deleteTasksWithCascade(needs, [task.id]);
  assert.ok(existsSync(transcriptOf(task)));

  const chat = await conversations.create({ kind: 'single', members: ['writer'] });
  // This time the other reader is a chat without any task.
  await conversations.upsert({ ...chat, sessionRef: third.groupSessionId });
  // For the id `t1` this gives `gs_t1_b_abc123`, which could as well belong to a task `t1_b`.
  // Going by the beginning `gs_t1_` alone would take a foreign transcript.
  const alike = `gs_${third.id}_b_abc123`;
  say(alike, 'Of a task whose id begins like the other one');
  await deleteTasksWithCascade(needs, [third.id]);
  assert.ok(existsSync(transcriptOf(third)));
  assert.ok(existsSync(transcripts.transcriptFilePath(alike)));
});

test('a task begins anew; the run that is under way keeps its data and the chat', async () => {
  const { conversations, needs, running, snapshots, taskOf, tasks, transcriptOf, work } = await newOffice(1);
  const task = taskOf(0);
  const { workspaceId, departmentId } = tasks.findTaskLocation(task.id) ?? assert.fail();
  // The first run counts as under way, the second as over.
  const [active = '', old = ''] = task.runs.map((run) => run.runId);
  running.set(task.id, active);
  const reset = await resetTaskAndPurge({ ...needs, tasks, conversations }, workspaceId, departmentId, task.id);
  assert.deepEqual([reset.runs, reset.groupSessionId], [[], '']);
  // Makes sure that there was a second run; otherwise the next check would hold without anything
  // having been purged.
  assert.ok(old);
  assert.deepEqual(await snapshots(), [active]);
  // The task has let go of its session, but the transcript stays because of the run that still
  // goes on.
  assert.ok(existsSync(transcriptOf(task)));
  assert.ok(existsSync(join(requirementsFolder(work, task.id), 'source.md')));
  assert.ok(await conversations.findByTaskId(task.id));
});

test('what is said in the chat of a task that begins anew stays, and nothing of before', async () => {
  const { conversations, needs, say, taskOf, tasks, transcripts } = await newOffice(1);
  const { id, groupSessionId } = taskOf(0);
  // Gives the chat a last message, so that the empty preview after the reset shows that something
  // was cleared.
  await conversations.appendMessage((await conversations.findByTaskId(id))?.id ?? '', 'Begin');
  const { workspaceId, departmentId } = tasks.findTaskLocation(id) ?? assert.fail();
  await resetTaskAndPurge({ ...needs, tasks, conversations }, workspaceId, departmentId, id);
  assert.equal((await conversations.findByTaskId(id))?.lastMessagePreview, '');
  // Goes to the session from before the reset, whose transcript must take new entries without
  // bringing back the old ones.
  say(groupSessionId, 'Once more');
  // Whatever still went on would have its turn now.
  await flushCoalescedWrites();
  await conversations.findByTaskId(id);
  assert.deepEqual(
    transcripts.getTranscript(groupSessionId).map(({ content }) => content),
    ['Once more'],
  );
});

test('a chain goes with the jobs that were planned with it; those that stay are named', async () => {
  const { jobs, needs, taskOf, tasks } = await newOffice(3);
  const [first, second, other] = [taskOf(0).id, taskOf(1).id, taskOf(2).id];
  // `second` gets index 0 and `first` index 1, against their order in the store, so the answer
  // shows whether the chain is sorted.
  const chain = (index: number): TaskChain => ({ id: 'c', title: '', index, total: 2, kind: 'super' });
  const job = (cronJobId: string) => {
    const place: TaskChain = { ...chain(2), kind: 'cron', cronJobId };
    return { name: `Job ${cronJobId}`, schedule: '', cron: '', chain: place };
  };
  // `daily` is noted by both tasks but must be counted once. `gone` is planned here but unknown to
  // the scheduler.
  tasks.setTaskChain(second, chain(0), [job('daily'), job('locked'), job('gone')]);
  tasks.setTaskChain(first, chain(1), [job('daily')]);
  // Bound to no task, so `removeJobsByTaskId` can't take them; they go only by way of the chain's
  // plan. `foreign` is in no plan and has to stay.
  jobs.set('daily', '').set('locked', '').set('foreign', '');
  const remove = async (id: string) => {
    if (id === 'locked') throw new Error('Locked');
    jobs.delete(id);
  };
  // The first two entries only satisfy the type, in which the schedule is optional; those of
  // `needs` replace them, and `remove` comes last to win over both.
  const schedule = { list: async () => [], removeJobsByTaskId: async () => [], ...needs.schedule, remove };
  // Trimmed, this is blank and matches nothing, so the chain is still whole for the next call.
  assert.equal((await deleteTaskChain({ ...needs, schedule }, ' ')).ok, false);
  const { deletedTaskIds, deletedCronJobs, failedCronJobs } = await deleteTaskChain({ ...needs, schedule }, ' c ');
  assert.deepEqual([deletedTaskIds, deletedCronJobs], [[second, first], ['daily']]);
  // `gone` is missing from both lists, as a job that the scheduler doesn't know is neither deleted
  // nor failed.
  assert.deepEqual(failedCronJobs, [{ id: 'locked', name: 'Job locked', error: 'Locked' }]);
  assert.deepEqual([...jobs.keys()], ['locked', 'foreign']);
  assert.ok(tasks.findTaskLocation(other));
});

test('whatever fails on the way keeps nothing else from being deleted', async () => {
  const { needs, taskOf, tasks, transcriptOf } = await newOffice(1);
  const task = taskOf(0);
  // A run with a blank id is something more that the deletion has to get past.
  tasks.change(task, { runs: [...task.runs, runOf('')] });
  const fails = async () => {
    throw new Error('broken');
  };
  // An active run is named so that `cancel` is reached at all; without one the cascade would skip
  // it and that failure would go untested.
  const { removed } = await deleteTasksWithCascade(
    {
      ...needs,
      runs: { getActiveRunIdForTask: () => 'run', cancel: fails },
      schedule: { list: fails, remove: fails, removeJobsByTaskId: fails },
      memoryRepository: { delete: fails },
      workFolders: { get: fails, superTaskDirectory: fails },
      deleteChat: fails,
    },
    [task.id],
  );
  assert.deepEqual(removed, [task.id]);
  // `conversations` is the one part left working here, so it can still be told that nobody else
  // reads the transcript.
  assert.equal(existsSync(transcriptOf(task)), false);
});

test('where nobody can tell who else reads a transcript it stays, and the rest still goes', async () => {
  const { needs, taskOf, transcriptOf } = await newOffice(1);
  const task = taskOf(0);
  // The cascade also looks for the task's chats with this list, so none is deleted here.
  const list = async () => {
    throw new Error('broken');
  };
  const { removed } = await deleteTasksWithCascade({ ...needs, conversations: { list } }, [task.id]);
  assert.deepEqual(removed, [task.id]);
  assert.equal(existsSync(transcriptOf(task)), true);
  // The note goes although the transcript stayed, so the next start doesn't try again.
  assert.deepEqual(needs.begunDeletions.all(), []);
});

/*
 * Checks who ends up with a task when it moves to another doctor or when its holder leaves the
 * practice. The tests tell results, made from a stored scan, from plain titled tasks: results
 * follow the routing of new results, while plain tasks keep their holder or fall to nobody.
 * practiceOfTwo builds a fresh practice for each test and returns helpers bound to it. All
 * questions are asked with Anna's password, so she is the one who assigns.
 */
import { expect, test } from 'vitest';
import { askAs, testPractice } from '../../app/testing.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { createDoctor } from '../../doctors/doctors.ts';
import { storeDocument } from '../../files/files.ts';
import { getPracticeUsers } from '../../users/practice-users.ts';
import { createPracticeUser, removePracticeSignIn } from '../../users/practice-users-changes.ts';
import { listPeople } from '../people.ts';

/** Dr Wagner and Dr Muller, with an administrator and a secretary who work for both, and a locum at Dr Wagner. */
async function practiceOfTwo() {
  testPractice();
  // The password list stands for the caller's identity, so Anna is created first, with the
  // matching password "anna".
  const caller = { address: null, passwordsAt: () => ['anna'] };
  const add = (name: string, doctors: string[]) =>
    createPracticeUser(caller, { name, password: name.toLowerCase(), deniedPermissions: [], doctors });
  await add('Anna', []);
  const wagner = DoctorCode.from('30000001');
  const muller = DoctorCode.from('30000002');
  createDoctor(wagner, { title: 'Dr', name: 'Sophie', surname: 'Wagner' });
  createDoctor(muller, { title: 'Dr', name: 'Jean', surname: 'Muller' });
  // Her name matches Dr Wagner's, so sendResultsToDoctor can make her the recipient there without
  // an explicit choice. Jean Muller's name does the same at Dr Muller.
  await add('Sophie Wagner', [wagner, muller]);
  await add('Jean Muller', [muller]);
  await add('Léa', [wagner, muller]);
  await add('Remplaçant', [wagner]);
  const ask = { wagner: askAs(wagner, 'anna'), muller: askAs(muller, 'anna') };
  // Whoever works for both doctors is listed twice, but the map keeps one entry for each name.
  // Names must therefore stay unique in this setup.
  const people = new Map(
    [wagner, muller]
      .flatMap((doctor) => listPeople(databaseOf(doctor)))
      .map(({ name, uuid }) => [name, uuid]),
  );
  const personOf = (name: string | null) => (name ? { person: people.get(name)! } : null);
  return {
    ...{ wagner, muller, ask },
    /** Returns how many tasks the question before names. */
    async remove(name: string) {
      const uuid = people.get(name)!;
      // The count has to be read before the removal, while the person still has a sign-in at Dr
      // Wagner.
      const view = await getPracticeUsers(caller);
      await removePracticeSignIn(caller, { doctor: wagner, uuid });
      return view.people.find((person) => person.uuid === uuid)?.signIns[wagner]?.openTasks;
    },
    sendResultsTo: (name: string, whose: keyof typeof ask) =>
      ask[whose]('set-results-routing', { recipient: { kind: 'person', uuid: people.get(name)! } }),
    /** A task of Dr Wagner that somebody has, or nobody. Without a kind, it is a scan. */
    async addTask(name: string | null, isScan = true) {
      // Without a scan this is false, and the task gets a title instead of a file.
      const fileId =
        isScan &&
        (await storeDocument(
          { doctor: wagner, db: databaseOf(wagner) },
          { source: 'scan', parts: [{ name: 'inr.txt', bytes: Buffer.from('INR 7,9') }] },
        ));
      const about = fileId ? { source: 'scan' as const, fileId } : { title: 'Imprimante' };
      return (await ask.wagner('create-task', { ...about, assignee: personOf(name) })).task.uuid;
    },
  };
}

test('a result that is handed to a colleague goes where his new ones go, unless somebody was chosen for it', async () => {
  const { muller, wagner, ask, addTask, sendResultsTo } = await practiceOfTwo();
  // Dr Wagner's own recipient, a locum unknown to Dr Muller and nobody all give way to Jean
  // Muller. Léa keeps her scan: she works for both and isn't Dr Wagner's recipient, so she counts
  // as chosen. The last two are plain tasks, which stay with a holder who works there too and
  // otherwise have nobody.
  const cases: [had: string | null, has: string | null, isScan?: boolean][] = [
    ['Sophie Wagner', 'Jean Muller'],
    ['Remplaçant', 'Jean Muller'],
    [null, 'Jean Muller'],
    ['Léa', 'Léa'],
    ['Sophie Wagner', 'Sophie Wagner', false],
    ['Remplaçant', null, false],
  ];
  const handOver = async (name: string | null, isScan?: boolean) => {
    const uuid = await addTask(name, isScan);
    return (await ask.wagner('move-task', { uuid, toDoctor: muller })).task;
  };
  // The former holder stands on both sides, so a failure shows which case it was.
  for (const [had, has, isScan] of cases)
    expect([had, (await handOver(had, isScan)).assigneeName]).toEqual([had, has]);

  await sendResultsTo('Léa', 'muller');
  const { uuid, ...task } = await handOver('Sophie Wagner');
  expect(task).toMatchObject({ assigneeName: 'Léa', assignedByName: 'Anna' });
  // Also on its way back.
  const back = await ask.muller('move-task', { uuid, toDoctor: wagner });
  // Léa works for Dr Wagner too, but here she held the result as Dr Muller's recipient, so it
  // returns to Dr Wagner's.
  expect(back.task.assigneeName).toBe('Sophie Wagner');
});

test('it goes there too if it joins the same result there, which nobody has', async () => {
  const { muller, wagner, ask, addTask } = await practiceOfTwo();
  const [uuid, joining] = [await addTask('Sophie Wagner'), await addTask('Sophie Wagner')];
  // Both tasks get the same reference and their files the same person, so that they count as one
  // result when they meet at Dr Muller.
  databaseOf(wagner).script(`UPDATE tasks SET doc_ref = 'R-1'; UPDATE files SET regibox_person = 'Élise';`);
  await ask.wagner('move-task', { uuid, toDoctor: muller });
  await ask.muller('update-task', { uuid, changes: [{ kind: 'assignee', assignee: null }] });
  const { task } = await ask.wagner('move-task', { uuid: joining, toDoctor: muller });
  // The first task's id comes back for the second one: they were joined, and the empty place was
  // filled by Dr Muller's routing.
  expect(task).toMatchObject({ uuid, assigneeName: 'Jean Muller' });
});

// In the first case the chosen locum leaves, and the doctor's own name decides again. In the
// second the recipient stays, so nothing is decided anew. In the third no name matches any more,
// which leaves the administrator.
test.each([
  // Dr Wagner had her locum read them.
  { recipient: 'Remplaçant', leaving: 'Remplaçant', heir: 'Sophie Wagner' },
  { recipient: 'Léa', leaving: 'Remplaçant', heir: 'Léa' },
  { recipient: 'Sophie Wagner', leaving: 'Sophie Wagner', heir: 'Anna' },
])('when $leaving leaves, his results go to whoever gets the new ones: $heir', async (people) => {
  const { ask, addTask, remove, sendResultsTo } = await practiceOfTwo();
  const { recipient, leaving, heir } = people;
  await sendResultsTo(recipient, 'wagner');
  const tasks = [await addTask(leaving), await addTask(leaving, false)];
  // Two tasks are open, yet the count is 1, as the result finds an heir and the plain task is left
  // with nobody.
  expect(await remove(leaving)).toBe(1);
  expect((await ask.wagner('get-results-routing')).effective).toMatchObject({ name: heir });
  const left = await Promise.all(tasks.map((uuid) => ask.wagner('get-task', { uuid })));
  expect(left.map(({ assigneeName }) => assigneeName)).toEqual([heir, null]);
});

import { demoPlaces } from '#shared/tasks/default-settings.ts';
import type { TaskAuthor, TaskPerson } from '#shared/tasks/task.ts';
import type { TaskChange } from '#shared/tasks/task-changes.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { readTaskSettings } from '../../files/files.ts';
import { receiveArrivals } from '../arrivals/arrivals.ts';
import { changeTask } from '../changes/apply.ts';
import { createTask, newTaskOf } from '../changes/create.ts';
import { listPeople } from '../people.ts';
import { readRouting, writeRouting } from '../settings/routing.ts';
import { changeTasks } from '../store/change-tasks.ts';
import type { TaskRow } from '../store/rows.ts';
import { type DemoStep, type DemoTask, demoTasks, documentSteps } from './tasks.ts';

type People = Record<DemoStep['by'], TaskPerson>;

/** A board on which a doctor and her secretary have worked for some days. */
export async function* seedDemo({ doctors, people }: DemoPractice): AsyncIterable<number> {
  for (const [index, data] of doctors.entries()) {
    // The results and scans are there already; each becomes a task.
    await receiveArrivals(data);
    const known = listPeople(data.db);
    const named = (name: string) => known.find((person) => person.name === name) ?? known[0]!;
    const { doctor, colleague, secretary } = people;
    const own: People = {
      doctor: named((index ? colleague : doctor).name),
      secretary: named(secretary.name),
    };
    data.db.transaction(() => {
      if (index) giveResultsTo(data, own.doctor);
      for (const [document, steps] of Object.entries(documentSteps()[index]!)) {
        const task = data.db.get<TaskRow>`SELECT tasks.* FROM tasks JOIN files ON files.id = file_id
          WHERE doc_ref = ${document} OR files.title = ${document}`;
        if (task) playSteps(data, task, steps, own);
      }
      const patients = data.db.all<{ id: number }>`SELECT id FROM patients WHERE deleted_at IS NULL
        ORDER BY birth_date LIMIT 20 OFFSET 5`;
      for (const task of demoTasks()[index]!) addTask(data, task, patients.pop()?.id ?? null, own);
    });
    yield (index + 1) / doctors.length;
  }
}

function giveResultsTo(data: DoctorData, { uuid, name }: TaskPerson): void {
  const { db } = data;
  writeRouting(data, { ...readRouting(db), recipient: { kind: 'person', uuid } });
  changeTasks(data, nobodyElse, (changes) => {
    for (const task of db.all<TaskRow>`SELECT * FROM tasks WHERE done_at IS NULL`)
      changes.update(task, { assignee_uuid: uuid, assignee_name: name });
  });
}
const nobodyElse: TaskAuthor = { kind: 'person', uuid: null, name: null };

function addTask(data: DoctorData, demo: DemoTask, patientId: number | null, people: People): void {
  const { by, to, place, label, isFromRecord, hasPatient, createdAt, steps = [], ...given } = demo;
  const around = { settings: readTaskSettings(data), people: Object.values(people) };
  const added = changeTasks(data, authorOf(people[by]), (changes) => {
    const { task } = createTask(
      changes,
      newTaskOf({
        ...given,
        ...demoPlaces[place],
        source: isFromRecord ? 'dossier' : 'manual',
        patientId: hasPatient ? patientId : null,
        assignee: { person: people[to].uuid },
        labels: label ? [label] : [],
      }),
      around,
    );
    return changes.update(task, { created_at: createdAt.toISOString() });
  });
  playSteps(data, added, steps, people);
}

/** Plays what people did with a task, each at his time. */
function playSteps(data: DoctorData, start: TaskRow, steps: readonly DemoStep[], people: People): void {
  const around = { settings: readTaskSettings(data), people: Object.values(people) };
  let task = start;
  for (const { by, at, to, place, label, dueAt, title, comment, isDone } of steps) {
    const asked: (TaskChange | false | undefined | '')[] = [
      place && { kind: 'column', ...demoPlaces[place] },
      to && { kind: 'assignee', assignee: { person: people[to].uuid } },
      label && { kind: 'labels', add: [label], remove: [] },
      dueAt && { kind: 'due', dueAt },
      title && { kind: 'title', title },
      isDone && { kind: 'done' },
    ];
    changeTasks(data, authorOf(people[by]), (changes) => {
      for (const change of asked) if (change) task = changeTask(changes, task, change, around);
      if (isDone) task = changes.update(task, { done_at: at.toISOString() });
      if (comment) changes.comment(task, comment, at.toISOString());
    });
  }
}

const authorOf = ({ uuid, name }: TaskPerson): TaskAuthor => ({ kind: 'person', uuid, name });

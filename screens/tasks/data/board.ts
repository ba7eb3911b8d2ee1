import { use, useMemo } from 'react';
import type { TaskPerson, TaskRecord } from '#shared/tasks/task.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { Refusal } from '../../data/bridge.ts';
import { type AnswerOf, useAnswer, useAnswers, WindowDoctor } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { usePracticeDoctors } from '../../shell/practice-doctors.ts';
import { type ChangeOutcome, changeShownTasks } from './change-tasks.ts';
import { commentDrafts } from './comment-drafts.ts';
import { useOpenTasks } from './open-tasks.ts';

export type TaskDoctor = AnswerOf<'get-task-context'>;
export type TaskSettings = AnswerOf<'get-task-settings'>['settings'];

/** Names a task among those of all doctors. */
export const keyOf = ({ doctorCode, uuid }: Pick<TaskRecord, 'doctorCode' | 'uuid'>): string =>
  `${doctorCode}:${uuid}`;

/**
 * The doctors whose tasks the page shows: the window's own, or with `isPractice` all of the practice. A dialog about one
 * task leaves out the others.
 */
export function useBoard({ isPractice = false, withTasks = true }) {
  const own = use(WindowDoctor);
  const nameOf = useDoctorName();
  const practice = usePracticeDoctors();
  const archived = usePracticeDoctors({ areArchived: true });
  const codes = useMemo(() => (isPractice ? practice : own ? [own] : []), [isPractice, practice, own]);
  const contexts = useAnswers(
    'get-task-context',
    [...new Set([...codes, ...practice, ...(isPractice ? archived : [])])].map((doctor) => ({
      doctor,
      input: {},
    })),
  );
  // Not every colleague may know the person at this screen. Any doctor who does has the practice's settings.
  const asked = own ?? contexts.find(({ data }) => data)?.data?.doctorCode;
  const settings = useAnswer(
    'get-task-settings',
    {},
    { doctor: asked ?? codes[0], enabled: !!asked || !contexts.some(({ isPending }) => isPending) },
  );
  const open = useOpenTasks(withTasks ? codes : []);
  const answers = contexts.map(({ data }) => data);
  const known = useMemo(
    () =>
      answers
        .filter((data) => data !== undefined)
        // Who hasn't filled in his details yet is called as on the first page.
        .map((doctor) => (doctor.doctorName ? doctor : withName(doctor, nameOf(doctor.doctorCode)))),
    // Without its length, React wouldn't notice that the last one has gone.
    [answers.length, ...answers],
  );
  const colleagues = useMemo(() => known.filter(({ archived }) => !archived), [known]);
  const doctors = useMemo(
    () => (isPractice ? colleagues : known).filter(({ doctorCode }) => codes.includes(doctorCode)),
    [isPractice, colleagues, known, codes],
  );
  const people = useMemo(() => peopleOf(doctors), [doctors]);

  return {
    isPractice,
    settings,
    doctors,
    /** All doctors of the practice to whom a task can be handed, those of the page among them unless they are archived. */
    colleagues,
    /** Everybody who works with one of the doctors, once. */
    people,
    tasks: open.tasks,
    isLoading: open.doctors.some(({ isPending }) => isPending),
    /** The doctors whose tasks can't be shown, and why. */
    missing: open.doctors.flatMap(({ doctor, error, refetch }) =>
      error && !(isPractice && isStranger(error)) ? { doctor, name: nameOf(doctor), error, refetch } : [],
    ),
    /**
     * The archived doctors for whom something still waits. Only their own boards show it. One who doesn't answer may have
     * been removed.
     */
    archived: contexts.flatMap(({ data, isError }) =>
      isPractice && data?.archived && !isError && data.counts.open
        ? { doctor: data.doctorCode, name: nameOf(data.doctorCode), count: data.counts.open }
        : [],
    ),
    doctorOf: (code: string) => known.find(({ doctorCode }) => doctorCode === code),
    isMine: (task: TaskRecord) =>
      !task.assigneeAi &&
      !!task.assigneeUuid &&
      task.assigneeUuid === doctors.find(({ doctorCode }) => doctorCode === task.doctorCode)?.me?.uuid,
    async change(tasks: readonly TaskRecord[], change: TaskChangeInput): Promise<ChangeOutcome> {
      const unsent = change.kind === 'done' ? await sendComments(tasks) : [];
      const { done, failed } = await changeShownTasks(
        tasks.filter((task) => !unsent.some((each) => each.task === task)),
        change,
        { settings: settings.data!.settings, people, me: doctors[0]?.me ?? null },
      );
      return { done, failed: [...unsent, ...failed] };
    },
  };
}

const withName = (doctor: TaskDoctor, name: string): TaskDoctor => ({
  ...doctor,
  doctorName: name,
  doctorShortName: name,
});

/** Returns the tasks whose comment couldn't be sent. */
async function sendComments(tasks: readonly TaskRecord[]): Promise<ChangeOutcome['failed']> {
  const outcomes = tasks.map((task) =>
    commentDrafts.send(task).then(
      () => [],
      (error: unknown) => [{ task, error }],
    ),
  );
  return (await Promise.all(outcomes)).flat();
}

/** The person at this screen doesn't work with that doctor. */
const isStranger = (error: Error) =>
  error instanceof Refusal && ['missing_user_password', 'permission_denied'].includes(error.code);

export type Board = ReturnType<typeof useBoard>;

function peopleOf(doctors: readonly TaskDoctor[]): TaskPerson[] {
  const people = new Map(doctors.flatMap((doctor) => doctor.people).map((person) => [person.uuid, person]));
  return [...people.values()].sort((one, other) => (one.name ?? '').localeCompare(other.name ?? ''));
}

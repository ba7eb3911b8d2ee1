/*
 * Copies chosen pages of an unfiled scan into a new PDF with a task of its own at the receiving
 * doctor, and then marks those pages as filed on the scan's task. `splitScan` checks the scan, has
 * the worker count and take the pages, and writes file, task and a `markPages` order at the
 * receiver. `markPages` later updates the source and leaves a `pagesFiled` note, in which
 * `findFiling` recognises a repeated request. Both sides check for pages that are filed already,
 * because time passes between the steps.
 */
import { z } from 'zod';
import { rangesOf } from '#shared/files/page-ranges.ts';
import type { Language } from '#shared/languages.ts';
import { LONGEST_TITLE, nobody, type TaskAuthor } from '#shared/tasks/task.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { OutboxTask } from '../../core/data/outbox-task.ts';
import type { DoctorData } from '../../core/database.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { enqueue } from '../../db/outbox.ts';
import { getFileData, readDocument, storeDocument } from '../../files/files.ts';
import { isLiveCard, patientLabelOf } from '../../patients/patients.ts';
import { finishTask } from '../changes/finish.ts';
import { readRouting, resultRecipient } from '../settings/routing.ts';
import { changeTasks } from '../store/change-tasks.ts';
import { requireSettled } from '../store/moving.ts';
import { filedPages, liveTaskRow, type TaskRow, taskTitle } from '../store/rows.ts';
import type { pageTasks } from './pages.worker.ts';

const pdf = askWorker<typeof pageTasks>('tasks-pages');

export interface Split {
  uuid: string;
  /** Counted from 1; "rest" for those that aren't filed yet. */
  pages: readonly number[] | 'rest';
  /**
   * Null files the pages without a patient. An id belongs to the receiver's cards, not to those of
   * the scan's doctor.
   */
  toPatientId: number | null;
  title?: string;
  author: TaskAuthor;
  language: Language;
  /** Refuses an AI that has lost the task. */
  requireHeld(task: TaskRow): void;
}

/**
 * Files some pages of a scan as a document of their own, for any patient of any doctor. Like a move, it is written at
 * the receiver together with the order to mark the pages here. Returns the new task's uuid.
 */
export async function splitScan(from: DoctorData, to: DoctorData, split: Split): Promise<string> {
  const { uuid, toPatientId, author, language, requireHeld } = split;
  const task = splittable(from, uuid);
  if (toPatientId !== null && !isLiveCard(to.db, toPatientId)) refuse('patient_missing');
  const { row, path } = await readDocument(from, task.file_id!);
  if (row.type !== 'pdf') refuse('scan_unreadable');
  const pageCount = await pdf.countPages(path);
  // With 5 pages of which 1 and 2 are filed, "rest" becomes 3, 4, 5. A given list such as 4, 2, 4
  // becomes 2, 4. The rising order matters below: the last number is then the highest, and equal
  // requests give the same joined text.
  const filed = filedPages(task);
  const pages =
    split.pages === 'rest'
      ? Array.from({ length: pageCount }, (_, index) => index + 1).filter((page) => !filed.includes(page))
      : [...new Set(split.pages)].sort((one, other) => one - other);
  // Must come before the checks that follow: a repetition would find its own pages filed and be
  // refused, instead of getting the task that it made.
  const known = findFiling(from, to, task, pages, toPatientId);
  if (known) return known;
  requireHeld(task);
  // The list is empty when "rest" finds nothing left and no earlier filing matched.
  if (!pages.length || pages.at(-1)! > pageCount || pages.some((page) => filed.includes(page)))
    refuse('pages_filed');

  const range = rangesOf(pages);
  const sourceTitle = taskTitle(from.db, task);
  const title =
    split.title?.trim().slice(0, LONGEST_TITLE) || titles[language](range, sourceTitle, pages.length);
  // Drops only the last extension: "post.2.pdf" gives "post.2". A missing name, or one that is
  // nothing but an extension, gives "scan".
  const stem = row.name?.replace(/\.[^.]*$/, '') || 'scan';
  // Pages 2 and 4 of "post.pdf" give "post-p2-4.pdf". The cut to 120 characters comes before the
  // extension is added, so a long list of pages can't cost the file its ".pdf".
  const name = `${`${stem}-p${pages.join('-')}`.slice(0, 120)}.pdf`;

  return storeDocument(to, {
    source: author.kind === 'ai' || row.source === 'scan-ai' ? 'scan-ai' : 'scan',
    parts: [{ name, bytes: await pdf.takePages(path, pages) }],
    patient: toPatientId,
    notify: 'unread',
    details: {
      title,
      description: (author.kind === 'ai' ? aiNotes : notes)[language](sourceTitle, range),
      createdAt: row.created_at,
    },
    place: (_, insertRow) => {
      // Somebody may have filed the same pages while they were being copied.
      const present = splittable(from, uuid);
      requireHeld(present);
      if (filedPages(present).some((page) => pages.includes(page))) refuse('pages_filed');
      // The file's row is inserted only after the checks above have passed, and the task needs its
      // id.
      const fileId = insertRow();
      return changeTasks(to, author, (changes) => {
        // Without a recipient in the receiver's routing, the assignment columns are left out and
        // the task belongs to nobody yet.
        const person = resultRecipient(to.db, readRouting(to.db));
        const added = changes.insert({
          board_uuid: task.board_uuid,
          patient_id: toPatientId,
          file_id: fileId,
          doc_name: name,
          source: author.kind === 'ai' ? 'ai' : 'scan',
          created_by_uuid: author.uuid,
          created_by_name: author.name,
          linked_from_uuid: uuid,
          ...(person && {
            assignee_uuid: person.uuid,
            assignee_name: person.name,
            assigned_by_uuid: author.uuid,
            assigned_by_name: author.name,
            assigned_at: changes.now,
          }),
        });
        // Queued in the same change that inserts the task, whose uuid it carries as `into`. The
        // patient's label is read now, from the receiver, because the id means nothing in the
        // scan's own database.
        enqueue(to, markPages, `task-split ${uuid}`, {
          from: from.doctor,
          uuid,
          pages,
          pageCount,
          who: patientLabelOf(to.db, toPatientId),
          into: added.uuid,
          author,
        });
        return added.uuid;
      });
    },
  });
}

/**
 * Runs at the start and again when the copy is placed, so a scan that was deleted, moved or given
 * to a patient meanwhile is refused. A scan with a patient is filed as a whole and can't be split.
 */
function splittable(from: DoctorData, uuid: string): TaskRow {
  const task = liveTaskRow(from.db, uuid) ?? refuse('task_gone');
  requireSettled(from, task);
  if (!task.file_id || !getFileData(from.db, task.file_id)) refuse('File not found');
  if (task.patient_id !== null) refuse('scan_filed');
  return task;
}

/**
 * The task that an equal request has made already: its pages went to the same person. When no page is left, "rest" can
 * only repeat the last one.
 */
function findFiling(
  { db }: DoctorData,
  to: DoctorData,
  task: TaskRow,
  pages: readonly number[],
  toPatientId: number | null,
): string | undefined {
  // Reads the notes that `markPages` writes. The pages are compared as text, "2,4", which works
  // because both sides join a sorted list. With no pages the comparison is skipped, and the newest
  // note wins.
  const filed = db.value<string>`SELECT text ->> '$.params.toUuid' FROM task_comments
    WHERE task_id = ${task.id} AND kind = 'system' AND json_valid(text) AND text ->> 'key' = 'pagesFiled'
      AND (${!pages.length} OR text ->> '$.params.pages' = ${pages.join(',')})
    ORDER BY id DESC LIMIT 1`;
  // `IS` also matches null with null, for pages filed without a patient. A task that was deleted
  // or given to another patient since then doesn't count as the same filing.
  return to.db.value`SELECT uuid FROM tasks
    WHERE uuid = ${filed} AND patient_id IS ${toPatientId} AND deleted_at IS NULL`;
}

const entry = z.object({
  from: z.string(),
  uuid: z.string(),
  pages: z.array(z.number()),
  pageCount: z.number(),
  who: z.string(),
  into: z.string(),
  author: z.object({
    kind: z.enum(['person', 'ai', 'result']),
    uuid: z.string().nullable(),
    name: z.string().nullable(),
  }),
});

/** Marks the pages at the scan's own doctor. Its task is done with the last one. */
export const markPages: OutboxTask<z.output<typeof entry>> = {
  kind: 'task-split',
  entry,
  run({ from, uuid, pages, pageCount, who, into, author }, receiver) {
    // The order runs with the receiver at hand, so the scan's database has to be found by its
    // code. If that doctor is no longer held here, there is nothing to mark.
    const doctor = heldDoctors().find((each) => each === from);
    if (!doctor) return;
    const source = { doctor, db: databaseOf(DoctorCode.from(doctor)) };
    const task = liveTaskRow(source.db, uuid);
    // One shared page is enough to stop: the order has run before, or another filing came first.
    // This makes it harmless to run the order twice.
    if (!task || filedPages(task).some((page) => pages.includes(page))) return;
    changeTasks(source, author ?? nobody, (changes) => {
      // Filed pages 2 and 10 with a new 3 give 2, 3, 10. The comparison by number is needed, as a
      // plain sort would put 10 before 2.
      const filed = [...filedPages(task), ...pages].sort((one, other) => one - other);
      const marked = changes.update(task, { scan_filed_pages: JSON.stringify(filed) });
      // `findFiling` looks up `pages` and `toUuid` in this note by name, so neither their names
      // nor the comma may change on one side alone.
      changes.note(marked, {
        key: 'pagesFiled',
        params: { p: rangesOf(pages), pages: pages.join(','), who, toDoctor: receiver.doctor, toUuid: into },
      });
      // `splitScan` sends each page once and overlaps were turned away above, so the length is the
      // number of filed pages: 5 of 5 finishes the task, 4 of 5 leaves it open.
      if (filed.length >= pageCount) finishTask(changes, marked);
    });
  },
};

/**
 * The pages come first here, but the title comes first in the notes below. Both are strings, so
 * the compiler won't notice a swap.
 */
const titles: Record<Language, (pages: string, title: string, count: number) => string> = {
  fr: (pages, title, count) => `${count === 1 ? 'Page' : 'Pages'} ${pages} de « ${title} »`,
  de: (pages, title, count) => `${count === 1 ? 'Seite' : 'Seiten'} ${pages} von „${title}“`,
  en: (pages, title, count) => `${count === 1 ? 'Page' : 'Pages'} ${pages} of “${title}”`,
  lb: (pages, title, count) => `${count === 1 ? 'Säit' : 'Säiten'} ${pages} vu „${title}“`,
};

const notes: Record<Language, (title: string, pages: string) => string> = {
  fr: (title, pages) => `Classé depuis « ${title} », p. ${pages}`,
  de: (title, pages) => `Abgelegt aus „${title}“, S. ${pages}`,
  en: (title, pages) => `Filed from “${title}”, p. ${pages}`,
  lb: (title, pages) => `Ofgeluecht aus „${title}“, S. ${pages}`,
};

/**
 * Used only if the AI itself does the split. A person who splits a scan with the source "scan-ai"
 * keeps that source but gets the plain note.
 */
const aiNotes: Record<Language, (title: string, pages: string) => string> = {
  fr: (title, pages) => `Classé par l’IA depuis « ${title} », p. ${pages}`,
  de: (title, pages) => `Von der KI abgelegt aus „${title}“, S. ${pages}`,
  en: (title, pages) => `Filed by the AI from “${title}”, p. ${pages}`,
  lb: (title, pages) => `Vun der KI ofgeluecht aus „${title}“, S. ${pages}`,
};

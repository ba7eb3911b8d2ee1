/*
 * Answers the calls that comment on a task and that add, remove or read its attachments. Calls
 * that bring files look the task up first, then hand the bytes to `storeDocument`, whose `place`
 * callback writes the rows through `change`. `change` looks the task up again inside `changeTasks`
 * and requires it to be settled before any work runs. Removing goes through `change` too, while
 * reading only resolves the file behind the attachment.
 */
import { z } from 'zod';
import { localMoment } from '#shared/dates.ts';
import { fileNameFor, mediaTypeOf } from '#shared/files/file-types.ts';
import { LONGEST_DESCRIPTION, type TaskAttachment, type TaskComment } from '#shared/tasks/task.ts';
import { file, splitUpload } from '../core/calls/bytes.ts';
import { rowId, shortText, whole } from '../core/calls/fields.ts';
import { insert } from '../core/database.ts';
import { type Call, operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readDocument, removeFiles, type StoredPart, storeDocument } from '../files/files.ts';
import { claimedAt, requireClaim, requireTask } from './ai/access.ts';
import { authorOf } from './people.ts';
import { changeTasks, type TaskChanges } from './store/change-tasks.ts';
import { listAttachments, listComments } from './store/detail.ts';
import { requireSettled } from './store/moving.ts';
import type { TaskRow } from './store/rows.ts';
import { readerOf } from './task-reader.ts';

const needs = 'user';
const byTask = { uuid: shortText };
const byAttachment = { ...byTask, attachmentId: rowId };
/**
 * This is 209,715,200 bytes for one upload. The files of a comment share one upload, so the limit
 * holds for their sum and not for each.
 */
const upload = { maxBytes: 200 * 1024 ** 2 };

export const attachmentOperations = {
  'comment-task': operation('POST tasks/comment-add', {
    needs,
    executors: true,
    once: true,
    upload: { ...upload, isOptional: true },
    input: {
      ...byTask,
      text: z.string().trim().max(LONGEST_DESCRIPTION).default(''),
      /** What the upload holds, one file after the other. */
      files: z
        .array(z.object({ name: shortText.min(1), size: whole }))
        .max(20)
        .default([]),
      claimedAt,
    },
    async run({ uuid, text, files, claimedAt }, call): Promise<TaskComment> {
      // The row isn't kept: this lookup is there to refuse before any bytes are split or stored.
      // `change` reads the task again for the writing.
      requireTask(call, uuid);
      // The input has trimmed the text, so a comment of spaces alone counts as empty. Files
      // without a text are enough.
      if (!text && !files.length) refuse('comment_empty');
      const write = (parts: readonly StoredPart[]) =>
        call.once(() =>
          change(call, uuid, (changes, task) => {
            // The claim is compared with the row that `change` has just read, because the task may
            // have moved on while the upload was being stored.
            requireClaim(call, task, claimedAt);
            // The comment comes before its files, since each attachment is given the comment's id.
            const id = changes.comment(task, text);
            for (const part of parts) changes.attach(task, insertFile(changes, part), id);
            return listComments(
              readerOf(call),
              task.id,
              listAttachments(call, task.id, parts.length > 0),
            ).find((each) => each.id === id)!;
          }),
        );
      if (!files.length) return write([]);
      // Contents and names are matched by position: with sizes 3 and 5, `contents[1]` holds the
      // five bytes that belong to the second name.
      const contents = await splitUpload(
        call.upload,
        files.map(({ size }) => size),
      );
      const [first, ...rest] = files.map(({ name }, index) => ({ name, bytes: contents[index]! }));
      // `first` exists here, because a comment without files has returned above.
      return storeDocument(call, { source: 'upload', parts: [first!, ...rest], place: write });
    },
  }),

  'attach-to-task': operation('POST tasks/attachment-add', {
    needs,
    once: true,
    upload,
    input: { ...byTask, name: shortText.min(1) },
    run({ uuid, name }, call): Promise<TaskAttachment> {
      requireTask(call, uuid);
      // Only the last part of a path is kept as the name: `scans\old\a.pdf` becomes `a.pdf`.
      return storeDocument(call, {
        source: 'upload',
        parts: [{ name: name.split(/[/\\]/).at(-1)!, bytes: call.upload }],
        place: ([part]) =>
          call.once(() =>
            change(call, uuid, (changes, task) => {
              // Without a comment's id, the attachment belongs to the task itself.
              const id = changes.attach(task, insertFile(changes, part!));
              return listAttachments(call, task.id, true).find((each) => each.id === id)!;
            }),
          ),
      });
    },
  }),

  'remove-task-attachment': operation('POST tasks/attachment-remove', {
    needs,
    input: byAttachment,
    run: ({ uuid, attachmentId }, call) =>
      change(call, uuid, (changes, task) => {
        // The file is looked up before `detach`, as it is found through the attachment's row.
        const fileId = fileOf(call, task, attachmentId);
        changes.detach(task, attachmentId);
        // What was filed in a record meanwhile stays there.
        if (call.db.value`SELECT 1 FROM files WHERE id = ${fileId} AND patient_id IS NULL`)
          removeFiles(call, [fileId]);
      }),
  }),

  'read-task-attachment': operation('POST tasks/attachment-get', {
    needs,
    input: byAttachment,
    async run({ uuid, attachmentId }, call) {
      const { row, path } = await readDocument(call, fileOf(call, requireTask(call, uuid), attachmentId));
      return file({ path }, { type: mediaTypeOf(row.type), name: fileNameFor(row.name, row.type) });
    },
  }),
};

const change = <Result>(call: Call, uuid: string, work: (changes: TaskChanges, task: TaskRow) => Result) =>
  changeTasks(call, authorOf(call), (changes) => {
    const task = requireTask(call, uuid);
    requireSettled(call, task);
    return work(changes, task);
  });

/**
 * Both ids must match, so the id of an attachment in another task is refused like one that doesn't
 * exist.
 */
const fileOf = ({ db }: Call, task: TaskRow, attachmentId: number): number =>
  db.value<number>`SELECT file_id FROM task_attachments WHERE id = ${attachmentId} AND task_id = ${task.id}` ??
  refuse('not_found');

/** An attachment is in no record, and has no notice: it shows in its task alone. */
const insertFile = ({ db }: TaskChanges, { uuid, name, type }: StoredPart): number =>
  insert(db, 'files', { uuid, name, type, source: 'upload', created_at: localMoment() });

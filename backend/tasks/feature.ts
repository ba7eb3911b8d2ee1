/*
 * Registers tasks with the application: their operations, background jobs, demo data, tables and
 * hooks. The hooks are the way in for events that happen elsewhere, such as a person leaving, a
 * file being refiled or a notice being read. Each handler takes the database it is given, joins it
 * with the doctor's code into the data object the task functions expect, and hands over to them.
 * The declarations at the end extend types of the core modules and have no effect at run time.
 */
import { nobody } from '#shared/tasks/task.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { onHook } from '../core/data/hooks.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { patientTables } from '../patients/patients.ts';
import { aiOperations } from './ai/operations.ts';
import { receiveSoon, repeatArrival, resumeArrivals } from './arrivals/arrivals.ts';
import { attachmentOperations } from './attachments.ts';
import { followNotices } from './changes/finish.ts';
import { seedDemo } from './demo/demo.ts';
import {
  followDeparture,
  followDocument,
  followRemoval,
  joinTasksOfPatients,
  touchTasksOfConsultation,
  touchTasksOfFile,
  touchTasksOfPatient,
} from './follow.ts';
import { forwardResult } from './moves/forward.ts';
import { finishMove } from './moves/move-task.ts';
import { moveOperations } from './moves/operations.ts';
import { markPages } from './moves/split-scan.ts';
import { taskOperations } from './operations.ts';
import { rewriteTaskUserUuid } from './people.ts';
import { followSettings } from './settings/follow-settings.ts';
import { settingsOperations } from './settings/operations.ts';
import { rewriteRecipient, sendResultsToDoctor } from './settings/routing.ts';
import type { TaskRow } from './store/rows.ts';

/**
 * The operation groups are spread into one object, so a name used in two groups would leave only
 * the later one. The outbox includes repeatArrival, which follow.ts enqueues when a document has
 * to be looked at again. Notices that were marked are followed in the name of nobody, so a task
 * finished that way doesn't name the person who read the document.
 */
export const tasks = defineFeature({
  operations: {
    ...taskOperations,
    ...aiOperations,
    ...settingsOperations,
    ...attachmentOperations,
    ...moveOperations,
  },
  changes: ['tasks'],
  outbox: [repeatArrival, finishMove, markPages, forwardResult],
  demo: { step: 'tasks', weight: 1, seed: seedDemo },
  start: resumeArrivals,
  extensions: [
    patientTables.add({ table: 'tasks', category: 'other', title: 'Tâche' }),
    patientTables.add({ table: 'task_moved_exams', category: null }),
    // The board belongs to the practice, whose people the tasks name.
    ...leaveOut(
      'practice',
      'task_ai_runs',
      'task_ai_steps',
      'task_attachments',
      'task_comments',
      'task_moved_exams',
      'task_moves',
      'task_roots',
      'task_tombstones',
      'tasks',
      'tasks_state',
    ),
  ],
  hooks: [
    onHook('user-added', (db, { doctor, person }) => sendResultsToDoctor({ db, doctor }, person)),
    onHook('user-removed', (db, { doctor, person }) => followDeparture({ db, doctor }, person)),
    onHook('user-uuid-changed', (db, { doctor, from, to }) => {
      // A person's uuid is kept in two places, in the task rows and in the routing that picks who
      // gets new results. Both have to change together.
      rewriteTaskUserUuid({ db, doctor }, from, to);
      // Left out, the routing would go on naming a uuid that nobody has any more, and new results
      // would be meant for it.
      rewriteRecipient({ db, doctor }, from, to);
    }),
    onHook('task-settings-changed', (db, { doctor, settings, before }) =>
      followSettings({ db, doctor }, settings, before),
    ),
    onHook('notices-marked', (db, { doctor, ...marked }) => followNotices({ db, doctor }, marked, nobody)),
    onHook('notice-created', (db, { doctor }) => receiveSoon({ db, doctor })),
    onHook('patient-changed', (db, { doctor, patientId }) => touchTasksOfPatient({ db, doctor }, patientId)),
    onHook('patients-merging', (db, { doctor, survivorId, goneId }) =>
      joinTasksOfPatients({ db, doctor }, survivorId, goneId),
    ),
    onHook('file-filed', (db, { doctor, fileId }) => followDocument({ db, doctor }, fileId)),
    onHook('file-changed', (db, { doctor, fileId }) => touchTasksOfFile({ db, doctor }, fileId)),
    onHook('files-removing', (db, { doctor, files }) => followRemoval({ db, doctor }, files)),
    onHook('consultation-removed', (db, { doctor, consultationId }) =>
      touchTasksOfConsultation({ db, doctor }, consultationId),
    ),
  ],
});

/**
 * Merged into the core's interface by TypeScript. The key is the same name that the feature lists
 * under changes.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** Tasks were added, changed or removed. Many at once are announced without their names. */
    tasks: { uuid: string };
  }
}

declare module '../core/data/hooks.ts' {
  // Either row can be null, so a listener has to check before it reads one. With both present,
  // comparing them shows what changed.
  interface Hooks {
    /** A task was added (`before` is null), changed, or removed for good (`after` is null). */
    'task-changed': { doctor: DoctorCode; before: TaskRow | null; after: TaskRow | null };
  }
}

declare module '../core/refusal.ts' {
  // The codes with which task code turns down a request. For example, writeNote refuses with
  // task_without_patient, and moveTaskToPatient with task_scan_partly_filed when some pages of a
  // scan are already filed.
  interface Refusals {
    tasks:
      | 'comment_empty'
      | 'pages_filed'
      | 'scan_filed'
      | 'scan_unreadable'
      | 'task_gone'
      | 'task_moving'
      | 'task_not_claimable'
      | 'task_part_gone'
      | 'task_scan_partly_filed'
      | 'task_settings_changed'
      | 'task_title_missing'
      | 'task_without_patient';
  }
}

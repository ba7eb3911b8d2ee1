import { decidePermission } from '#shared/permissions.ts';
import type { Call } from '../core/operation.ts';
import { readTaskSettings } from '../files/files.ts';
import type { TaskReader } from './store/rows.ts';

/** Reads tasks with the rights of whoever calls. */
export const readerOf = ({ db, doctor, user }: Call): TaskReader => ({
  db,
  doctor,
  boards: readTaskSettings({ db, doctor }).boards,
  mayReadRecords: decidePermission('patients.profile', user),
});

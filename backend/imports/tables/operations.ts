import { basename } from 'node:path';
import { count, filled, oneOf } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { askProcess } from '../../core/processes/process.ts';
import { requireDatabases, requireRightsSomewhere } from '../rights.ts';
import type { exploreTasks } from './explore.child.ts';

const needs = 'settings.access';

const explorer = askProcess<typeof exploreTasks>('imports-explore', { silenceMs: 60_000, heapMb: 2048 });

const folder = filled;
const ending = oneOf('.dbf', '.db');
const most = count(20, 100_000);
/** The name of a file in the folder, never a path out of it. */
const file = filled.refine((name) => basename(name) === name && !name.includes('\\'));

/** Shows the tables of another program as they are: for support, and to check a folder before its import. */
export const tableOperations = {
  'list-record-tables': operation('computer', {
    needs,
    input: { folder, ending },
    paths: [['folder']],
    async run(input, call) {
      requireDatabases();
      await requireRightsSomewhere(call);
      return explorer.list(input.folder, input.ending);
    },
  }),
  'read-record-table': operation('computer', {
    needs,
    input: { folder, file, most },
    paths: [['folder']],
    async run(input, call) {
      requireDatabases();
      await requireRightsSomewhere(call);
      return explorer.read(input.folder, input.file, input.most);
    },
  }),
  'copy-record-tables': operation('computer', {
    needs,
    input: { folder, ending, file: file.optional(), most },
    paths: [['folder']],
    async run({ folder: chosen, ...wanted }, call) {
      requireDatabases();
      await requireRightsSomewhere(call);
      return explorer.copy(chosen, wanted);
    },
  }),
};

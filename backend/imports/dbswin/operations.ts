/*
 * Offers the three steps of taking in a DBSWIN folder: scanning it, searching a patient for an
 * owner, and importing. The scan returns figures and the owners of the pending images; the import
 * takes the decisions about them by the same owner keys. Each step first makes sure that the
 * caller may import for the window's doctor.
 */
import { z } from 'zod';
import { filled, flag, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Call, operation } from '../../core/operation.ts';
import { work } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { dbswinReader } from '../../imaging/imaging.ts';
import { requireImportRights } from '../rights.ts';
import { requireNoRun } from '../run/report.ts';
import { type RunTools, runningImport } from '../run/run.ts';
import { findImageOwners, ownerKey, searchImageOwner } from './find-owners.ts';
import { importImages } from './import-images.ts';
import { tellApart } from './tell-apart.ts';

const needs = 'settings.access';

/** The window's doctor, if the caller may import for him. */
async function requireDoctor(call: Call): Promise<DoctorCode> {
  const doctor = call.doctorIfAny ?? refuse('doctor_not_found');
  await requireImportRights(call, [doctor]);
  return doctor;
}

/** The images of DBSWIN's own folders, taken in once. New ones come by the settings of imaging. */
export const dbswinOperations = {
  'scan-dbswin-folder': operation('computer', {
    needs,
    input: { folder: filled },
    paths: [['folder']],
    async run({ folder }, call) {
      const doctor = await requireDoctor(call);
      const scan = async ({ progress, signal }: Pick<RunTools, 'progress' | 'signal'>) => {
        const { items, folders, unreadable } = await dbswinReader(signal)
          .scan(folder, { report: (part) => progress(part) })
          .catch((error) => refuseMissing(error, folder));
        const db = databaseOf(doctor);
        const { images } = tellApart(db, items);
        const pending = images.filter(({ isKnown }) => !isKnown);
        // Cuts "2024-05-06T09:30" to its day and drops images without a date. Sorting as text
        // gives the right order because the year comes first.
        const days = items.flatMap(({ takenAt }) => takenAt?.slice(0, 10) ?? []).sort();
        // Patients, days and bytes are taken from all items, duplicates included, while `total`
        // and `pending` count each image once.
        return {
          ...{ folders, unreadable, total: images.length, pending: pending.length },
          patients: new Set(items.map(ownerKey)).size,
          first: days[0] ?? null,
          last: days.at(-1) ?? null,
          bytes: items.reduce((sum, { bytes }) => sum + bytes, 0),
          owners: await findImageOwners(db, pending),
        };
      };
      return work('dbswin-scan', doctor, scan, folder);
    },
  }),

  'search-dbswin-patients': operation('computer', {
    needs,
    input: { q: shortText },
    run: async ({ q }, call) => searchImageOwner(databaseOf(await requireDoctor(call)), q),
  }),

  'import-dbswin-folder': operation('computer', {
    needs,
    input: {
      folder: filled,
      skipsKnown: flag.default(true),
      decisions: z.record(z.string(), z.union([rowId, oneOf('skip')])).default({}),
      documentsDisk: filled.nullable().default(null),
    },
    paths: [['folder']],
    // Both checks for another import come before the work is started, so a refused call changes
    // nothing about the one that is running.
    async run(images, call) {
      const doctor = await requireDoctor(call);
      requireNoRun();
      // A second call would otherwise get the outcome of the first.
      if (runningImport()) refuse('import_running');
      // Errors of single files are dealt with inside the import. What arrives here has ended the
      // run as a whole.
      return work('import-run', null, (tools) =>
        importImages(doctor, images, tools).catch((error) => refuseMissing(error, images.folder)),
      );
    },
  }),
};

const refuseMissing = (error: NodeJS.ErrnoException, folder: string): never => {
  // An error without a code, a full disk (ENOSPC) or a refusal made further down doesn't match and
  // is thrown on unchanged. Only a folder that can't be reached or read becomes
  // "import_unreadable".
  if (/^(ENOENT|ENOTDIR|EACCES|EPERM|EIO)$/.test(error.code ?? ''))
    refuse('import_unreadable', { file: folder });
  throw error;
};

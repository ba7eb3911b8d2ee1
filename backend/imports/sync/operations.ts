/*
 * Offers the calls for choosing the other program a doctor works with and for taking over its
 * patients. Saved settings go to the doctor's database, and the patient calls hand the doctor's
 * data to the synchronisation. Each call needs the permission for the settings.
 */
import { z } from 'zod';
import { type ExternalSystem, externalSystems, isSynchronised } from '#shared/external-systems.ts';
import { filled } from '../../core/calls/fields.ts';
import { requirePermission } from '../../core/calls/permission.ts';
import { announce } from '../../core/events.ts';
import { pathTranslatorFor } from '../../core/files/logon-drives.ts';
import { operation } from '../../core/operation.ts';
import { describeExternalSystem, setExternalSystem } from './external-system.ts';
import { lastSynchronisation, reviewWaitingPersons, synchronisePatients } from './synchronise.ts';

const needs = 'settings.access';

export const syncOperations = {
  'get-external-system': operation('GET external-system', {
    needs,
    reads: 'settings',
    run: (_, { db }) => describeExternalSystem(db),
  }),
  'save-external-system': operation('POST external-system', {
    needs,
    input: {
      name: z.enum(Object.keys(externalSystems) as ExternalSystem[]).nullable(),
      settings: z.record(z.string(), z.string()).default({}),
    },
    paths: [['settings', 'folder']],
    async run({ name, settings }, call) {
      const { folder } = settings;
      // A service, which may read it later, has no drive letters of a person.
      const through = folder && (await pathTranslatorFor([folder]))?.through;
      // Saving also ends a pause. Without a name, the settings stored for the programs are kept;
      // without a translator, the folder is stored as it was given.
      setExternalSystem(call, name, through ? { ...settings, folder: through(folder) } : settings);
      // The state of the synchronisation is read under 'imports', and both the program and the
      // pause it shows may just have changed.
      announce('imports', null);
    },
  }),

  /** The program from which patients are taken over regularly, and how it went; null without one. */
  'get-patient-sync': operation('GET patient-sync', {
    needs,
    reads: 'imports',
    run(_, { db, doctor }) {
      const { name, isPaused } = describeExternalSystem(db);
      // Null also stands for a program that is chosen but isn't synchronised.
      return isSynchronised(name) ? { name, isPaused, last: lastSynchronisation(doctor) } : null;
    },
  }),
  'synchronise-patients': operation('POST patient-sync', {
    needs,
    seconds: 1800,
    run(_, call) {
      // Access to the settings isn't enough here: the run also needs the permission for patient
      // profiles, checked before it begins.
      requirePermission(call, 'patients.profile');
      return synchronisePatients(call.doctor);
    },
  }),
  'review-waiting-persons': operation('POST patient-sync/review', {
    needs,
    input: { replaces: filled.optional() },
    run: ({ replaces }, { doctor }) => reviewWaitingPersons(doctor, replaces),
  }),
};

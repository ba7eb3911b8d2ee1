import type { DoctorCode } from '../core/data/doctor-code.ts';
import { onHook } from '../core/data/hooks.ts';
import { announce } from '../core/events.ts';
import { defineFeature } from '../core/feature.ts';
import { beforeDoctorRemoval } from '../doctors/doctors.ts';
import { beforeCardDeletion, patientTables, readCard } from '../patients/patients.ts';
import { consultationOperations } from './consultations/consultation-operations.ts';
import { joinDrafts } from './consultations/drafts.ts';
import { seedDemo } from './demo/demo.ts';
import { exchangedRecord } from './exchange-tables.ts';
import { chronicListOperations } from './fixed-data/chronic-list-operations.ts';
import { fixedDataOperations } from './fixed-data/fixed-data-operations.ts';
import { findKeepers, fixedDataSeenBy } from './fixed-data/home.ts';
import { fetchTexts, joinTexts, passAllTextsOn, passTextsOn } from './fixed-data/keepers.ts';
import './fixed-data/tell-colleagues.ts';
import { aggregateOperations } from './history/aggregate-operations.ts';
import { memoOperations } from './memos.ts';
import { recordTables } from './patient-tables.ts';
import { applyDietitianLayout } from './settings.ts';
import { recordSettingsOperations } from './settings-operations.ts';

export const record = defineFeature({
  operations: {
    ...aggregateOperations,
    ...consultationOperations,
    ...fixedDataOperations,
    ...chronicListOperations,
    ...memoOperations,
    ...recordSettingsOperations,
  },
  changes: ['record', 'fixedData', 'recordTypes', 'consultationTemplates'],
  extensions: [
    ...recordTables.map(patientTables.add),
    ...exchangedRecord,
    beforeCardDeletion.add((here, patientId) => passTextsOn(here, patientId)),
    beforeDoctorRemoval.add((here) => passAllTextsOn(here)),
  ],
  demo: { step: 'records', weight: 1, seed: seedDemo },
  hooks: [
    onHook('doctor-created', (db, { doctor }) => applyDietitianLayout({ db, doctor })),
    onHook('patients-merging', (db, { doctor, survivorId, goneId }) => {
      joinTexts({ db, doctor }, survivorId, goneId);
      joinDrafts(db, survivorId, goneId);
      for (const kind of ['record', 'fixedData'] as const) announce(kind, doctor, { patientId: survivorId });
    }),
    onHook('patient-usage', (db, usage) => {
      const here = { db, doctor: usage.doctor };
      usage.fixedDataSeenBy.push(...fixedDataSeenBy(here, usage.patientId));
      usage.fixedDataKeepers.push(...findKeepers(here, usage.patientId).map(({ doctor }) => doctor));
    }),
    onHook('patient-changed', (db, { doctor, patientId, formerly, isDeletedOrRestored }) => {
      if (isDeletedOrRestored) fetchTexts({ db, doctor }, patientId);
      // By its number, an open record finds what the colleagues note.
      if (formerly && formerly.matricule !== readCard(db, patientId)?.matricule)
        announce('fixedData', doctor, { patientId });
    }),
  ],
});

declare module '../core/events.ts' {
  interface Changes {
    /** Anything in a patient's history: consultations, memos, documents, files. */
    record: { patientId: number };
    /** A patient's fixed texts or chronic treatment lists, here or on a colleague's card of the same person. */
    fixedData: { patientId: number; isColleagues?: true };
    /** The types of consultation texts and of fixed data. */
    recordTypes: undefined;
    consultationTemplates: undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    /** A consultation was written, perhaps as a session of a course. Its day is local. */
    'consultation-added': {
      doctor: DoctorCode;
      patientId: number;
      consultationId: number;
      day: string;
      courseId?: number | null;
    };
    /** A consultation was given another day, as it is local. */
    'consultation-moved': { doctor: DoctorCode; consultationId: number; day: string };
    /** A consultation was deleted: what links to it drops the link. */
    'consultation-removed': { doctor: DoctorCode; consultationId: number };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    record:
      | 'Consultation templates are only available for active text blocks'
      | 'History entry not found'
      | 'chronic_list_missing'
      | 'colleague_away'
      | 'consultation_template_name_taken'
      | 'document_of_colleague';
  }
}

import type { Cents } from '#shared/money.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { sql } from '../core/database.ts';
import { defineFeature } from '../core/feature.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';
import type { PatientRow } from './cards/card.ts';
import { cardOperations } from './cards/operations.ts';
import { type PatientTable, patientTables } from './cards/patient-tables.ts';
import { seedDemo } from './demo/demo.ts';
import { familyOperations } from './family/operations.ts';
import { propagateCardTask } from './practice/colleagues.ts';
import { practiceOperations } from './practice/operations.ts';
import { searchOperations } from './search/operations.ts';
import { setCurrentPatient } from './search/recent-patients.ts';

const tables: PatientTable[] = [
  { table: 'pinned_patients', category: null },
  { table: 'patient_relations', category: null },
  // No feature owns this yet, but an existing database may hold rows in it.
  { table: 'dossier_document_emails', category: null },
];

export const patients = defineFeature({
  operations: { ...searchOperations, ...cardOperations, ...familyOperations, ...practiceOperations },
  outbox: [propagateCardTask],
  extensions: [
    ...tables.map(patientTables.add),
    exchangeTables.add({
      table: 'patients',
      category: 'patients',
      skipColumns: ['remote_temp_id', 'gecamed_physician_id'],
    }),
    exchangeTables.add({ table: 'patient_contacts', category: 'patients', naturalKey: ['name', 'email'] }),
    exchangeTables.add({
      table: 'patient_relations',
      category: 'patients',
      // A relation to nobody can't be stored.
      where: sql`related_patient_id IS NULL
        OR related_patient_id IN (SELECT id FROM patients WHERE deleted_at IS NULL)`,
      refs: { related_patient_id: 'patients', related_contact_id: 'patient_contacts' },
      naturalKey: ['patient_id', 'related_patient_id', 'related_contact_id'],
      followParent: 'patient_id',
    }),
    ...leaveOut('practice', 'deleted_patients', 'pinned_patients', 'same_person_answers'),
  ],
  demo: { step: 'patients', weight: 1, seed: seedDemo },
  windowClosed: (window) => void setCurrentPatient(window, null),
  changes: ['patients', 'pinnedPatients', 'recentPatients'],
});

declare module '../core/events.ts' {
  interface Changes {
    patients: undefined;
    pinnedPatients: undefined;
    /** Whose records were opened last on this computer. */
    recentPatients: undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    /** A card's identity changed, here or at a colleague who shares the patient, or the card came or went. */
    'patient-changed': {
      doctor: DoctorCode;
      patientId: number;
      /** The card before an edit, here or at a colleague's. */
      formerly?: PatientRow;
      isDeletedOrRestored?: boolean;
    };
    /** Two cards are about to merge. A handler joins the rows of which a card can have only one. */
    'patients-merging': { doctor: DoctorCode; survivorId: number; goneId: number };
    /** Cards are about to lose their account in the patient app, to none or to another one. */
    'app-account-left': { doctor: DoctorCode; account: number };
    /**
     * Collects what depends on a card. A handler adds what is still owed on its invoices, the colleagues who see its
     * fixed data, and those who would keep them if it were deleted: the first one gets them.
     */
    'patient-usage': {
      doctor: DoctorCode;
      patientId: number;
      openAmounts: Cents[];
      fixedDataSeenBy: DoctorCode[];
      fixedDataKeepers: DoctorCode[];
    };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    patients:
      | 'birth_date_missing'
      | 'matricule_in_use'
      | 'patient_missing'
      | 'patient_number_taken'
      | 'patient_removed'
      | 'same_person_unknown'
      | 'patients_differ';
  }
}

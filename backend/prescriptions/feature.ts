/*
 * Joins the prescription modules into one feature: their operations, sample data, change event and
 * extensions. The module declarations below add this feature's names to interfaces of the core, so
 * that its events, hooks and refusals are type-checked wherever they are used. They exist for the
 * compiler alone and do nothing at run time.
 */
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { defineFeature } from '../core/feature.ts';
import { historyReaders, patientDocuments } from '../record/record.ts';
import { checkOperations } from './check.ts';
import { seedDemo } from './demo.ts';
import { exchangedPrescriptions } from './exchange-tables.ts';
import { getMedicationsList, medicationOperations } from './medication-lists.ts';
import { prescriptionDocuments } from './patient-documents.ts';
import { settingsOperations } from './settings.ts';
import type { PrescriptionTable } from './store.ts';
import { templateOperations } from './templates.ts';
import { getTexts, textOperations } from './texts.ts';

/**
 * The operations are spread into one object, where a later entry would replace an earlier one of
 * the same name. Names must therefore differ across all five groups.
 */
export const prescriptions = defineFeature({
  operations: {
    ...textOperations,
    ...medicationOperations,
    ...templateOperations,
    ...settingsOperations,
    ...checkOperations,
  },
  demo: { step: 'prescriptions', weight: 1, seed: seedDemo },
  changes: ['prescriptionTemplates'],
  extensions: [
    historyReaders.add({ texts: getTexts, medicationsList: getMedicationsList }),
    ...prescriptionDocuments.map(patientDocuments.add),
    ...exchangedPrescriptions,
  ],
});

/**
 * The key matches the name listed under changes above; the event carries no data.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** The templates and their categories. */
    prescriptionTemplates: undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    /** A prescription or letter was added, edited or deleted. `staleCopyId` is its former copy in the patient app. */
    'prescription-changed': {
      doctor: DoctorCode;
      table: PrescriptionTable;
      id: number;
      patientId: number;
      staleCopyId: number | null;
      isImport?: boolean;
    };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    prescriptions: 'prescription_issued' | 'prescription_missing' | 'prescription_template_missing';
  }
}

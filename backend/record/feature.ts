import { defineFeature } from '../core/feature.ts';
import { patientTables } from '../patients/patients.ts';
import { recordTables } from './patient-tables.ts';
import { recordSettingsOperations } from './settings-operations.ts';

export const record = defineFeature({
  operations: { ...recordSettingsOperations },
  extensions: recordTables.map(patientTables.add),
});

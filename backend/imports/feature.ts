import { defineFeature } from '../core/feature.ts';
import { patientTables } from '../patients/patients.ts';

export const imports = defineFeature({
  extensions: [
    patientTables.add({ table: 'import_people', category: null }),
    patientTables.add({ table: 'import_references', category: null }),
  ],
});

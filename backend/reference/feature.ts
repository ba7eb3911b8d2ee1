import { defineFeature } from '../core/feature.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';
import { referenceOperations } from './operations.ts';

export const reference = defineFeature({
  operations: referenceOperations,
  changes: ['reference', 'drugs'],
  extensions: [
    // A request names an analysis by its id, which a code keeps for good.
    exchangeTables.add({
      table: 'cns_codes_official',
      category: 'settings',
      naturalKey: ['code', 'label'],
      skipColumns: ['nomenclature_no'],
      isPointedTo: true,
      keepsRows: true,
    }),
    ...leaveOut(
      'copies',
      'medications_b1cns_registry',
      'medications_cns_registry',
      'medications_esante_registry',
      'medications_vmp_registry',
    ),
  ],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A reference list was loaded. */
    reference: undefined;
    /** A typed name has joined a doctor's drug search list. */
    drugs: undefined;
  }
}

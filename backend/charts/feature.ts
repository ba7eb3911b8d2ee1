/*
 * Ties the charts into the program: their operations, their change event, their part in the
 * history and in the exchange of tables, and their demo data.
 */
import { defineFeature } from '../core/feature.ts';
import { exchangeTables, leaveOut } from '../db/exchange-tables.ts';
import { historyReaders } from '../record/record.ts';
import { seedDemo } from './demo.ts';
import { chartOperations } from './operations.ts';
import { listPerioExams } from './perio-exams.ts';

export const charts = defineFeature({
  operations: chartOperations,
  changes: ['growthPercentiles'],
  extensions: [
    historyReaders.add({ perioExams: listPerioExams }),
    exchangeTables.add({ table: 'perio_exams', category: 'documents' }),
    ...leaveOut('copies', 'growth_percentiles'),
  ],
  demo: { step: 'charts', weight: 1, seed: seedDemo },
});

/**
 * Makes the name of the change known to the type checker; `undefined` means that it carries no
 * details.
 */
declare module '../core/events.ts' {
  interface Changes {
    growthPercentiles: undefined;
  }
}

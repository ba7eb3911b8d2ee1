import { defineFeature } from '../core/feature.ts';
import { historyReaders } from '../record/record.ts';
import { seedDemo } from './demo.ts';
import { chartOperations } from './operations.ts';
import { listPerioExams } from './perio-exams.ts';

export const charts = defineFeature({
  operations: chartOperations,
  changes: ['growthPercentiles'],
  extensions: [historyReaders.add({ perioExams: listPerioExams })],
  demo: { step: 'charts', weight: 1, seed: seedDemo },
});

declare module '../core/events.ts' {
  interface Changes {
    growthPercentiles: undefined;
  }
}

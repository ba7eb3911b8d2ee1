import { startAlertMessagePoller } from './app/alerts.ts';
import { servePdf } from './app/pdf.ts';
import { startPublishedIndexes } from './billing/cns-indexes.ts';
import { replayJournal } from './core/journal.ts';
import type { Feature } from './core/operation.ts';

/** What starts with the back end, in this order, and stops in the reverse one. */
export const features: Feature[] = [
  { start: replayJournal },
  { start: startAlertMessagePoller },
  { start: servePdf },
  { start: startPublishedIndexes },
];

/*
 * Joins the scanner and text recognition operations into one feature. Scanned pages last no longer
 * than their window: closing it discards its own, and prepare discards all that are left.
 */
import { defineFeature } from '../core/feature.ts';
import { ocrOperations } from './ocr.ts';
import { discardAllPages, discardPagesOfWindow } from './pages.ts';
import { scannerOperations } from './scanner-operations.ts';

export const scanning = defineFeature({
  operations: { ...scannerOperations, ...ocrOperations },
  prepare: discardAllPages,
  windowClosed: discardPagesOfWindow,
});

/**
 * Merges these codes into the shared Refusals interface. It exists for the type checker only and
 * adds nothing at run time.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    scanning:
      | 'scanner_unsupported'
      | 'scanner_busy'
      | 'scanner_no_device'
      | 'scanner_timeout'
      | 'scanner_feeder_empty'
      | 'scanner_feeder_unavailable'
      | 'scanner_failed'
      | 'scan_page_unreadable'
      | 'No scanned images to recognize'
      | 'ocr_agreement'
      | 'ocr_daily_limit'
      | 'ocr_network_limit'
      | 'ocr_unreachable'
      | 'ocr_file_type'
      | 'ocr_too_large'
      | 'ocr_failed';
  }
}

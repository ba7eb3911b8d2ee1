/* What other features may use of the scanner. */

export { buildScannedPagesPdf } from './pages.ts';

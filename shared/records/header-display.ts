/** What the head of a patient's record shows; a doctor chooses it for himself. */
export const patientHeaderDisplayDefaults = {
  showMatricule: true,
  showAge: true,
  showSex: true,
  showTabs: false,
  showCopyButton: false,
  showPrintButton: false,
  showPrintButtonInHeader: false,
  showScannerIcon: false,
  showNotes: false,
  showRemarkableSyncButton: false,
  copyTemplate: '',
};
export type PatientHeaderDisplay = typeof patientHeaderDisplayDefaults;

/** A stored choice made whole, however an earlier version wrote it. */
export function normalizePatientHeaderDisplay(
  value: unknown,
  defaults: PatientHeaderDisplay = patientHeaderDisplayDefaults,
): PatientHeaderDisplay {
  const stored = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>;
  // The tabs once were a list of pinned patients.
  const known = { ...stored, showTabs: stored.showTabs ?? stored.showPinnedPatients };
  const read = Object.entries(defaults).map(([name, fallback]) => [
    name,
    typeof fallback === 'boolean'
      ? readHeaderSwitch(known[name as keyof typeof known], fallback)
      : readHeaderText(known[name as keyof typeof known], fallback),
  ]);
  return Object.fromEntries(read);
}

export function readHeaderSwitch(value: unknown, fallback: boolean): boolean {
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return value !== 0;
  const word = typeof value === 'string' ? value.trim().toLowerCase() : '';
  if (['1', 'true', 'yes'].includes(word)) return true;
  return ['0', 'false', 'no'].includes(word) ? false : fallback;
}

export const readHeaderText = (value: unknown, fallback: string): string =>
  ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : fallback;

/** The kinds of document that can go to the patient's app by themselves, and whether they do by default. */
const defaults = {
  medications: true,
  analyses: true,
  texts: true,
  regiboxPdf: true,
  regiboxLabData: true,
  scans: true,
  uploads: true,
  remarkable: false,
};

export type MobileDocumentCategory = keyof typeof defaults;
export type PatientMobileDocumentSettings = Record<MobileDocumentCategory, boolean>;

/** Completes any stored or received value. What isn't a boolean takes its default. */
export function normalizeMobileDocumentSettings(value: unknown): PatientMobileDocumentSettings {
  const stored: Record<string, unknown> = Object(value);
  const entries = Object.entries(defaults).map(([category, isOn]) => [
    category,
    typeof stored[category] === 'boolean' ? stored[category] : isOn,
  ]);
  return Object.fromEntries(entries);
}

interface Source {
  /** The file comes from a stranger: its name and type are restricted, and copies are marked as downloads. */
  isUntrusted?: true;
  /** Users can't change the document's date. */
  hasFixedDate?: true;
  /** The document is neither listed nor deleted by users. */
  isProtected?: true;
}

/** The ways in which a document arrives, by the value stored in `files.source`. */
const fileSources = {
  upload: {},
  import: {},
  scan: {},
  /** Pages that an AI has filed: nobody has checked for whom, so they don't go to the patient's app. */
  'scan-ai': {},
  regibox: { hasFixedDate: true },
  remarkable: {},
  dicom: {},
  dbswin: {},
  sidexis: {},
  'from-patient': { isUntrusted: true },
  'cns-original': { isProtected: true },
} satisfies Record<string, Source>;
export type FileSource = keyof typeof fileSources;

/** Databases may hold other sources, which have no special rules. */
export const sourceRules = (source: string | null): Source => fileSources[source as FileSource] ?? {};

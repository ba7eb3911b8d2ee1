/*
 * How Gestomed names its tables, columns and settings. No real data folder was at hand: the lines marked "guess" are
 * plain guesses, and the rest is from descriptions. Correct them here; readers, checks and test folders follow.
 */

import type { TableLayout } from '../table-layout.ts';

const layout = {
  clients: {
    keys: 'CLT_NO',
    columns: `NOM PRENOM NOM2 MATRICULE CODE_POST BP RUE NO LIEU TEL TELBUREAU EMAIL CAISSE_MAL TITRE DATE_NAISS
      ASSTITRE ASSPRENOM ASSNOM URGENTTXT CAISSE_SUP REMARQUES`,
  },
  cltsuppl: { keys: 'CLT_NO', columns: 'LASTUPDT SECTION MEDTRAIT ASS_MATR TEXTMESS' },
  medicam: { keys: 'CLT_NO', columns: 'TXT' },
  rtfnotes: { keys: 'CLT_NO', columns: 'TXT' },
  rtfn2: { keys: 'CLT_NO', columns: 'TXT' },
  rtfn3: { keys: 'CLT_NO', columns: 'TXT' },
  ordonn: { keys: 'CLT_NO', columns: 'ORDTXT ORDFREE ORD_DT' },
  cltimage: { keys: 'CLT_NO', columns: 'IMAGE IMG_DT REMARQUES' }, // the columns: guess
  document: { keys: 'CLT_NO', columns: 'DOC_NO DOC_DT CONCERNE REMARQUES' },
  patdoc: { keys: 'CLT_NO', columns: 'DOC DDATE EXP SUITES REM' },
  ordtxt: { keys: '', columns: 'DESIG PRESENTAT DEF_DOSAGE' },
} as const satisfies Record<string, TableLayout>;

export type GestomedTable = keyof typeof layout;
export const gestomedLayout: Readonly<Record<GestomedTable, TableLayout>> = layout;
export const gestomedTables = Object.keys(layout) as GestomedTable[];

/** An import without one of these would lose whole records, so a damaged one is refused. */
export const requiredTables: readonly GestomedTable[] = ['clients', 'rtfnotes', 'ordonn'];

/** The registers in which a doctor writes freely about a patient, by date. */
export const noteTables = ['rtfnotes', 'rtfn2', 'rtfn3'] as const satisfies readonly GestomedTable[];

/** The tables of documents, with the columns that name the file, its day and what it is. */
export const documentTables = {
  cltimage: { file: 'IMAGE', day: 'IMG_DT', title: 'REMARQUES' },
  document: { file: 'DOC_NO', day: 'DOC_DT', title: 'CONCERNE' },
  patdoc: { file: 'DOC', day: 'DDATE', title: 'EXP' },
} as const satisfies Partial<Record<GestomedTable, { file: string; day: string; title: string }>>;
export type DocumentTable = keyof typeof documentTables;

/** What "CONCERNE" says of a document that nobody has described. */
export const UNDESCRIBED = 'ImportFile';

/** The file beside the tables, and its section with the doctor's own names for the registers, each by its table: a guess. */
export const [SETTINGS_FILE, REGISTERS_SECTION] = ['med.ini', 'registres'];

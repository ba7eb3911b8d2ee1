/*
 * How Praxis names its tables and columns. No real export was at hand: the lines marked "guess" are plain guesses, and the
 * rest is from descriptions. Correct them here; readers, checks and test exports follow.
 */

import type { TableLayout } from '../table-layout.ts';

/** The physician who wrote a record, where the table says it. A guess. */
const author = 'REFDOC';

const layout = {
  Patients: {
    keys: 'PATCODE',
    columns: `REFDOC FORNAME NAME FULLNAME MAIDENNAME MATRICULE BIRTHDATE SEX STREET BUILDING POSTCODE LOCALITY COUNTRY GSM
      TEL1 TEL2 EMAIL EMAIL2 NHS TITLE ANTECED PROBLEMS ALLERGY TREATMENT VACCIN`, // from ANTECED on: guess
  },
  Doctors: { keys: 'DOCCODE', columns: 'FULLNAME MATRICULE CABINET' },
  Users: { keys: 'REFDOC', columns: 'FULLNAME CODE' },
  Mds: { keys: 'REFPAT', columns: `MDSDATEE MDSTIMEE MDSDATA NOTABENE ICD10E ${author}` },
  Dsf: {
    keys: 'REFPAT',
    columns: `DSFDATE DSFTIME UID DSFDATA CLASSDSF REFMDS SERIAL TITLE ${author}`, // "TITLE": guess
  },
  Labo: { keys: 'REFPAT', columns: `MATRICULE UID XML DATERECEIVED DATECREATED ${author}` },
  Scan: { keys: 'REFPAT', columns: `UID IMG DATEDSF ${author}` },
  Invoice: {
    keys: 'INVNUMBER REFPAT',
    columns: 'REFDOC INVDATE INVAMOUNT ACCNUMBER DATEACC RAPPEL RESERVE CNSREPID CNSMEMID', // the last two: guess
  },
  Acts: { keys: 'INVNUMBER', columns: 'TARIF DESC QTY TOTAL FIRSTDATE' },
  Payment: { keys: 'INVNUMBER', columns: 'PAYAMOUNT PAYDATE PAYBANK PAYMODE REL' },
} as const satisfies Record<string, TableLayout>;

export type PraxisTable = keyof typeof layout;
export const praxisLayout: Readonly<Record<PraxisTable, TableLayout>> = layout;
export const praxisTables = Object.keys(layout) as PraxisTable[];

/** Without these, there is nothing to import. */
export const requiredTables: readonly PraxisTable[] = ['Patients', 'Mds', 'Dsf'];

/** An import goes on if one of these is missing or damaged. Without any other, invoices or records would be wrong. */
export const optionalTables: ReadonlySet<PraxisTable> = new Set(['Doctors', 'Users', 'Labo', 'Scan']);

/** Columns by which the tables find each other. */
export const codeColumns: ReadonlySet<string> = new Set(
  'PATCODE REFPAT REFDOC DOCCODE REFMDS INVNUMBER UID'.split(' '),
);

/** A fixed text of the patient's card, and the type that it goes to unless the user chooses another. */
export interface FixedField {
  column: string;
  label: string;
  /** One of the types that every database has: problems, chronic treatments, allergies, antecedents. */
  typeId: number;
}

/** Columns and labels are guesses. */
export const fixedFields: readonly FixedField[] = [
  { column: 'PROBLEMS', label: 'Problèmes en cours', typeId: 1 },
  { column: 'TREATMENT', label: 'Traitements chroniques', typeId: 2 },
  { column: 'ALLERGY', label: 'Allergies', typeId: 3 },
  { column: 'ANTECED', label: 'Antécédents', typeId: 4 },
  { column: 'VACCIN', label: 'Vaccinations', typeId: 4 },
];

/** What the keys of a fixed text stand for: "TABAC=oui". All but EXACLI are guesses. */
export const memoKeys: Readonly<Record<string, string>> = {
  EXACLI: 'Examen clinique',
  TABAC: 'Tabac',
  ALCOOL: 'Alcool',
  SPORT: 'Sport',
  PROFESSION: 'Profession',
};

/** The names under which a document's own file may lie in the documents folder. But the ending, a guess. */
export const filesOfDocument = (uid: string): string[] =>
  ['', 'xT', 'xP'].map((start) => `${start}${uid}.dsf`);

/** The identifiers of the CNS's answer and of the fee note. Guesses. */
export const cnsIdColumns = ['CNSREPID', 'CNSMEMID'] as const;

/** What `PAYBANK` stands for where it isn't a bank. Guesses. */
export const paymentMethods: Readonly<Record<string, string>> = {
  CASH: 'cash',
  CAISSE: 'cash',
  CARD: 'card',
  CARTE: 'card',
  VISA: 'card',
};

/** The insurers that `NHS` stands for. Guesses; any other code stays as it is. */
export const insurers: Readonly<Record<string, string>> = {
  1: 'CNS',
  2: 'CMFEP',
  3: 'CMFEC',
  4: 'EMCFL',
  5: 'RCAM',
};

/** The kinds of picture that a binary cell names before its bytes. */
export const pictureTypes: Readonly<Record<string, string>> = {
  TBitmap: 'bmp',
  TJPEGImage: 'jpg',
  TPngImage: 'png',
  TPNGObject: 'png',
  TGIFImage: 'gif',
  TMetafile: 'emf',
  TIcon: 'ico',
};

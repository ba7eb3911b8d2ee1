/*
 * How SIMS Medicus names its tables and columns. No real data folder was at hand: the lines marked "guess" are plain
 * guesses, and the rest is from descriptions. Correct them here; readers, checks and test folders follow.
 */

import type { TableLayout } from '../table-layout.ts';

export interface MedicusTable extends TableLayout {
  /** Rows marked as deleted are read too, with their mark. */
  withDeleted?: true;
  /** Nothing is imported if it is damaged: without it, records would lose their person, or invoices their acts. */
  isRequired?: true;
}

/** In the folder "comm". */
const common = {
  doc: { keys: '', columns: 'NOM SPECI DOC_CLE DOC_COD' }, // the last two: guess
  caisse: { keys: 'CAISSE_CLE', columns: 'CAISSE_COD' },
  patient: {
    keys: 'PAT_CLE',
    columns: `PAT_NOM PAT_MAT PAT_LOC PAT_ASS PAT_FIX PAT_SEX PAT_MEP PAT_EMAIL PAT_ADR PAT_PYS CAISSE_CLE PAT_MES`,
    isRequired: true,
  },
  mep: { keys: 'PAT_CLE', columns: 'MED_NOM' },
  dosierh: { keys: 'DOS_CLE PAT_CLE', columns: 'DOS_TXT', withDeleted: true, isRequired: true },
  // A consultation is known by its case, its day and its time. The columns of the last two are guesses.
  dosm: { keys: 'DOS_CLE', columns: 'DOS_DCRE DOS_HCRE DOS_DAT DOS_RES' },
  dosl: { keys: 'DOS_CLE', columns: 'DOS_DCRE DOS_HCRE DOS_LIG DOS_TXT' },
  mvtordh: { keys: 'PAT_CLE MVTORD_CLE', columns: 'ACC_DAT DOS_DCRE DOS_HCRE ACC_FIN' },
  mvtordl: { keys: 'MVTORD_CLE', columns: 'MVTORD_LIG MVTORD_TXT' }, // the columns: guess
  cerh: { keys: 'PAT_CLE MVTORD_CLE', columns: 'MVTORD_TYP ACC_DAT' },
  cerl: { keys: 'MVTORD_CLE', columns: 'MVTORD_LIG MVTORD_LIB MVTORD_TXT' }, // the columns: guess
  patmem: { keys: 'PAT_CLE', columns: 'MEM_LIG MEM_TXT' }, // the columns: guess
  docext: { keys: 'PAT_CLE', columns: 'DOC_FIC DOC_EXT DOC_DCRE DOC_HCRE DOC_TXT', withDeleted: true },
} as const satisfies Record<string, MedicusTable>;

/** In the folder of each doctor: "doc01", "doc02". */
const ofDoctor = {
  facture: {
    keys: 'FAC_CLE PAT_CLE',
    columns: 'FAC_DAT FAC_TOT FAC_SEQ FAC_UUID CAISSE_CLE',
    isRequired: true,
  },
  // The acts' columns of this table and the next two are guesses.
  visite: {
    keys: 'FAC_CLE VIS_CLE',
    columns: 'VIS_DAT TARIF_CLE VIS_NBR VIS_MNT',
    withDeleted: true,
    isRequired: true,
  },
  mvt_div: {
    keys: 'VIS_CLE',
    columns: 'MVT_DAT TARIF_CLE MVT_NBR MVT_MNT',
    withDeleted: true,
    isRequired: true,
  },
  payem: { keys: 'FAC_CLE', columns: 'PAYEM_MNT PAYEM_VAL BQE_CLE' },
  pid: {
    keys: 'FAC_CLE',
    columns: 'FAC_PPERS RES_UUID FAC_UUID MVT_UUID PID_DAT TARIF_CLE PID_NBR PID_MNT',
    isRequired: true,
  },
  tarif: { keys: 'TARIF_CLE', columns: 'TARIF_DES' },
} as const satisfies Record<string, MedicusTable>;

export type CommonTable = keyof typeof common;
export type DoctorTable = keyof typeof ofDoctor;
export const commonLayout: Readonly<Record<CommonTable, MedicusTable>> = common;
export const doctorLayout: Readonly<Record<DoctorTable, MedicusTable>> = ofDoctor;

export const doctorFolder = /^doc\d+$/i;

/** Every practice has written something into these. */
export const expectedTables: readonly CommonTable[] = [
  'doc',
  'caisse',
  'dosierh',
  'dosl',
  'mvtordh',
  'mvtordl',
];

/** What a case is called when nobody has named it. A guess. */
export const DEFAULT_CASE_TITLE = 'DOSSIER';

/** The certificates whose lines are the fields of a form, each with its label. */
export const FORM_CERTIFICATE = 'ST';

/** `BQE_CLE` of what the CNS has paid. A guess. */
export const CNS_BANK = 'CNS';

/** What the other keys of `BQE_CLE` stand for. A guess; any other is a bank. */
export const paymentMethods: Readonly<Record<string, string>> = {
  CAI: 'cash',
  CAISSE: 'cash',
  CARTE: 'card',
  VISA: 'card',
};

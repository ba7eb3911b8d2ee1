import type { InvoiceHistoryRow } from '../billing/invoices/invoice-history.ts';
import type { LabTestPrescriptionRow } from '../letters/lab-requests.ts';
import type { PerioExam } from '../perio/chart.ts';
import type { MedicationsListRow, TextEntry } from '../prescriptions/prescription.ts';
import type { ChronicTreatmentList } from './chronic-lists.ts';
import type { Consultation, ConsultationDataType, Draft } from './consultations.ts';
import type { FixedDataRow, FixedDataType } from './fixed-data.ts';
import type { recordKinds, unlistedRecordKinds } from './kinds.ts';

type Kinds = typeof recordKinds & typeof unlistedRecordKinds;
type ListMember = Exclude<
  Kinds[keyof Kinds]['member'],
  'texts' | 'medicationsList' | 'analysesList' | 'perioExams'
>;

/** Every list of a patient's record, by member. */
export interface HistoryMembers extends Record<ListMember, DocumentRow[]> {
  texts: Record<string, TextEntry>;
  medicationsList: MedicationsListRow[];
  analysesList: LabTestPrescriptionRow[];
  perioExams: PerioExam[];
  consultations: Consultation[];
  /** All types, also those switched off. They name the consultations' texts, and differ between doctors. */
  consultationDataTypes: ConsultationDataType[];
  files: PatientFile[];
  memos: PatientMemo[];
  /** Only in a colleague's history. */
  invoices: InvoiceHistoryRow[];
  /** By `authorKey`, who wrote the visits and documents that were taken in from other doctors. */
  authors: Record<string, Origin>;
}

export interface PatientAggregateHistory extends HistoryMembers {
  /** The members that could not be read. They are empty, which must not be shown as "nothing". */
  failed: (keyof HistoryMembers)[];
}

export interface FixedDataMembers {
  fixedDataTypes: FixedDataType[];
  consultationDataTypes: ConsultationDataType[];
  fixedData: FixedDataRow[];
  /** Writing a draft announces nothing, so the drafts of a cached answer are out of date. */
  autoSavings: Draft[];
  fixedDataHistoryTypeIds: number[];
  chronicTreatmentLists: ChronicTreatmentList[];
}

export interface PatientAggregateFixedData extends FixedDataMembers {
  fixedDataHomeDoctorCode: string | null;
  /** The types whose texts aren't at that home, but with the doctor himself. */
  keptFixedDataTypeIds: number[];
  /** An older practice server doesn’t send it to a workstation that is newer. */
  notesElsewhere?: NotesElsewhere[];
  /** The members that could not be read. */
  failed: (keyof FixedDataMembers)[];
}

/** A stored document: its columns, with the parsed `data_json` in `data` where the kind has one. */
export interface DocumentRow {
  id: number;
  patient_id: number;
  /** Local time. */
  created_at: string | null;
  data?: Record<string, unknown>;
  [column: string]: unknown;
}

/** Its times are in UTC. */
export interface PatientMemo {
  id: number;
  patient_id: number;
  text: string;
  created_at: string;
  updated_at: string;
}

/** A file without its extracted text. The child is the latest file that was derived from it. */
export interface PatientFile {
  id: number;
  patient_id: number;
  name: string | null;
  type: string | null;
  source: string | null;
  title: string | null;
  description: string | null;
  content_type: number | null;
  created_at: string | null;
  uploaded_at: string | null;
  backend_file_id: number | null;
  regibox_reference: string | null;
  regibox_examination_status: string | null;
  regibox_titles: string | null;
  regibox_has_lab_data: number | null;
  child_file_id: number | null;
  child_file_name: string | null;
  child_file_type: string | null;
  /** A later lab result says all that this one does. */
  is_replaced: boolean;
  /** It is replaced, and nobody has noted anything on it: the record leaves it out. */
  is_superseded: boolean;
}

/** The colleague whose record something comes from. It never carries an address or a token. */
export interface Origin {
  doctorCode: string;
  doctorName: string;
}

/**
 * A colleague on the same computer who notes more about the patient than his fixed data say here. An empty field would
 * claim that nobody does. What he notes stays with him.
 */
export interface NotesElsewhere extends Origin {
  /** Under which of the doctor's own types, or null if nobody knows, since the colleague's database can't be read. */
  typeIds: number[] | null;
}

export interface OfColleagues<Data> {
  /** Ordered by name. */
  colleagues: (Origin & Data)[];
  /** The colleagues who could not be asked, each with the refusal's code or "fault". */
  failed: (Origin & { code: string })[];
  /** Others were left out because the person has no access to their records, which may hold more. */
  isRestricted: boolean;
}

import { extensionPoint } from '#shared/extension-point.ts';
import type {
  DocumentRow,
  FixedDataMembers,
  HistoryMembers,
  Origin,
  PatientAggregateFixedData,
  PatientAggregateHistory,
} from '#shared/records/aggregate.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { authorKey, type RecordKind, recordKinds, unlistedRecordKinds } from '#shared/records/kinds.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { extensionsOf } from '../../core/feature.ts';
import { refuse } from '../../core/refusal.ts';
import { consultations, getConsultationDataTypes } from '../consultations/consultations.ts';
import { listDrafts } from '../consultations/drafts.ts';
import { hasChronicListVersions, listChronicTreatmentLists } from '../fixed-data/chronic-lists.ts';
import { getFixedDataTypes } from '../fixed-data/fixed-data.ts';
import { type FixedDataHome, findFixedDataHome } from '../fixed-data/home.ts';
import { findNotesElsewhere } from '../fixed-data/notes-elsewhere.ts';
import { listSharedFixedData, sharedTypesWithHistory, typesKeptHere } from '../fixed-data/own-types.ts';
import { memos } from '../memos.ts';
import { patientStore } from '../patient-store.ts';
import { listHistoryFiles } from './files.ts';

type Read<Value> = (db: Database, patientIds: readonly number[]) => Value;
type HistoryReaders = { [Member in keyof HistoryMembers]: Read<HistoryMembers[Member]> };

/** Later features supply or replace members of the history: `historyReaders.add({ invoices: listInvoices })`. */
export const historyReaders = extensionPoint<Partial<HistoryReaders>>();

/** What was exchanged with the CNS is large, and no list shows it. */
const cnsExchange = ['cns_response', 'cns_send_payload', 'cns_send_response'];

/** Lists a kind's documents. A kind with its own storage stays empty until its feature supplies a reader. */
function readerOf({
  table,
  member,
  storage,
}: Pick<RecordKind, 'table' | 'member' | 'storage'>): Read<unknown> {
  if (storage === 'own') return () => emptyOf(member);
  const { list } = patientStore<DocumentRow & { data_json?: string | null }>(table, { omit: cnsExchange });
  if (storage === 'columns') return list;
  return (db, patientIds) =>
    list(db, patientIds).map(({ data_json, ...row }) => ({ ...row, data: JSON.parse(data_json || '{}') }));
}

const emptyOf = (member: string) => (member === 'texts' || member === 'authors' ? {} : []);

const ownReaders: Record<string, Read<unknown>> = {
  ...Object.fromEntries(
    Object.values({ ...recordKinds, ...unlistedRecordKinds }).map((kind) => [kind.member, readerOf(kind)]),
  ),
  consultations: consultations.list,
  consultationDataTypes: getConsultationDataTypes,
  files: listHistoryFiles,
  memos: memos.list,
  invoices: () => [],
  authors: () => ({}),
};

/** Tells which id a stored document has in the database that wrote it, if that is another one. */
export const originalIds = extensionPoint<(db: Database, table: string, id: number) => number | undefined>();

const readersInUse = (): HistoryReaders => Object.assign({}, ownReaders, ...extensionsOf(historyReaders));

/** Returns who wrote a stored document that was taken in from another doctor's database. */
export const authorOf = (
  db: Database,
  table: string,
  { id, patient_id }: { id: number; patient_id: number },
): Origin | undefined => readersInUse().authors(db, [patient_id])[authorKey(table, id)];

/** Nobody changes another doctor's document, or sends it in his own name. */
export function requireOwnDocument(...document: Parameters<typeof authorOf>): void {
  const author = authorOf(...document);
  if (author) refuse('document_of_colleague', { doctor: author.doctorName });
}

/** Reads the whole record. The doctor's own page lists its invoices separately, so they are optional. */
export function getPatientAggregateHistory(
  db: Database,
  patientIds: readonly number[],
  { withInvoices = false } = {},
): PatientAggregateHistory {
  const readers = readersInUse();
  if (!withInvoices) readers.invoices = () => [];
  return readMembers<HistoryMembers>(readers, db, patientIds);
}

/** Reads some parts of the history, for whoever doesn't show the whole record. */
export function readHistoryMembers<Member extends keyof HistoryMembers>(
  db: Database,
  patientIds: readonly number[],
  members: readonly Member[],
): Pick<HistoryMembers, Member> & { failed: Member[] } {
  const readers = readersInUse();
  const wanted = Object.fromEntries(members.map((member) => [member, readers[member]]));
  return readMembers<Pick<HistoryMembers, Member>>(wanted as never, db, patientIds);
}

export function getPatientAggregateFixedData(
  { doctor, db }: DoctorData,
  patientId: number,
): PatientAggregateFixedData {
  const own = { doctor, db, patientId };
  let found: FixedDataHome | undefined;
  // A failed lookup fails only the members that depend on it.
  const home = () => (found ??= findFixedDataHome(own, patientId));
  const members = readMembers<FixedDataMembers>(
    {
      fixedDataTypes: getFixedDataTypes,
      consultationDataTypes: getConsultationDataTypes,
      fixedData: () => listSharedFixedData(own, home()),
      autoSavings: listDrafts,
      fixedDataHistoryTypeIds(db) {
        const typeIds = new Set(sharedTypesWithHistory(own, home()));
        if (hasChronicListVersions(db, patientId)) typeIds.add(CHRONIC_TREATMENT_TYPE);
        return [...typeIds];
      },
      chronicTreatmentLists: listChronicTreatmentLists,
    },
    db,
    [patientId],
  );
  return {
    ...members,
    fixedDataHomeDoctorCode: found?.doctor ?? null,
    keptFixedDataTypeIds: found ? typesKeptHere(own, found) : [],
    notesElsewhere: findNotesElsewhere(own, members),
  };
}

/** A member that can't be read is empty and named in `failed`; the others are still returned. */
function readMembers<Members>(
  readers: { [Member in keyof Members]: Read<Members[Member]> },
  db: Database,
  patientIds: readonly number[],
): Members & { failed: (keyof Members)[] } {
  const members: Record<string, unknown> = {};
  const failed: (keyof Members)[] = [];
  for (const [member, read] of Object.entries<Read<unknown>>(readers)) {
    try {
      members[member] = read(db, patientIds);
    } catch (error) {
      console.error(`[record] ${member} could not be read:`, error);
      members[member] = emptyOf(member);
      failed.push(member as keyof Members);
    }
  }
  return { ...(members as Members), failed };
}

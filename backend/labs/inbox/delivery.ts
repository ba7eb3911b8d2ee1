import { personOfReport } from '#shared/labs/person.ts';
import type { LabReport } from '#shared/labs/report.ts';
import { analysesOf } from '#shared/labs/superseded.ts';
import { compactMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import { foldForKey } from '#shared/text.ts';
import { sql } from '../../core/database.ts';
import type { StoredPart } from '../../files/files.ts';
import type { RegiboxReceipt } from './receipts.ts';
import type { RegiboxScope } from './scope.ts';

/** One result whose bytes are on disk and whose rows are about to be written: a document, its XML, or both. */
export interface Delivery extends Pair<DeliveryPart> {
  scope: RegiboxScope;
  receipt: RegiboxReceipt;
  metadata: Metadata;
  /** The XML's laboratory, else the scope's origin. */
  labKey: string;
  /** The patient whom the delivery names, or the fixed one. */
  patientId: number | null;
  isPatientFixed: boolean;
}

export interface Pair<Part> {
  document?: Part;
  xml?: Part;
}
export const sides = ['document', 'xml'] as const;
export type Side = (typeof sides)[number];

export interface DeliveryPart extends StoredPart {
  /** The posted arrival date, else the time of the save. */
  date: string;
  hasArrivalDate: boolean;
  modifiedAt: string | null;
}

/** For whom a stored delivery is: the person whom it names, and the patient with whom it is filed. */
export type Recipient = Pick<InboxRow, 'person' | 'patientId'>;

export const namesAnother = ({ metadata, patientId }: Delivery, stored: Recipient): boolean =>
  isKnownPerson(metadata.person) && isKnownPerson(stored.person)
    ? metadata.person !== stored.person
    : patientId !== null && stored.patientId !== null && patientId !== stored.patientId;

/** A lab-inbox row of `files`. */
export interface InboxRow {
  id: number;
  parentId: number | null;
  uuid: Buffer | null;
  name: string | null;
  type: string | null;
  sourcePath: string | null;
  patientId: number | null;
  isPatientChosen: number | null;
  contentType: number | null;
  createdAt: string | null;
  seenAt: string | null;
  reference: string | null;
  status: string | null;
  titles: string | null;
  /** Only the XML's row has them. */
  analyses: string | null;
  person: string | null;
  lab: string | null;
  origin: string | null;
  sha256: string | null;
}
export const inboxColumns = sql`id, parent_id AS parentId, uuid, name, type, source_path AS sourcePath,
  patient_id AS patientId, regibox_patient_chosen AS isPatientChosen, content_type AS contentType,
  created_at AS createdAt, regibox_seen_at AS seenAt, regibox_reference AS reference,
  regibox_examination_status AS status, regibox_titles AS titles,
  regibox_analyses AS analyses, regibox_person AS person, regibox_lab AS lab,
  regibox_origin AS origin, regibox_sha256 AS sha256`;

export interface StoredDelivery extends Pair<InboxRow> {
  root: InboxRow;
}

export const NO_PERSON = 'none';
/** Of a document that came with the results of several patients, and may show them all. */
export const SEVERAL_PEOPLE = 'several';
export const isKnownPerson = (person: string | null): boolean =>
  person !== null && person !== NO_PERSON && person !== SEVERAL_PEOPLE;
export type Metadata = ReturnType<typeof metadataOf>;

/** What the rows record of a delivery. `report` is undefined without an XML, and null for an unreadable one. */
export function metadataOf(report: LabReport | null | undefined, fallbackMatricule?: string | null) {
  const patient = report ? personOfReport(report) : {};
  const digits = compactMatricule(String((patient && (patient.matricule ?? fallbackMatricule)) ?? ''));
  const matricule = !/^\d+$/.test(digits) || isPlaceholder(digits) ? null : digits;
  const name = foldForKey([patient?.surname, patient?.name].filter(Boolean).join(' '));
  const titles = new Set(report?.sections.map(({ titleHierarchy, title }) => titleHierarchy[0] ?? title));
  titles.delete('');
  return {
    patient,
    matricule,
    person: matricule ?? (name || NO_PERSON),
    lab: report?.laboratory.name ?? null,
    reference: report?.referenceNumber ?? report?.headerReference ?? null,
    status: report?.status ?? null,
    titles: titles.size ? JSON.stringify([...titles]) : null,
    analyses: report === undefined ? null : JSON.stringify(analysesOf(report?.sections ?? [])),
    hasLabData: report === undefined ? null : Boolean(report?.sections.length),
  };
}

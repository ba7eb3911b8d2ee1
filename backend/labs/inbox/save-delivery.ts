import type { Readable } from 'node:stream';
import { localMoment, parseMoment } from '#shared/dates.ts';
import { isOneHolder } from '#shared/labs/person.ts';
import { personOf } from '#shared/patients/same-person.ts';
import { sha256Hex } from '../../core/data/sha256.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { insertPrepared, prepareDocument, type StoredPart } from '../../files/files.ts';
import { cardOfMatricule } from '../../patients/patients.ts';
import { reportReader } from '../reports.ts';
import { type Delivery, type DeliveryPart, type Metadata, metadataOf, SEVERAL_PEOPLE } from './delivery.ts';
import { documentOf } from './old-half.ts';
import { completeOlderRows } from './older-rows.ts';
import { type Placing, placeDelivery } from './place-delivery.ts';
import { isPrintedForAnother } from './printed-patient.ts';
import { recordRegiboxReceipt } from './receipts.ts';
import { personInRequest } from './request-person.ts';
import { importScope, type RegiboxScope, stemOf } from './scope.ts';
import { splitByPerson } from './split-report.ts';

interface PostedPart<Bytes> {
  name: string;
  bytes: Bytes;
  /** When the file appeared in the folder, and when it was last written, in local time. */
  arrivedAt?: string | null;
  modifiedAt?: string | null;
}

export interface PostedDelivery extends Placing {
  document?: PostedPart<Uint8Array | Readable> & { type: string };
  xml?: PostedPart<Uint8Array>;
  /** Without a scope, the delivery counts as imported. */
  scope?: RegiboxScope;
  /** The owner, whomever the delivery names. */
  patientId?: number;
  /** Hints at the patient, for a delivery without an XML. */
  matricule?: string | null;
  matriculePrefix?: string | null;
  surname?: string | null;
}

/**
 * Stores a lab delivery of at least one part: as a new one, as the next version of a stored one, or not at all if it is a
 * repeat. The XML of several patients becomes a result for each.
 */
export async function saveRegiboxFileFromClient(data: DoctorData, posted: PostedDelivery) {
  const { document, xml, patientId } = posted;
  const results =
    xml && patientId === undefined ? splitByPerson(xml.bytes, await reportReader.readBytes(xml.bytes)) : [];
  const save = async (part: PostedDelivery) => insertPrepared(data, await prepareDelivery(data, part));
  if (results.length < 2) return save(posted);

  const saved = [];
  for (const bytes of results)
    saved.push(await save({ ...posted, document: undefined, xml: { ...xml!, bytes } }));
  // The document may show them all: it waits for somebody to look.
  const sheet = document && (await save(withoutHints(posted)));
  if (sheet)
    data.db.run`UPDATE files SET regibox_person = ${SEVERAL_PEOPLE} WHERE id = ${sheet.id} AND type <> 'xml'`;
  const { id, uuid, receipt: own } = saved[0]!;
  const { pdf, pdfSize } = sheet?.receipt ?? own;
  const receipt = { ...own, pdf, pdfSize, xml: sha256Hex(xml!.bytes), xmlSize: xml!.bytes.length };
  // Whoever collects the files knows them as they lie in their folder.
  if (id !== null && posted.scope) recordRegiboxReceipt(data.db, { receipt, scope: posted.scope }, id);
  return { id, uuid, receipt, changed: [...saved, ...(sheet ? [sheet] : [])].some(({ changed }) => changed) };
}

const withoutHints = (posted: PostedDelivery): PostedDelivery => ({
  ...posted,
  ...{ xml: undefined, matricule: null, matriculePrefix: null, surname: null },
  contentType: posted.folderType ?? posted.contentType,
});

/** The same up to its transaction, which the caller runs. */
export async function prepareDelivery(data: DoctorData, posted: PostedDelivery) {
  const { document, xml } = posted;
  const report = xml && (await reportReader.readBytes(xml.bytes));
  // A collector's guess from a file name never stands in for what the XML should say.
  const metadata = metadataOf(report, posted.scope && xml ? null : posted.matricule);
  const parts = [document ?? [], xml ? { ...xml, type: 'xml' } : []]
    .flat()
    .map((part) => ({ ...part, withDigest: true }));
  await completeOlderRows(
    data,
    parts.map(({ name }) => name),
    metadata.reference,
  );
  metadata.person = await personInRequest(data, metadata);

  let isForAnother = false;
  const prepared = await prepareDocument(data, {
    source: 'regibox',
    parts: [parts[0]!, ...parts.slice(1)],
    place: (stored, _, found) => {
      const patientId = found?.patient ?? posted.patientId;
      return placePosted(data, { ...posted, patientId }, metadata, stored, isForAnother);
    },
  });
  if (posted.scope && document?.type === 'pdf' && xml && wereWrittenApart(document, xml))
    isForAnother = await isPrintedForAnother(data.db, prepared.parts[0]!.path, metadata);
  return prepared;
}

/** A laboratory writes both halves of a result at once, or completes it later. Only the latter can be a mistake. */
const wereWrittenApart = (...parts: PostedPart<unknown>[]): boolean => {
  const [one, other] = parts.map(({ modifiedAt }) => parseMoment(modifiedAt)?.getTime() ?? Number.NaN);
  return Math.abs(one! - other!) > MINUTE_MS;
};
const MINUTE_MS = 60_000;

/**
 * Finds the patient and writes the rows. `stored` holds the document, then the XML. If the document is `isForAnother`
 * than the XML's patient, each of them becomes a result of its own.
 */
export function placePosted(
  data: DoctorData,
  posted: PostedDelivery,
  metadata: Metadata,
  stored: readonly StoredPart[],
  isForAnother = false,
) {
  const { document, xml } = posted;
  const patientId = posted.patientId ?? findPatient(data.db, metadata, posted);
  const scope = posted.scope ?? importScope(posted.folder, patientId);
  const xmlPart = xml && dated(stored.at(-1)!, xml, localMoment());
  const documentPart = document && dated(stored[0]!, document, xmlPart?.date ?? localMoment());
  const delivery: Delivery = {
    document: documentPart,
    xml: xmlPart,
    scope,
    metadata,
    labKey: metadata.lab ?? scope.origin,
    patientId,
    isPatientFixed: posted.patientId !== undefined,
    receipt: {
      origin: scope.origin,
      stem: stemOf(stored[0]!.name),
      pdf: documentPart?.sha256 ?? '',
      xml: xmlPart?.sha256 ?? '',
      pdfSize: documentPart?.size ?? null,
      xmlSize: xmlPart?.size ?? null,
    },
  };
  const { id, changed } = isForAnother
    ? placeApart(data, delivery, posted)
    : placeDelivery(data, delivery, posted);
  const uuid = data.db.value<string>`SELECT lower(hex(uuid)) FROM files WHERE id = ${id}` || null;
  return { id, uuid, receipt: delivery.receipt, changed };
}

/** Stores the document, which waits for somebody to file it, and then the XML as a result without one. */
function placeApart(data: DoctorData, delivery: Delivery, posted: Placing) {
  const receipt = { ...delivery.receipt, xml: '', xmlSize: null };
  const contentType = posted.folderType ?? posted.contentType;
  placeDelivery(data, { ...documentOf(delivery), receipt }, { ...posted, contentType });
  return placeDelivery(data, { ...delivery, document: undefined }, posted);
}

const dated = (
  part: StoredPart,
  { arrivedAt, modifiedAt }: PostedPart<unknown>,
  fallback: string,
): DeliveryPart => ({
  ...part,
  date: arrivedAt ?? fallback,
  hasArrivalDate: Boolean(arrivedAt),
  modifiedAt: modifiedAt ?? null,
});

/**
 * Removed cards and made-up numbers never match, nor does a newborn's result his mother's card, whose number it bears:
 * they wait among the incoming documents.
 */
function findPatient(
  db: Database,
  { matricule, patient }: Metadata,
  { xml, matriculePrefix, surname }: PostedDelivery,
) {
  if (matricule) {
    const card = cardOfMatricule(db, matricule);
    const isOfAnother = card && patient && !isOneHolder(personOf(card), patient);
    return card && !card.deleted_at && card.no_matricule !== 1 && !isOfAnother ? card.id : null;
  }
  if (xml || !matriculePrefix || !surname) return null;
  const [card, other] = db.all<{ id: number; surname: string | null }>`SELECT id, surname FROM patients
    WHERE instr(matricule, ${matriculePrefix}) = 1 AND deleted_at IS NULL`.filter(
    (each) => each.surname?.toUpperCase() === surname.toUpperCase(),
  );
  return card && !other ? card.id : null;
}

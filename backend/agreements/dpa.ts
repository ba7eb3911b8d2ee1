/*
 * Has the backup's data-processing agreement accepted and delivers the proof to the service.
 * `acceptDpa` renders the text, hashes it together with the evidence, builds a PDF and stores all
 * of it, still without an acceptance date. `uploadAgreementProof` then sends what is stored and
 * sets `accepted_at` only after the request has succeeded. A failed upload therefore leaves the
 * document pending, and `resendAcceptedDpa` uses the same path for one that is already accepted.
 */
import { readFile } from 'node:fs/promises';
import {
  areAllConfirmed,
  type Checked,
  checkboxesOf,
  confirmationsOf,
  MIN_DPA_READING_SECONDS,
  MIN_SCROLL_PERCENTAGE,
  readConfirmations,
} from '#shared/agreements/agreements.ts';
import { canonicalJson, parseJson } from '#shared/json.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { sendBackendRequest } from '../online/online.ts';
import { buildAgreementProof } from './proof.ts';
import {
  describeEnvironment,
  normalizeLineEndings,
  renderAgreementTemplate,
  type Signatory,
  toBase64,
} from './texts.ts';

/* The remote backup's data-processing agreement needs no code. It counts once its proof has reached the service. */

const DOCUMENT_KIND = 'dpa';

interface DpaRow {
  id: number;
  version: number;
  text: string;
  document_config: string | null;
  accepted_at: string | null;
  sent_to_server_at: string | null;
  doctor_name: string | null;
  doctor_code_prestataire: string | null;
  doctor_email: string | null;
  /**
   * Read only when `pdf_data` is null, for a proof that is kept as a file.
   */
  pdf_path: string | null;
  pdf_data: Buffer | null;
  system_info: string | null;
  agreement_hash: string | null;
  reading_time_seconds: number | null;
  scroll_percentage: number | null;
  scroll_events_count: number | null;
  confirmations: string | null;
  signature_package_hash: string | null;
  signature_package_payload: string | null;
  agreement_rendered_text: string | null;
}

/**
 * The default condition is true for every row, so it gives the highest version, signed or not.
 */
const latestDpa = (db: Database, condition = sql`1`) =>
  db.get<DpaRow>`SELECT * FROM dpa WHERE ${condition} ORDER BY version DESC LIMIT 1`;
const acceptedDpa = (db: Database) => latestDpa(db, sql`accepted_at IS NOT NULL`);

/**
 * Looks at the highest version only, so a newer unsigned one makes this false even if an earlier
 * one was accepted.
 */
export const isDpaAccepted = (db: Database): boolean => Boolean(latestDpa(db)?.accepted_at);

/** As in the agreements already signed, else as in an earlier attempt, else as in the doctor's own card. */
function signatoryOf(db: Database, row: DpaRow): Signatory {
  // One filled field is enough for a row to be chosen, so its other fields may be empty.
  const profile = db.get<Signatory>`
    SELECT trim(doctor_name) AS name, trim(doctor_code_prestataire) AS code, trim(doctor_email) AS email
    FROM user_agreement WHERE trim(doctor_name) <> '' OR trim(doctor_code_prestataire) <> '' OR trim(doctor_email) <> ''
    ORDER BY accepted_at DESC, id DESC`;
  const doctor = getDoctorRow(db);
  // Each field falls back by itself, so the name can come from a signed agreement and the email
  // from the doctor's card. `||` also passes over empty strings.
  return {
    name: profile?.name || row.doctor_name || doctor?.title_name_surname || null,
    code: profile?.code || row.doctor_code_prestataire || doctor?.code_prestataire || null,
    email:
      profile?.email || latestDpa(db, sql`trim(doctor_email) <> ''`)?.doctor_email || doctor?.email || null,
  };
}

function toScreenDpa(db: Database, row: DpaRow) {
  const signatory = signatoryOf(db, row);
  const { name, code, email } = signatory;
  return {
    ...row,
    text: (row.accepted_at && row.agreement_rendered_text) || renderAgreementTemplate(row.text, signatory),
    pdf_data: row.pdf_data?.toString('base64') ?? null,
    doctor: { name, title_name_surname: name, email, code_prestataire: code },
  };
}

export function findPendingDpa(db: Database) {
  const row = latestDpa(db);
  return row && !row.accepted_at ? toScreenDpa(db, row) : null;
}

export function getAcceptedDpa(db: Database) {
  const row = acceptedDpa(db);
  return row ? toScreenDpa(db, row) : null;
}

export interface DpaAcceptance {
  documentId?: number;
  doctorEmail?: string;
  confirmations: Checked;
  readingTimeSeconds: number;
  scrollPercentage: number;
  scrollEventsCount: number;
}

export async function acceptDpa(data: DoctorData, given: DpaAcceptance) {
  const { db } = data;
  // Without an id the condition compares `id` with itself, which holds for every row, and the
  // highest version is taken.
  const row = latestDpa(db, sql`id = coalesce(${given.documentId}, id)`) ?? refuse('not_found');
  const checkboxes = checkboxesOf(row.document_config);
  // Refused before anything is written, so an incomplete acceptance leaves the evidence of an
  // earlier attempt in place.
  if (!areAllConfirmed(checkboxes, given.confirmations)) refuse('Acceptance evidence is invalid');
  const known = signatoryOf(db, row);
  // An address given with the acceptance wins over the known ones. It is also filled into the
  // text, so it has to be settled before rendering.
  const signatory = {
    name: known.name ?? 'Unknown',
    code: known.code ?? '',
    email: given.doctorEmail || known.email,
  };
  // Line endings are evened out before hashing, and this same text is stored and sent, so
  // `agreementHash` fits all of them.
  const text = normalizeLineEndings(renderAgreementTemplate(row.text, signatory));
  const confirmations = confirmationsOf(checkboxes, given.confirmations);
  const signed = {
    doctorName: signatory.name,
    doctorCode: signatory.code,
    doctorEmail: signatory.email ?? '',
    agreementVersion: row.version,
    agreementHash: sha256Hex(text),
    acceptedAt: new Date().toISOString(),
    ipAddress: null,
    systemInfo: describeEnvironment(),
    readingTime: given.readingTimeSeconds,
    scrollPercentage: given.scrollPercentage,
    scrollEventsCount: given.scrollEventsCount,
    confirmations: confirmations.details,
    confirmationsChecked: confirmations.checked,
    referenceAgreement: null,
    requirements: {
      minScrollPercentage: MIN_SCROLL_PERCENTAGE,
      minReadingTimeSeconds: MIN_DPA_READING_SECONDS,
    },
    hashAlgorithm: 'sha256',
    documentKind: DOCUMENT_KIND,
  };
  // The hash covers exactly this string. The string is stored as it is, because serializing the
  // object again with another key order would give a different hash.
  const packageText = canonicalJson(signed);
  const packageHash = sha256Hex(packageText);
  // The PDF takes in the package hash, so it can only be built after it and can't be part of what
  // is hashed.
  const pdf = Buffer.from(await buildAgreementProof({ type: 'dpa', text, signed, packageHash }));

  // `accepted_at` is left alone, as acceptance depends on the upload. `sent_to_server_at` is
  // cleared because this new evidence has not been sent yet.
  const stored = db.get<DpaRow>`UPDATE dpa SET
      doctor_name = ${signatory.name}, doctor_code_prestataire = ${signatory.code}, doctor_email = ${signatory.email},
      pdf_data = ${pdf}, ip_address = NULL, system_info = ${JSON.stringify(signed.systemInfo)},
      reading_time_seconds = ${signed.readingTime}, scroll_percentage = ${signed.scrollPercentage},
      scroll_events_count = ${signed.scrollEventsCount}, confirmations = ${JSON.stringify(confirmations)},
      agreement_rendered_text = ${text}, agreement_hash = ${signed.agreementHash},
      signature_package_payload = ${packageText}, signature_package_hash = ${packageHash}, sent_to_server_at = NULL
    WHERE id = ${row.id} RETURNING *`!;
  // A failed upload becomes part of the result and does not reject. `success` then means that the
  // evidence is stored, and `serverSuccess` that the service took it.
  const error = await uploadAgreementProof(data, stored).catch(({ message }: Error) => {
    console.error('[dpa] Failed to send DPA to server:', message);
    return message;
  });
  return { success: true, pdfBase64: pdf.toString('base64'), serverSuccess: !error, error };
}

export async function resendAcceptedDpa(data: DoctorData) {
  // Here a failed upload does reject, unlike in `acceptDpa`.
  await uploadAgreementProof(data, acceptedDpa(data.db) ?? refuse('not_found'));
  return { success: true };
}

/** Sends a row's stored evidence, and records that the service has it. */
async function uploadAgreementProof({ db, doctor }: DoctorData, row: DpaRow): Promise<undefined> {
  const { agreement_rendered_text: text, signature_package_payload: packageText, version } = row;
  // A file that can't be read counts as a missing PDF and ends in the refusal below.
  const pdf = row.pdf_data ?? (row.pdf_path && (await readFile(row.pdf_path).catch(() => null)));
  const signaturePackage = parseJson(packageText) as { acceptedAt?: string } | undefined;
  if (!pdf || !text || !packageText || !signaturePackage) refuse('DPA proof unavailable');
  // The signed time comes first, so a later upload still reports the moment of signing and not
  // that of sending.
  const acceptedAt = signaturePackage.acceptedAt ?? row.accepted_at ?? new Date().toISOString();
  const confirmations = readConfirmations(row.confirmations, checkboxesOf(row.document_config));
  const metadata = {
    agreementId: row.id,
    type: DOCUMENT_KIND,
    version,
    acceptedAt,
    doctor: { name: row.doctor_name, codePrestataire: row.doctor_code_prestataire, email: row.doctor_email },
    dispatchEmail: row.doctor_email,
    evidence: {
      ipAddress: null,
      systemInfo: parseJson(row.system_info) ?? {},
      agreementHash: row.agreement_hash,
      readingTimeSeconds: row.reading_time_seconds,
      scrollPercentage: row.scroll_percentage,
      scrollEventsCount: row.scroll_events_count,
      confirmations: confirmations.details,
      confirmationsChecked: confirmations.checked,
    },
    signature: row.signature_package_hash,
    signaturePackage,
    proofs: {
      agreementContent: {
        algorithm: 'sha256',
        hash: row.agreement_hash,
        encoding: 'utf-8',
        format: 'text/html',
        contentBase64: toBase64(text),
      },
      signaturePackage: {
        algorithm: 'sha256',
        hash: row.signature_package_hash,
        canonicalJsonBase64: toBase64(packageText),
      },
    },
  };
  const form = new FormData();
  form.set('metadata', JSON.stringify(metadata));
  // Colons and dots are replaced in the time: version 2 signed at 2026-03-04T09:00:00.000Z gives
  // "agreement-dpa-v2-2026-03-04T09-00-00-000Z.pdf".
  const name = `agreement-${DOCUMENT_KIND}-v${version}-${acceptedAt.replace(/[:.]/g, '-')}.pdf`;
  form.set('file', new Blob([new Uint8Array(pdf)], { type: 'application/pdf' }), name);
  // `Response` encodes the form and chooses the multipart boundary. The header and the body must
  // both come from this one object, or the boundary would not match.
  const encoded = new Response(form);
  await sendBackendRequest(null, {
    path: 'user-agreements',
    headers: { 'content-type': encoded.headers.get('content-type')! },
    body: new Uint8Array(await encoded.arrayBuffer()),
    timeoutMs: 10_000,
    ifLost: 'repeat',
  });
  // Reached only if the request did not throw. `coalesce` keeps the first acceptance date when a
  // proof is sent again, and only the sending time moves on.
  db.run`UPDATE dpa SET accepted_at = coalesce(accepted_at, ${acceptedAt}), sent_to_server_at = CURRENT_TIMESTAMP
    WHERE id = ${row.id}`;
  announce('agreements', doctor);
}

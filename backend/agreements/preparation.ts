import { agreementTypeDisplayName, checkboxesOf, isAgendaAgreement } from '#shared/agreements/agreements.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { DoctorData } from '../core/database.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { agendaActivationOf } from '../online/online.ts';
import { type AgreementRow, referenceOf } from './documents.ts';
import { agreementDate, canonicalName, fillTemplate, normalizeLineEndings, placeholdersOf } from './texts.ts';

/** What a verification, an acceptance or an archived package says about the signer. */
export interface Claims {
  signerName?: string | null;
  renderValues?: Record<string, string> | null;
  authoritativeDoctorName?: string | null;
  doctorId?: number | null;
}

export interface Signer {
  name: string;
  /** The doctor's id at the online agenda. */
  externalId: number | null;
  renderValues?: Record<string, string>;
}

/** Where the signer's identity comes from. Everything else about signing is the same for all documents. */
interface IdentitySource {
  /** Named in the package and the receipt. */
  label?: 'declared';
  hasProof: boolean;
  /** Returns how requests identify the doctor, or null if they can't yet. */
  credentials(data: DoctorData, name: string): { fields: object; asDoctor: DoctorData | null } | null;
  /** Returns the signer, or null if the claims don't hold. */
  signerOf(claims: Claims, name: string): Signer | null;
}

const declared: IdentitySource = {
  label: 'declared',
  hasProof: true,
  credentials: (_, signerName) => ({ fields: { signerName }, asDoctor: null }),
  signerOf: ({ signerName, renderValues }, name) =>
    signerName === name && renderValues ? { name, externalId: null, renderValues } : null,
};

/** The online backend's register of doctors. */
const register: IdentitySource = {
  hasProof: false,
  credentials(data) {
    const { isActivated, pending } = agendaActivationOf(data);
    if (isActivated) return { fields: {}, asDoctor: data };
    return (
      pending && { fields: { doctorId: pending.doctorId, activationCode: pending.code }, asDoctor: null }
    );
  },
  signerOf({ authoritativeDoctorName, doctorId }) {
    const name = authoritativeDoctorName?.trim();
    return name && doctorId && Number.isInteger(doctorId) && doctorId > 0
      ? { name, externalId: doctorId }
      : null;
  },
};

export type SigningPreparation = Exclude<ReturnType<typeof prepareSigning>, string>;

/** Gathers what is needed to sign a pending document, or returns the reason why it can't be signed. */
export function prepareSigning(data: DoctorData, type: string, documentId: number, version?: number) {
  const { db } = data;
  const row = db.get<AgreementRow & { isCurrent: number }>`
    SELECT *, version = (SELECT max(version) FROM user_agreement WHERE type = ${type}) AS isCurrent
    FROM user_agreement WHERE id = ${documentId} AND type = ${type} AND version = coalesce(${version}, version)`;
  if (row?.accepted_at) return 'already_accepted';
  const doctor = getDoctorRow(db);
  const doctorCode = doctor?.code_prestataire.trim().slice(0, 64);
  const signerName = canonicalName(doctor?.title_name_surname ?? '').slice(0, 255);
  if (!row?.isCurrent || !doctorCode || !signerName) return 'document_unavailable';
  const reference = referenceOf(db, row);
  if (row.requires_accepted_type && !reference) return 'document_unavailable';

  const template = normalizeLineEndings(row.text);
  const placeholders = placeholdersOf(template);
  const referenceValue = (name: string, value: string) => (placeholders.includes(name) ? value : undefined);
  const references = {
    referenceContractAcceptedDate: referenceValue(
      'REFERENCE_CONTRACT_ACCEPTED_DATE',
      agreementDate(reference?.acceptedAt),
    ),
    referenceContractName: referenceValue(
      'REFERENCE_CONTRACT_NAME',
      reference ? agreementTypeDisplayName(reference.type) : '',
    ),
  };
  if (Object.values(references).includes('')) return 'document_unavailable';
  const identity = isAgendaAgreement(type) ? register : declared;
  const credentials = identity.credentials(data, signerName);
  if (!credentials) return 'not_activated';

  return {
    row,
    identity,
    credentials,
    template,
    documentTemplateHash: sha256Hex(template),
    checkboxes: checkboxesOf(row.document_config),
    doctorCode,
    reference,
    references,

    /** Returns the signer and the exact text to sign, or null if a claim differs from what is known here. */
    render(claims: Claims, email: string): { signer: Signer; text: string; hash: string } | null {
      const signer = identity.signerOf(claims, signerName);
      if (!signer) return null;
      const date = signer.renderValues?.CURRENT_DATE;
      const expected: Record<string, string | undefined> = {
        DOCTOR_NAME: signer.name,
        DOCTOR_CODE: doctorCode,
        DOCTOR_EMAIL: email,
        // The only value that the online backend chooses.
        CURRENT_DATE: date && date === date.trim() && date.length <= 64 ? date : undefined,
        REFERENCE_CONTRACT_ACCEPTED_DATE: references.referenceContractAcceptedDate,
        REFERENCE_CONTRACT_NAME: references.referenceContractName,
      };
      const values = signer.renderValues ?? expected;
      if (Object.keys(signer.renderValues ?? {}).some((name) => !placeholders.includes(name))) return null;
      if (placeholders.some((name) => !expected[name] || values[name] !== expected[name])) return null;
      const text = fillTemplate(template, expected);
      return { signer, text, hash: sha256Hex(text) };
    },
  };
}

import { patientPartOf } from './dsp-id.ts';

export interface DspCode {
  code: string;
  codingScheme: string;
  displayName: string;
  language: string;
}

const codeFields = [
  'documentClassCode',
  'documentConfidentialityCode',
  'documentFormatCode',
  'documentTypeCode',
] as const;
type CodeField = (typeof codeFields)[number];

export type DspDocumentMetadata = {
  documentTitle: string;
  documentLanguage: string;
} & Record<CodeField, DspCode>;

type GivenCode = Partial<DspCode> | null | undefined;
/** What a caller may leave out gets the values of the patient summary. */
export type GivenMetadata = Partial<
  Pick<DspDocumentMetadata, 'documentTitle' | 'documentLanguage'> & Record<CodeField, GivenCode>
>;

/** The person as the platform's index of patients knows him. */
export interface DspPatientData {
  dspId: string;
  matricule: string;
  lastname: string;
  firstname: string;
  birthDate: string;
  gender: string;
}

/** One document on its way to the record. */
export interface DspSubmission extends DspDocumentMetadata {
  patientDspId: string;
  patientMatricule: string;
  patientLastname: string;
  patientFirstname: string;
  patientBirthDate: string;
  patientGender: string;
  documentUniqueId: string;
}

const code = (code: string, codingScheme: string, displayName: string): DspCode => ({
  code,
  codingScheme,
  displayName,
  language: 'fr-LU',
});

/** The mandated metadata of a patient summary, which are the defaults of every document. */
export const summaryMetadata: DspDocumentMetadata = {
  documentTitle: 'Résumé patient adulte',
  documentLanguage: 'fr-LU',
  documentClassCode: code('15', '1.3.182.5.7', 'Synthèses'),
  documentConfidentialityCode: code('N', '2.16.840.1.113883.5.25', 'Normal'),
  documentFormatCode: code('urn:ihe:iti:xds-sd:pdf:2008', '1.3.6.1.4.1.19376.1.2.3', 'PDF'),
  documentTypeCode: code('60591-5', '2.16.840.1.113883.6.1', 'Résumé patient'),
};

/** A code counts only with its scheme: half of one and half of the default would name something else. */
function withDefaultCode(given: GivenCode, fallback: DspCode): DspCode {
  if (!given?.code || !given.codingScheme) return fallback;
  return {
    code: given.code,
    codingScheme: given.codingScheme,
    displayName: given.displayName || given.code,
    language: given.language || fallback.language,
  };
}

export function resolveDspMetadata(given: GivenMetadata = {}): DspDocumentMetadata {
  const codes = codeFields.map((field) => [field, withDefaultCode(given[field], summaryMetadata[field])]);
  return {
    ...(Object.fromEntries(codes) as Record<CodeField, DspCode>),
    documentTitle: given.documentTitle?.trim() || summaryMetadata.documentTitle,
    documentLanguage: given.documentLanguage?.trim() || summaryMetadata.documentLanguage,
  };
}

export function buildDspSubmission(
  patient: DspPatientData,
  metadata: GivenMetadata,
  documentUniqueId: string,
): DspSubmission {
  return {
    ...resolveDspMetadata(metadata),
    documentTitle: metadata.documentTitle?.trim() || 'Document',
    patientDspId: patientPartOf(patient.dspId),
    patientMatricule: patient.matricule,
    patientLastname: patient.lastname,
    patientFirstname: patient.firstname,
    patientBirthDate: patient.birthDate,
    patientGender: patient.gender,
    documentUniqueId,
  };
}

/*
 * Writes CDA documents as XML text, either around a PDF or with one section of paragraphs and
 * coded observations. Both ways end in the same function, which puts the common header before the
 * body and adds the namespaces and the XML declaration. The caller's one time goes into the
 * header, the signature and every observation. Observation ids are random, so writing the same
 * entries twice doesn't give the same text.
 */
import { type Content, element, verbatim, withDeclaration, type Xml } from '../../xml/write.ts';
import type { DspSubmission } from '../submission.ts';

/** The doctor, who is author and legal authenticator, and his practice. */
export interface CdaAuthor {
  ehealthId: string;
  authorLastname: string;
  authorFirstname: string;
  organizationName: string;
  /**
   * The root of the ids made here: those of observations, and the document's own if the submission
   * has none.
   */
  applicationOid: string;
}

/** A coded observation: a physical quantity, or a text. */
export interface CdaEntry {
  code: string;
  codeSystem: string;
  displayName: string;
  /**
   * Written as it is, also for a quantity; nothing here checks that it is a number.
   */
  value: string;
  /**
   * Written for a quantity only, and left out if empty.
   */
  unit?: string;
  valueType: 'PQ' | 'ST';
}

export interface CdaSection {
  /**
   * With "1", entries are ignored even if some are given.
   */
  level: '1' | '3';
  sectionTitle: string;
  /**
   * Plain text: each line that isn't blank becomes a paragraph.
   */
  sectionText: string;
  entries: readonly CdaEntry[];
}

/**
 * Used if the document's type names no coding scheme.
 */
const LOINC = '2.16.840.1.113883.6.1';
/**
 * A code that isn't listed is still written, with the name "Indifférencié".
 */
const genders: Record<string, string> = { M: 'Masculin', F: 'Féminin' };

/** HL7's form of a time, in UTC. */
export const formatHl7Time = (time: Date): string =>
  `${time.toISOString().replace(/\D/g, '').slice(0, 14)}+0000`;

/** A scanned or printed document: the CDA only wraps its PDF. */
export const buildCdaLevel1Pdf = (
  author: CdaAuthor,
  submission: DspSubmission,
  time: Date,
  pdfBase64: string,
): string =>
  written(author, submission, time, [
    element(
      'nonXMLBody',
      element('text', verbatim(pdfBase64), { mediaType: 'application/pdf', representation: 'B64' }),
    ),
  ]);

/**
 * Writes a document with exactly one section. The section has no code of its own but repeats the
 * document's type, and its title fills in if that type has no name.
 */
export function buildCdaStructured(
  author: CdaAuthor,
  submission: DspSubmission,
  time: Date,
  { level, sectionTitle, sectionText, entries }: CdaSection,
): string {
  const { code, codingScheme, displayName } = submission.documentTypeCode;
  // The text of a level 1 section is written all the same; only its coded values are dropped.
  const observations = level === '3' ? entries : [];
  const section = element('section', [
    element('templateId', null, { root: '2.16.840.1.113883.10.20.22.2.6.1' }),
    element('code', null, {
      code,
      codeSystem: codingScheme,
      displayName: cleanDisplayName(displayName) || sectionTitle,
    }),
    element('title', sectionTitle),
    element(
      'text',
      sectionText
        .split(/\r?\n/)
        .filter((line) => line.trim())
        .map((line) => element('paragraph', line)),
    ),
    observations.map((entry) =>
      element('entry', observation(entry, author, formatHl7Time(time)), { typeCode: 'DRIV' }),
    ),
  ]);
  return written(author, submission, time, element('structuredBody', element('component', section)));
}

/**
 * A quantity keeps value and unit in attributes, a text is the element's content. observedValue in
 * the reader goes by the same xsi:type, so both must change together. The time is the document's,
 * not that of a measurement.
 */
function observation(entry: CdaEntry, { applicationOid }: CdaAuthor, time: string): Xml {
  const { code, codeSystem, displayName, value, unit, valueType } = entry;
  return element(
    'observation',
    [
      element('templateId', null, { root: '2.16.840.1.113883.10.20.22.4.2' }),
      element('id', null, { root: applicationOid, extension: `obs_${crypto.randomUUID()}` }),
      element('code', null, { code, codeSystem, displayName }),
      element('statusCode', null, { code: 'completed' }),
      element('effectiveTime', null, { value: time }),
      valueType === 'PQ'
        ? element('value', null, { 'xsi:type': 'PQ', value, unit: unit || undefined })
        : element('value', value, { 'xsi:type': 'ST' }),
    ],
    { classCode: 'OBS', moodCode: 'EVN' },
  );
}

/** Drops what isn't complete. */
export const normalizeCdaEntries = (
  entries: readonly { [Field in keyof CdaEntry]?: string | number | null }[],
): CdaEntry[] =>
  entries
    .map(({ code, codeSystem, displayName, value, unit, valueType }) => ({
      code: trimmed(code),
      codeSystem: trimmed(codeSystem),
      displayName: trimmed(displayName),
      value: trimmed(value),
      unit: trimmed(unit) || undefined,
      valueType: valueType === 'PQ' ? ('PQ' as const) : ('ST' as const),
    }))
    .filter(({ code, codeSystem, displayName, value }) => code && codeSystem && displayName && value);

/**
 * Numbers become text, and null or undefined becomes '', which the filter of normalizeCdaEntries
 * drops. The number 0 becomes "0" and is kept.
 */
const trimmed = (value: string | number | null | undefined) => String(value ?? '').trim();

/**
 * Puts header and body into the root element. The xsi namespace has to be declared here, because
 * the values of observations use xsi:type; without it the XML wouldn't parse with namespaces.
 */
function written(author: CdaAuthor, submission: DspSubmission, time: Date, body: Content): string {
  const document = element(
    'ClinicalDocument',
    [buildCdaHeader(author, submission, formatHl7Time(time)), element('component', body)],
    {
      xmlns: 'urn:hl7-org:v3',
      'xmlns:xsi': 'http://www.w3.org/2001/XMLSchema-instance',
      classCode: 'DOCCLIN',
      moodCode: 'EVN',
    },
  );
  return withDeclaration(document);
}

function buildCdaHeader(author: CdaAuthor, submission: DspSubmission, time: string): Content {
  const { documentTypeCode: type, documentConfidentialityCode: confidentiality } = submission;
  // Shared with recordTarget, so doctor and patient have their names in the same form.
  const name = (family: string, given: string) =>
    element('name', [element('family', family), element('given', given)]);
  // The legal authenticator takes the first and third of these by index, so a new element belongs
  // at the end.
  const doctor = [
    element('id', null, { root: '1.3.182.4.1', extension: author.ehealthId }),
    element('addr', null, { nullFlavor: 'UNK' }),
    element('assignedPerson', name(author.authorLastname, author.authorFirstname)),
  ];
  const { applicationOid } = author;
  // The order matters: the CDA schema prescribes the sequence of the header's elements. A blank
  // unique id is replaced by a random one under the application's OID, so the document always has
  // an id. Other blank values fall back to fixed ones, such as "fr-LU" for the language.
  return [
    element('realmCode', null, { code: 'LU' }),
    element('typeId', null, { root: '2.16.840.1.113883.1.3', extension: 'POCD_HD000040' }),
    element('templateId', null, { root: '1.3.182.11.1' }),
    element('templateId', null, { root: '1.3.182.11.2' }),
    element(
      'id',
      null,
      submission.documentUniqueId.trim()
        ? { root: submission.documentUniqueId.trim() }
        : { root: applicationOid, extension: `doc_${crypto.randomUUID()}` },
    ),
    element('code', null, {
      code: type.code,
      codeSystem: type.codingScheme || LOINC,
      codeSystemName: 'LOINC',
      displayName: cleanDisplayName(type.displayName) || 'Résumé patient',
    }),
    element('title', submission.documentTitle || 'Clinical Document'),
    element('effectiveTime', null, { value: time }),
    element('confidentialityCode', null, {
      code: confidentiality.code,
      codeSystem: confidentiality.codingScheme,
      codeSystemName: 'HL7:Confidentiality',
      displayName: cleanDisplayName(confidentiality.displayName) || 'Normal',
    }),
    element('languageCode', null, { code: submission.documentLanguage || 'fr-LU' }),
    recordTarget(submission, name),
    element('author', [element('time', null, { value: time }), element('assignedAuthor', doctor)]),
    element(
      'custodian',
      element(
        'assignedCustodian',
        element('representedCustodianOrganization', [
          element('id', null, { nullFlavor: 'NI' }),
          element('name', author.organizationName),
        ]),
      ),
    ),
    element('legalAuthenticator', [
      element('time', null, { value: time }),
      element('signatureCode', null, { code: 'S' }),
      element('assignedEntity', [doctor[0], doctor[2]]),
    ]),
    element('documentationOf', element('serviceEvent', element('code', null, { nullFlavor: 'UNK' }))),
  ];
}

/**
 * Names the patient by up to two ids. Their roots are what patientOf in the reader looks for.
 */
function recordTarget(submission: DspSubmission, name: (family: string, given: string) => Xml): Xml {
  const { patientMatricule: matricule, patientDspId: dspId, patientGender: gender } = submission;
  // An empty id leaves '' here, which the filter removes. If none is left, a single id marked "NI"
  // takes their place.
  const ids = [
    matricule && element('id', null, { root: '1.3.182.4.4', extension: matricule }),
    dspId && element('id', null, { root: '1.3.182.2.4.2', extension: dspId }),
  ].filter(Boolean);
  return element(
    'recordTarget',
    element('patientRole', [
      ids.length ? ids : element('id', null, { nullFlavor: 'NI' }),
      element('addr', null, { nullFlavor: 'UNK' }),
      element('patient', [
        name(submission.patientLastname, submission.patientFirstname),
        element('administrativeGenderCode', null, {
          code: gender,
          codeSystem: '2.16.840.1.113883.5.1',
          codeSystemName: 'HL7 AdministrativeGender',
          displayName: genders[gender] ?? 'Indifférencié',
        }),
        element('birthTime', null, { value: submission.patientBirthDate }),
      ]),
    ]),
  );
}

/**
 * Line breaks and runs of spaces become one space. A blank name becomes '', so the fallbacks of
 * the callers apply.
 */
const cleanDisplayName = (name: string): string => name.replace(/\s+/g, ' ').trim();

/*
 * Builds the message that files one document in a patient's shared record, and reads the
 * registry's answer to it. `buildIti41Request` describes document and submission as registry
 * objects that name each other by id, and only points to the content. `packMessage` then lays the
 * finished envelope and the document's bytes side by side in one multipart body. Both must get the
 * same reference, or the pointer leads nowhere. Nothing is sent here: the caller posts the body
 * and gives the response to `readUploadAnswer`, which returns silently on success and refuses
 * otherwise.
 */
import { randomUUID } from 'node:crypto';
import { formatHl7Time } from '#shared/esante/cda/write.ts';
import type { DspCode, DspSubmission } from '#shared/esante/submission.ts';
import { type Content, element, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';
import type { ServiceRequest, ServiceResponse } from '../../network/services.ts';
import type { DspAuthorContext } from '../author.ts';
import { schemes } from './documents.ts';

const ROOT_PART = '<root.message@vuzo>';
/**
 * These two ids hold only inside one message. Classifications, identifiers and associations find
 * their object by them, so they must match the `id` of the entry and of the package.
 */
const DOCUMENT = 'Document01';
const SUBMISSION = 'SubmissionSet01';
const rim = 'urn:oasis:names:tc:ebxml-regrep:xsd:rim:3.0';
const registry = 'urn:oasis:names:tc:ebxml-regrep';

export interface Upload {
  author: DspAuthorContext;
  submission: DspSubmission;
  /** The patient's whole id, with its assigning authority. */
  dspId: string;
  /**
   * Serves as creation time of the document and as submission time, so the two agree.
   */
  time: Date;
  /** The entry that this document takes the place of. */
  replaces?: string;
}

/** Provide and Register Document Set: the submission, its one document, and how they belong together. */
export function buildIti41Request(upload: Upload, reference: string): Xml {
  const { replaces } = upload;
  // The associations have a direction: the submission has the document as its member, and the new
  // document replaces the old entry. Without `replaces` the second one is left out and the
  // document simply joins the others.
  const objects = [
    documentEntry(upload),
    submissionSet(upload),
    element('rim:Classification', null, {
      id: `urn:uuid:${randomUUID()}`,
      classifiedObject: SUBMISSION,
      classificationNode: 'urn:uuid:a54d6aa5-d40d-43f9-88c5-b4633d873bdd',
    }),
    association('HasMember', SUBMISSION, DOCUMENT, slot('SubmissionSetStatus', 'Original')),
    replaces && association('RPLC', DOCUMENT, replaces),
  ];
  // The pointer and the part's header write the same reference differently: `doc@x` stands here as
  // `cid:doc@x` and in `packMessage` as `Content-ID: <doc@x>`.
  const include = element('xop:Include', null, {
    'xmlns:xop': 'http://www.w3.org/2004/08/xop/include',
    href: `cid:${reference}`,
  });
  return element(
    'xds:ProvideAndRegisterDocumentSetRequest',
    [
      element('lcm:SubmitObjectsRequest', element('rim:RegistryObjectList', objects), {
        'xmlns:lcm': `${registry}:xsd:lcm:3.0`,
        'xmlns:rim': rim,
      }),
      element('xds:Document', include, { id: DOCUMENT }),
    ],
    { 'xmlns:xds': 'urn:ihe:iti:xds-b:2007' },
  );
}

function documentEntry({ author, submission, dspId, time }: Upload): Xml {
  // With a matricule of 123 the source id becomes `123^^^&1.3.182.4.4&ISO`; without one the
  // submission's own record id stands in. The `patientId` identifier further down uses `dspId` in
  // both cases.
  const { patientMatricule, patientDspId } = submission;
  // Fourteen characters of an HL7 time reach down to the second, as in 20240305143000. Whatever
  // follows them is cut off.
  const content = [
    slot('creationTime', formatHl7Time(time).slice(0, 14)),
    slot('languageCode', submission.documentLanguage),
    slot('sourcePatientId', patientMatricule ? `${patientMatricule}^^^&1.3.182.4.4&ISO` : patientDspId),
    name(submission.documentTitle, submission.documentLanguage),
    authorOf(author, DOCUMENT, schemes.author),
    classification(schemes.class, submission.documentClassCode),
    classification(schemes.confidentiality, submission.documentConfidentialityCode),
    classification(schemes.format, submission.documentFormatCode),
    classification(schemes.type, submission.documentTypeCode),
    identifier(
      DOCUMENT,
      'urn:uuid:58a6f841-87b3-4a3e-92fd-a8ffeff98427',
      dspId,
      'XDSDocumentEntry.patientId',
    ),
    identifier(DOCUMENT, schemes.uniqueId, submission.documentUniqueId, 'XDSDocumentEntry.uniqueId'),
  ];
  return element('rim:ExtrinsicObject', content, {
    id: DOCUMENT,
    mimeType: 'text/xml',
    objectType: 'urn:uuid:7edca82f-054d-47f2-a032-9b2a5b5186c1',
  });
}

function submissionSet({ author, submission, dspId, time }: Upload): Xml {
  const content = [
    slot('submissionTime', formatHl7Time(time).slice(0, 14)),
    name(submission.documentTitle, submission.documentLanguage),
    authorOf(author, SUBMISSION, 'urn:uuid:a7058bb9-b4e4-4307-ba5b-e3f0ab85e12d'),
    classification('urn:uuid:aa543740-bdda-424e-8c96-df4873be8500', submission.documentClassCode, SUBMISSION),
    identifier(
      SUBMISSION,
      'urn:uuid:96fdda7c-d067-4183-912e-bf5ee74998a8',
      `${submission.documentUniqueId}.1`,
      'XDSSubmissionSet.uniqueId',
    ),
    identifier(
      SUBMISSION,
      'urn:uuid:554ac39e-e3fe-47fe-b233-965d2a147832',
      author.applicationOid,
      'XDSSubmissionSet.sourceId',
    ),
    identifier(
      SUBMISSION,
      'urn:uuid:6b5aea1a-874d-4603-a4bc-96a0a7b38446',
      dspId,
      'XDSSubmissionSet.patientId',
    ),
  ];
  return element('rim:RegistryPackage', content, { id: SUBMISSION });
}

const slot = (name: string, ...values: string[]): Xml =>
  element(
    'rim:Slot',
    element(
      'rim:ValueList',
      values.map((value) => element('rim:Value', value)),
    ),
    { name },
  );

/**
 * The default language also labels the identifiers' titles and codes that bring no language of
 * their own.
 */
const name = (value: string, language = 'fr-LU'): Xml =>
  element('rim:Name', element('rim:LocalizedString', null, { 'xml:lang': language, value }));

/**
 * `scheme` says which property is being classified, whereas the code's own coding scheme goes into
 * a slot. The code itself stands in `nodeRepresentation`.
 */
const classification = (scheme: string, code: DspCode, classifiedObject = DOCUMENT): Xml =>
  element(
    'rim:Classification',
    [slot('codingScheme', code.codingScheme), name(code.displayName, code.language)],
    {
      id: `urn:uuid:${randomUUID()}`,
      classificationScheme: scheme,
      classifiedObject,
      nodeRepresentation: code.code,
    },
  );

function authorOf(author: DspAuthorContext, classifiedObject: string, scheme: string): Xml {
  // A family name "Du^Pont" would shift the given name into the wrong component, so it becomes "Du
  // Pont". The six carets after the given name put the assigning authority into the ninth
  // component, where HL7 expects it.
  const { ehealthId, authorLastname, authorFirstname, organizationName, authorSpecialty } = author;
  // The separators of an HL7 name can't stand in one.
  const [family, given] = [authorLastname, authorFirstname].map((part) => part.replace(/[\^&~|]/g, ' '));
  return element(
    'rim:Classification',
    [
      slot('authorPerson', `${ehealthId}^${family}^${given}^^^^^^&1.3.182.4.1&ISO`),
      slot('authorInstitution', organizationName.replace(/[\^&~|]/g, ' ')),
      slot('authorSpecialty', authorSpecialty),
    ],
    {
      id: `urn:uuid:${randomUUID()}`,
      classificationScheme: scheme,
      classifiedObject,
      nodeRepresentation: '',
    },
  );
}

/**
 * Ties one value to the entry or the package. The scheme decides what the value means; the title
 * only names it for a reader.
 */
const identifier = (registryObject: string, identificationScheme: string, value: string, title: string) =>
  element('rim:ExternalIdentifier', name(title), {
    id: `urn:uuid:${randomUUID()}`,
    registryObject,
    identificationScheme,
    value,
  });

/**
 * Membership is a term of the ebXML registry, replacement one of IHE, hence the two prefixes:
 * `RPLC` becomes `urn:ihe:iti:2007:AssociationType:RPLC`.
 */
const association = (type: string, sourceObject: string, targetObject: string, content: Content = null) =>
  element('rim:Association', content, {
    id: `urn:uuid:${randomUUID()}`,
    associationType:
      type === 'HasMember'
        ? `${registry}:AssociationType:HasMember`
        : `urn:ihe:iti:2007:AssociationType:${type}`,
    sourceObject,
    targetObject,
  });

/** The message with the document beside it, as MTOM wants it. */
export function packMessage(reference: string, document: readonly Buffer[]) {
  // Reference and document are fixed first, and the envelope follows once it exists. Each call
  // draws a new boundary.
  return (envelope: string): Pick<ServiceRequest, 'headers' | 'body'> => {
    const boundary = `uuid-${randomUUID()}`;
    // The two empty strings at the end give the blank line that closes the second part's headers.
    // Without it the document's first bytes would be read as headers.
    const lines = [
      `--${boundary}`,
      'Content-Type: application/xop+xml; charset=UTF-8; type="text/xml"',
      'Content-Transfer-Encoding: binary',
      `Content-ID: ${ROOT_PART}`,
      '',
      envelope,
      `--${boundary}`,
      'Content-Type: text/xml; charset=UTF-8',
      'Content-Transfer-Encoding: binary',
      `Content-ID: <${reference}>`,
      '',
      '',
    ];
    const type = [
      `boundary="${boundary}"`,
      'type="application/xop+xml"',
      `start="${ROOT_PART}"`,
      'start-info="text/xml"',
    ];
    // The document is joined as bytes and never turned into a string, so it arrives unchanged. The
    // line break before the closing boundary belongs to the boundary, not to the document.
    return {
      body: Buffer.concat([Buffer.from(lines.join('\r\n')), ...document, Buffer.from(`\r\n--${boundary}--`)]),
      headers: { 'Content-Type': ['multipart/related', ...type].join('; ') },
    };
  };
}

/** Failures come with status 200 too. The registry's code says why; its texts may hold patient data. */
export function readUploadAnswer({ body }: ServiceResponse): void {
  const answer = body.toString();
  // A partial success matches neither pattern and is refused like a failure.
  if (/ResponseStatusType:Success|status="Success"/.test(answer)) return;
  // Takes the first code only, and only if it consists of up to 100 letters, digits, underscores,
  // colons, dots or hyphens. Free text in its place, with spaces for example, leaves the code
  // empty.
  const code = /errorCode="([\w:.-]{1,100})"/.exec(answer)?.[1] ?? '';
  refuse('esante_failed', { text: 'ITI-41 upload completed without success status confirmation', code });
}

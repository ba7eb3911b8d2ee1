/*
 * Plays a shared health record over SOAP, with patients and documents held in memory. A caller
 * goes through a chain: signing in with a certificate yields a user assertion, that one and a
 * record id yield a patient assertion, and this opens the registry and repository paths. No
 * session is kept, because checkAssertion verifies the signed assertion again on each path after
 * sign-in. Uploads add to the documents that searches and retrievals read.
 */
import { generateKeyPairSync, randomUUID, X509Certificate } from 'node:crypto';
import { SignedXml } from 'xml-crypto';
import { all, children, type Element, parse, sequence, text } from '../cns/dom.ts';
import type { Handler, StandInRequest, StandInResponse } from '../harness.ts';
import {
  escaped,
  partsOf,
  readSubmission,
  registryResponse,
  retrievedDocument,
  type StoredDocument,
  searchAnswer,
  slotOf,
  soap,
} from './messages.ts';

export interface RecordPatient {
  matricule: string;
  surname: string;
  firstName: string;
  birthDate: string;
  sex: 'M' | 'F';
  /** Opens his record only to those who know this password. */
  password?: string;
  /** By default, made from the matricule. */
  recordId?: string;
}

const SAML = 'urn:oasis:names:tc:SAML:2.0';
const EXCLUSIVE = 'http://www.w3.org/2001/10/xml-exc-c14n#';
/**
 * Shared by all records of one process and new at each start, so an assertion issued before a
 * restart no longer verifies.
 */
const keys = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});

/** The national shared record. It checks who signs in, and demands its own assertions back unchanged. */
export class SharedRecord {
  readonly documents: StoredDocument[] = [];
  /** What the registry answers to the next uploads instead of storing them. */
  readonly errors: string[] = [];

  constructor(readonly patients: RecordPatient[]) {}

  /**
   * An arrow function keeps its `this` when it is handed to the harness alone. The work below is
   * synchronous, so what it throws is caught here and answered as a SOAP fault.
   */
  readonly handler: Handler = (request) => {
    try {
      return this.#answer(request);
    } catch (error) {
      const fault = `<env:Fault xmlns:env="http://schemas.xmlsoap.org/soap/envelope/"><faultstring>${escaped(String(error))}</faultstring></env:Fault>`;
      return { ...soap(fault), status: 500 };
    }
  };

  #answer(request: StandInRequest): StandInResponse | undefined {
    const [first] = partsOf(request);
    // An upload has its XML in the first part; otherwise the body itself is the XML. The string is
    // kept beside the parsed tree because signatures are checked against the text as received.
    const xml = (first?.bytes ?? request.body).toString();
    const root = parse(xml);
    switch (request.url.pathname) {
      case '/dsp-habilitation/X509-SHA256UserSAMLService':
        return this.#signIn(xml, root);
      case '/dsp-habilitation/AssertionSAMLService':
        return this.#patientAssertion(root, checkAssertion(xml, root, 'user'));
      case '/dsp-habilitation/HabilitationService':
        checkAssertion(xml, root, 'user');
        return this.#habilitation(root);
      case '/dsp-xdsreg':
        return this.#search(root, checkAssertion(xml, root, 'patient'));
      case '/dsp-xdsrep':
        checkAssertion(xml, root, 'patient');
        // Uploads and retrievals share this path, and a multipart body is what marks an upload.
        return first ? this.#store(request, root) : this.#retrieve(root);
      default:
        // The harness answers this with a 404.
        return undefined;
    }
  }

  #signIn(xml: string, root: Element): StandInResponse {
    const security = sequence(all(root, 'Security')[0], 'Timestamp BinarySecurityToken Signature');
    const [validity, token, signature] = children(security) as [Element, Element, Element];
    const certificate = new X509Certificate(Buffer.from(token.textContent!, 'base64'));
    const checker = new SignedXml({ publicCert: certificate.toString() });
    checker.loadSignature(signature as never);
    // The signature has to cover the timestamp, the token and the body, in this order. The ids are
    // compared as one string, such as #a,#b,#c, so a missing, extra or reordered reference is
    // refused as well.
    const signed = [validity, token, all(root, 'Body')[0]!].map((part) => `#${part.getAttribute('wsu:Id')}`);
    if (!checker.checkSignature(xml) || `${checker.getReferences().map(({ uri }) => uri)}` !== `${signed}`)
      return soap(status('AuthnFailed', 'The signature is not valid'));
    // Like the refusal above, this goes out with HTTP status 200; only the SAML status tells of
    // the failure.
    if (Date.parse(text(validity, 'Expires')) < Date.now()) return soap(status('AuthnFailed', 'Expired'));
    return soap(assertion('user', text(root, 'NameID')));
  }

  #patientAssertion(root: Element, doctor: string): StandInResponse {
    // The order counts: the first value is the record id, the second the password.
    const [id, password] = all(root, 'Extensions')
      .flatMap((extensions) => all(extensions, 'AttributeValue'))
      .map((value) => value.textContent!);
    const patient = this.patients.find((each) => recordIdOf(each) === id);
    // An unknown id and a wrong password get the same answer. A password sent for a patient who
    // has none is ignored.
    return !patient || (patient.password && patient.password !== password)
      ? soap(status('RequestDenied', 'urn:esante:AccessForbidden'))
      : soap(assertion('patient', `${doctor} ${id}`));
  }

  /**
   * The name of the body's first child selects the operation. Whatever is neither of the two names
   * tested is handled as a demographics query.
   */
  #habilitation(root: Element): StandInResponse {
    const namespace = 'xmlns:h="urn:com:sqli:sante:habilitation"';
    const request = children(all(root, 'Body')[0]!)[0]!;
    const idOf = (value: string) => value.split('^^^')[0];
    if (request.localName === 'CheckAccessRightsEhrRequest')
      return soap(`<h:CheckAccessRightsEhrResponse ${namespace}><h:ehr><h:read>true</h:read><h:write>true</h:write>
        </h:ehr><h:role>Médecin</h:role></h:CheckAccessRightsEhrResponse>`);
    if (request.localName === 'GetEhrStatusRequest') {
      const patient = this.patients.find(({ matricule }) => matricule === idOf(text(request, 'id')));
      // The id is escaped twice here: & becomes &#38; and then &amp;amp;, so a reader that parses
      // the XML once still finds &amp; in the id. An unknown matricule gives an empty response,
      // not a fault.
      return soap(
        `<h:GetEhrStatusResponse ${namespace}>${
          patient
            ? `<h:ehr><h:id>${escaped(dspIdOf(patient)).replaceAll('&#38;', '&amp;amp;')}</h:id></h:ehr>`
            : ''
        }</h:GetEhrStatusResponse>`,
      );
    }
    const matricule = idOf(text(request, 'value'));
    // A matricule decides alone when there is one. Otherwise surname, in upper or lower case, and
    // birth date must both match, and several patients may be returned.
    const found = this.patients.filter(
      (patient) =>
        (matricule && patient.matricule === matricule) ||
        (!matricule &&
          patient.surname.toLowerCase() === text(request, 'familyName').toLowerCase() &&
          patient.birthDate === text(request, 'birthDate')),
    );
    return soap(
      `<h:PatientDemographicsQueryResponse ${namespace}>${found
        .map(
          (patient) => `<h:patient><h:id>${escaped(dspIdOf(patient))}</h:id><h:matchRate>100</h:matchRate>
          <h:familyNameBR>${escaped(patient.surname)}</h:familyNameBR><h:givenName>${escaped(patient.firstName)}</h:givenName>
          <h:birthDate>${patient.birthDate}</h:birthDate><h:sex>${patient.sex}</h:sex><h:ehrState>ACTIVE</h:ehrState>
          <h:address>1, rue de la Démonstration, L-1111 Luxembourg</h:address></h:patient>`,
        )
        .join('')}</h:PatientDemographicsQueryResponse>`,
    );
  }

  #search(root: Element, subject: string): StandInResponse {
    // The value may come quoted, as in '90101123^^^&1.3.182.2.4.2&ISO', and is cut down to
    // 90101123, the form in which documents name their patient.
    const patient = slotOf(root, '$XDSDocumentEntryPatientId').replaceAll("'", '').split('^^^')[0]!;
    // The subject is the doctor, a space and the record id. Comparing with the space stops an id
    // from matching the tail of a longer one: "doctor 190101123" doesn't end with " 90101123".
    if (!subject.endsWith(` ${patient}`)) throw new Error('the assertion is for another patient');
    // Approved means not replaced. Any other status finds just the replaced documents, so no
    // search returns both kinds.
    const isApproved = slotOf(root, '$XDSDocumentEntryStatus').includes(':Approved');
    return searchAnswer(
      this.documents.filter((each) => each.patient === patient && each.isReplaced !== isApproved),
    );
  }

  #retrieve(root: Element): StandInResponse {
    const wanted = text(root, 'DocumentUniqueId');
    // The replaced flag plays no part here, so an older version can still be fetched by its unique
    // id.
    const document = this.documents.find(({ uniqueId }) => uniqueId === wanted);
    return document ? retrievedDocument(document) : registryResponse('XDSDocumentUniqueIdError');
  }

  #store(request: StandInRequest, root: Element): StandInResponse {
    // Taken off the queue before the submission is read, so each prepared error refuses one
    // upload, whatever it holds.
    const error = this.errors.shift();
    if (error) return registryResponse(error);
    const submission = readSubmission(root);
    // The document's part is found by the content id that the XML refers to, not by its position.
    const bytes = partsOf(request).find(({ id }) => id === submission?.reference)?.bytes;
    if (!submission || !bytes) return registryResponse('XDSMissingDocument');
    const { uniqueId, patient, entry, replaces } = submission;
    if (this.documents.some((each) => each.uniqueId === uniqueId))
      return registryResponse('XDSDuplicateUniqueIdInRegistry');
    const replaced = this.documents.find(({ entryUuid }) => entryUuid === replaces);
    // Only a current version can be replaced, so no document gets two successors. This is the last
    // refusal, and the flag is set after it, so a refused upload changes no document.
    if (replaces && (!replaced || replaced.isReplaced)) return registryResponse('XDSReplaceFailed');
    if (replaced) replaced.isReplaced = true;
    // The search writes this id over the submitted one, and a later replacement has to name it.
    const entryUuid = `urn:uuid:${randomUUID()}`;
    this.documents.push({
      uniqueId,
      entryUuid,
      patient,
      entry,
      mimeType: 'text/xml',
      bytes,
      isReplaced: false,
    });
    return registryResponse();
  }
}

/**
 * For the matricule 1990010112345, characters 4 to 10 are 0101123, which gives 90101123.
 * Matricules that differ only outside those characters share an id, unless recordId is set.
 */
export const recordIdOf = ({ matricule, recordId }: RecordPatient): string =>
  recordId ?? `9${matricule.slice(4, 11)}`;
const dspIdOf = (patient: RecordPatient) => `${recordIdOf(patient)}^^^&1.3.182.2.4.2&ISO`;

const status = (code: string, message: string) =>
  `<samlp:Response xmlns:samlp="${SAML}:protocol"><samlp:Status><samlp:StatusCode Value="${SAML}:status:${code}"/>
    <samlp:StatusMessage>${message}</samlp:StatusMessage></samlp:Status></samlp:Response>`;

/** The prefixes are declared outside the assertion, one of them only for a value. */
function assertion(kind: string, subject: string): string {
  const id = `_${randomUUID()}`;
  const xml = `<samlp:Response xmlns:samlp="${SAML}:protocol" xmlns:saml2="${SAML}:assertion"
    xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><saml2:Assertion
    ID="${id}" Version="2.0"><saml2:Issuer>${kind}</saml2:Issuer><saml2:Subject><saml2:NameID>${escaped(subject)}</saml2:NameID></saml2:Subject>
    <saml2:AttributeStatement><saml2:Attribute Name="role"><saml2:AttributeValue xsi:type="xs:string">doctor</saml2:AttributeValue>
    </saml2:Attribute></saml2:AttributeStatement></saml2:Assertion></samlp:Response>`;
  const signer = new SignedXml({
    privateKey: keys.privateKey,
    canonicalizationAlgorithm: EXCLUSIVE,
    signatureAlgorithm: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256',
  });
  // Exclusive canonicalization leaves out prefixes that no element or attribute name uses, and xs
  // occurs only inside the value xs:string. Listing it puts its declaration under the digest, so
  // whoever copies the assertion elsewhere must bring that declaration along.
  signer.addReference({
    xpath: "//*[local-name(.)='Assertion']",
    digestAlgorithm: 'http://www.w3.org/2001/04/xmlenc#sha256',
    transforms: ['http://www.w3.org/2000/09/xmldsig#enveloped-signature', EXCLUSIVE],
    inclusiveNamespacesPrefixList: ['xs'],
  });
  // The SAML schema wants the signature directly after the issuer.
  const location = { reference: "//*[local-name(.)='Issuer']", action: 'after' as const };
  signer.computeSignature(xml, { location });
  return signer.getSignedXml();
}

/** Returns the subject of the assertion in the request's header, if it is one of ours and intact. */
function checkAssertion(xml: string, root: Element, kind: string): string {
  const [found] = all(all(root, 'Security')[0]!, 'Assertion');
  const [signature] = found ? all(found, 'Signature') : [];
  // The issuer holds the kind, so a user assertion can't stand in for a patient one.
  if (!found || !signature || text(found, 'Issuer') !== kind)
    throw new Error('no assertion of the right kind');
  const checker = new SignedXml({ publicCert: keys.publicKey });
  checker.loadSignature(signature as never);
  if (!checker.checkSignature(xml)) throw new Error('the assertion was changed');
  return text(found, 'NameID');
}

/*
 * Carries requests to the platform and hands back answers that are already read. `exchange` looks
 * up the request's name in a table for its path, SOAP version, action and reader, wraps the body
 * and the assertion in an envelope, and sends it through `post`. An answer with a status other
 * than 200 becomes a refusal before any reader sees it. The envelope, the sending and the refusal
 * are exported too, for requests that don't go through the table.
 */
import { parseXml, type XmlElement } from '#shared/xml/read.ts';
import { type Content, element, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';
import {
  callService,
  type ServiceRequest,
  type ServiceResponse,
  serviceAddress,
} from '../../network/services.ts';
import { WSS } from '../../network/soap/signature.ts';
import { readRetrievedDocument, readSearchAnswer } from './documents.ts';
import { readAccessRights, readPatients, readRecordId } from './patients.ts';
import { readUploadAnswer } from './upload.ts';

/** How each request travels, and how its answer is read. The paths of the first three and of the search are samples. */
const exchanges = {
  findPatients: {
    path: '/dsp-habilitation/HabilitationService',
    soap: '1.1',
    action: 'PatientDemographicsQuery',
    failure: 'PDQ request failed',
    read: inXml(readPatients),
  },
  readRecordId: {
    path: '/dsp-habilitation/HabilitationService',
    soap: '1.1',
    action: 'GetEhrStatus',
    failure: 'GetEHRStatus request failed',
    read: inXml(readRecordId),
  },
  checkAccessRights: {
    path: '/dsp-habilitation/HabilitationService',
    soap: '1.1',
    action: 'CheckAccessRights',
    failure: 'DSP access rights check failed',
    read: inXml(readAccessRights),
  },
  searchDocuments: {
    path: '/dsp-xdsreg',
    soap: '1.2',
    action: 'urn:ihe:iti:2007:RegistryStoredQuery',
    failure: 'ITI-18 request failed',
    read: inXml(readSearchAnswer),
  },
  retrieveDocument: {
    path: '/dsp-xdsrep',
    soap: '1.2',
    action: 'urn:ihe:iti:2007:RetrieveDocumentSet',
    failure: 'ITI-43 request failed',
    read: readRetrievedDocument,
  },
  upload: {
    path: '/dsp-xdsrep',
    soap: '1.1',
    action: 'urn:ihe:iti:2007:ProvideAndRegisterDocumentSet-b',
    failure: 'ITI-41 request failed',
    read: readUploadAnswer,
  },
} as const;
/**
 * Keeps the exact type of each `read`, from which `exchange` derives what it returns for a given
 * name.
 */
type Exchanges = typeof exchanges;

const soapNamespaces = {
  '1.1': 'http://schemas.xmlsoap.org/soap/envelope/',
  '1.2': 'http://www.w3.org/2003/05/soap-envelope',
};
const TIMEOUT_MS = 120_000;

/** Sends one request with the assertion that lets the doctor make it. */
export async function exchange<Name extends keyof Exchanges>(
  name: Name,
  assertion: Xml,
  body: Xml,
  pack?: (envelope: string) => Pick<ServiceRequest, 'headers' | 'body'>,
): Promise<ReturnType<Exchanges[Name]['read']>> {
  const { path, soap, action, failure, read } = exchanges[name];
  const envelope = soapEnvelope(soapNamespaces[soap], assertion, body);
  // SOAP 1.2 names its action in the content type, SOAP 1.1 in a `SOAPAction` header of its own,
  // which is added below.
  const type =
    soap === '1.1' ? 'text/xml; charset=UTF-8' : `application/soap+xml; charset=UTF-8; action="${action}"`;
  // A caller that packs the envelope itself may replace the body and the content type.
  // `SOAPAction` is set after its headers and stays.
  const packed = pack?.(envelope);
  const response = await post(path, {
    body: packed?.body ?? envelope,
    headers: { 'Content-Type': type, ...packed?.headers, ...(soap === '1.1' && { SOAPAction: action }) },
    // Who uploads looks for the document before another attempt.
    ifLost: name === 'upload' ? 'tell' : 'read',
  });
  if (response.status !== 200) return refuseAnswer(failure, response.status);
  // The compiler can't tie the reader taken from the table to `Name`, so the type is asserted
  // here.
  return read(response) as ReturnType<Exchanges[Name]['read']>;
}

export function refuseAnswer(text: string, status: number): never {
  // The two codes have different effects in `withCard`: after a 403 the kept session stays, after
  // a 500 it is forgotten. The PIN is forgotten in both cases.
  const isForbidden = status === 401 || status === 403;
  return refuse(isForbidden ? 'esante_access_forbidden' : 'esante_failed', {
    text: `${text} with status ${status}`,
    status,
  });
}

export function post(path: string, request: ServiceRequest): Promise<ServiceResponse> {
  const tls = { ca: process.env.VUZO_DSP_CA || undefined };
  // The paths begin with a slash, so one at the end of the address is taken off first.
  const address = serviceAddress('dsp').replace(/\/$/, '') + path;
  // `request` comes last, so what it sets wins over the values before it.
  return callService('dsp', { path: address, timeoutMs: TIMEOUT_MS, tls, ...request });
}

export const securityNamespaces = {
  'xmlns:wsse': `${WSS}-wssecurity-secext-1.0.xsd`,
  'xmlns:wsu': `${WSS}-wssecurity-utility-1.0.xsd`,
};

export const soapEnvelope = (namespace: string, security: Content, body: Xml): string =>
  `<?xml version="1.0" encoding="UTF-8"?>${element(
    'soap:Envelope',
    [
      element('soap:Header', element('wsse:Security', security, securityNamespaces)),
      element('soap:Body', body),
    ],
    { 'xmlns:soap': namespace },
  )}`;

/**
 * Must stay a function declaration: the table above calls it while the module loads, when a
 * `const` down here would not be ready yet.
 */
function inXml<Answer>(read: (root: XmlElement) => Answer) {
  return ({ body }: ServiceResponse): Answer => read(parseXml(body.toString()));
}

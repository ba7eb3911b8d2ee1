/*
 * Builds and reads the XML and multipart messages that the handler in shared-record.ts exchanges
 * with its callers. Going out, a body string is wrapped in a SOAP envelope and becomes a response
 * without a status, which the harness sends as 200 even when the registry reports a failure.
 * Coming in, partsOf cuts a request into parts, and readSubmission takes from the XML the values
 * that end up in a StoredDocument. The entry is kept as a string, so that a search can return it
 * with a few values patched.
 */
import { XMLSerializer } from '@xmldom/xmldom';
import { all, children, type Element, text } from '../cns/dom.ts';
import type { StandInRequest, StandInResponse } from '../harness.ts';

export const SUCCESS = 'urn:oasis:names:tc:ebxml-regrep:ResponseStatusType:Success';
const FAILURE = 'urn:oasis:names:tc:ebxml-regrep:ResponseStatusType:Failure';

export interface StoredDocument {
  uniqueId: string;
  entryUuid: string;
  /** The patient's id in the record. */
  patient: string;
  /** The registry's entry, as it was submitted. */
  entry: string;
  mimeType: string;
  bytes: Buffer;
  /**
   * Set once a later upload replaces this document. It stays stored, and a search then finds it
   * only when it doesn't ask for approved entries.
   */
  isReplaced: boolean;
}

/**
 * An apostrophe is left alone, so the result fits text and double-quoted attributes only. The
 * references are numeric: & becomes &#38;, and the EHR status answer searches for exactly that
 * text.
 */
export const escaped = (value: string): string =>
  value.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * The version picks both the content type and the envelope's namespace, which have to agree.
 */
export const soap = (body: string, version = '1.1'): StandInResponse => ({
  headers: { 'content-type': version === '1.1' ? 'text/xml; charset=utf-8' : 'application/soap+xml' },
  body: envelope(body, version),
});

const envelope = (body: string, version: string) =>
  `<?xml version="1.0"?><env:Envelope xmlns:env="${
    version === '1.1'
      ? 'http://schemas.xmlsoap.org/soap/envelope/'
      : 'http://www.w3.org/2003/05/soap-envelope'
  }"><env:Body>${body}</env:Body></env:Envelope>`;

export const registryResponse = (error?: string): StandInResponse =>
  soap(
    error
      ? `<rs:RegistryResponse xmlns:rs="urn:oasis:names:tc:ebxml-regrep:xsd:rs:3.0" status="${FAILURE}">
          <rs:RegistryErrorList><rs:RegistryError errorCode="${error}" codeContext="refused for PINTO Jean"/></rs:RegistryErrorList>
        </rs:RegistryResponse>`
      : `<rs:RegistryResponse xmlns:rs="urn:oasis:names:tc:ebxml-regrep:xsd:rs:3.0" status="${SUCCESS}"/>`,
  );

/** Splits a multipart message into the texts and bytes of its parts. */
export function partsOf({ headers, body }: StandInRequest): { id: string; bytes: Buffer }[] {
  // Only a boundary in quotes is recognised. Without one the list is empty, and the record reads
  // the whole body as XML.
  const boundary = /boundary="([^"]+)"/.exec(headers['content-type'] ?? '')?.[1];
  if (!boundary) return [];
  // Latin-1 maps each byte to one character and back, so a binary document survives being split as
  // a string.
  const message = body.toString('latin1');
  return message
    .split(`--${boundary}`)
    .slice(1, -1)
    .map((part) => {
      // The first blank line ends the headers. Later ones belong to the content, so they are put
      // back.
      const [head = '', ...rest] = part.split('\r\n\r\n');
      // The line break before the next boundary belongs to the boundary, so just one is removed.
      const content = rest.join('\r\n\r\n').replace(/\r\n$/, '');
      return { id: /content-id: <([^>]+)>/i.exec(head)?.[1] ?? '', bytes: Buffer.from(content, 'latin1') };
    });
}

/** The entry of a submission, with its codes as they were sent. */
export function readSubmission(root: Element) {
  const [entry] = all(root, 'ExtrinsicObject');
  if (!entry) return null;
  // Searches the serialised XML of each direct child, so the name may stand in an attribute or a
  // nested element. A missing identifier gives an empty string.
  const identifier = (name: string) =>
    children(entry)
      .find((child) => child.localName === 'ExternalIdentifier' && toText(child).includes(name))
      ?.getAttribute('value') ?? '';
  const replaced = all(root, 'Association').find((each) =>
    each.getAttribute('associationType')?.endsWith(':RPLC'),
  );
  return {
    entry: toText(entry),
    uniqueId: identifier('XDSDocumentEntry.uniqueId'),
    patient: identifier('XDSDocumentEntry.patientId').split('^^^')[0]!,
    replaces: replaced?.getAttribute('targetObject') ?? null,
    reference: all(root, 'Include')[0]?.getAttribute('href')?.replace('cid:', '') ?? '',
  };
}

const toText = (element: Element) => new XMLSerializer().serializeToString(element);

/**
 * Without the g flag each replacement changes the first match only, so later ids stay as
 * submitted. The size goes before the first rim:Slot; an entry that has none gets no size.
 */
export const searchAnswer = (documents: readonly StoredDocument[]): StandInResponse =>
  soap(
    `<query:AdhocQueryResponse xmlns:query="urn:oasis:names:tc:ebxml-regrep:xsd:query:3.0" status="${SUCCESS}">
      <rim:RegistryObjectList xmlns:rim="urn:oasis:names:tc:ebxml-regrep:xsd:rim:3.0">${documents
        .map(({ entry, entryUuid, mimeType, bytes }) =>
          entry
            .replace(/ id="[^"]*"/, ` id="${entryUuid}"`)
            .replace(/ mimeType="[^"]*"/, ` mimeType="${mimeType}"`)
            .replace(
              /(<rim:Slot)/,
              `<rim:Slot name="size"><rim:ValueList><rim:Value>${bytes.length}</rim:Value></rim:ValueList></rim:Slot>$1`,
            ),
        )
        .join('')}</rim:RegistryObjectList></query:AdhocQueryResponse>`,
    '1.2',
  );

/** The document beside its message. Its content id has to be decoded before it is found. */
export function retrievedDocument({ uniqueId, mimeType, bytes }: StoredDocument): StandInResponse {
  const boundary = 'MIMEBoundary_of_the_stand-in';
  const message = envelope(
    `<xdsb:RetrieveDocumentSetResponse xmlns:xdsb="urn:ihe:iti:xds-b:2007">
      <rs:RegistryResponse xmlns:rs="urn:oasis:names:tc:ebxml-regrep:xsd:rs:3.0" status="${SUCCESS}"/>
      <xdsb:DocumentResponse><xdsb:RepositoryUniqueId>1.3.182.2.4.6.2</xdsb:RepositoryUniqueId>
      <xdsb:DocumentUniqueId>${escaped(uniqueId)}</xdsb:DocumentUniqueId><xdsb:mimeType>${mimeType}</xdsb:mimeType>
      <xdsb:Document><xop:Include xmlns:xop="http://www.w3.org/2004/08/xop/include" href="cid:1%2Edocument%40stand-in"/></xdsb:Document>
      </xdsb:DocumentResponse></xdsb:RetrieveDocumentSetResponse>`,
    '1.2',
  );
  const part = (head: string) => `--${boundary}\r\n${head}\r\nContent-Transfer-Encoding: binary\r\n\r\n`;
  return {
    headers: {
      'content-type': `multipart/related; boundary=${boundary}; type="application/xop+xml"; start="<0.root@stand-in>"`,
    },
    body: Buffer.concat([
      Buffer.from(
        `${part('Content-Type: application/xop+xml; type="application/soap+xml"\r\nContent-ID: <0.root@stand-in>')}${message}\r\n`,
      ),
      Buffer.from(part(`Content-Type: ${mimeType}\r\nContent-ID: <1.document@stand-in>`)),
      bytes,
      Buffer.from(`\r\n--${boundary}--\r\n`),
    ]),
  };
}

/**
 * If no slot has this name, the value is looked up from the root instead.
 */
export const slotOf = (root: Element, name: string): string =>
  text(all(root, 'Slot').find((slot) => slot.getAttribute('name') === name) ?? root, 'Value');

/*
 * Writes the registry search and the repository retrieval as XML, and turns the answers into plain
 * entries and bytes. The filters of a search become slots of a stored query, and an entry read
 * from its answer carries the ids that the retrieval asks for. A retrieved document may come as
 * plain XML or as a multipart message: both are brought to a list of parts, in which the SOAP
 * message is found first and then the bytes, inline or in an attachment. An answer that can't be
 * used ends in the refusal `esante_failed`.
 */
import { normalizeDspId } from '#shared/esante/dsp-id.ts';
import {
  childrenOf,
  findElement,
  findElements,
  findText,
  parseXml,
  type XmlElement,
} from '#shared/xml/read.ts';
import { element, type Xml } from '#shared/xml/write.ts';
import { refuse } from '../../core/refusal.ts';
import type { ServiceResponse } from '../../network/services.ts';

export interface DspDocumentEntry {
  /**
   * An empty string if the registry gave no id, whereas the optional fields are undefined when
   * they are missing or empty.
   */
  entryUuid: string;
  documentUniqueId: string;
  repositoryUniqueId?: string;
  homeCommunityId?: string;
  creationTime?: string;
  languageCode?: string;
  hash?: string;
  /**
   * Undefined if the size is missing, isn't a number or is 0.
   */
  sizeBytes?: number;
  mimeType?: string;
  status?: string;
  title?: string;
  authorPerson?: string;
  authorSpecialty?: string;
  classCode?: string;
  classCodeDisplay?: string;
  confidentialityCode?: string;
  formatCode?: string;
  formatCodeDisplay?: string;
  typeCode?: string;
  typeCodeDisplay?: string;
}

export interface DocumentSearch {
  dspId: string;
  /** An availability status of the registry. */
  status?: string;
  /** "YYYYMMDDhhmmss", or its beginning. */
  creationTimeFrom?: string;
  creationTimeTo?: string;
  /**
   * Filters when both parts are filled. With one of them missing, the search runs without this
   * filter.
   */
  typeCode?: { code?: string; codingScheme?: string };
}

/** The schemes by which a registry tells a document's identifiers and classifications apart. */
export const schemes = {
  uniqueId: 'urn:uuid:2e82c1f6-a085-4c72-9da3-8640a32e42ab',
  author: 'urn:uuid:93606bcf-9494-43ec-9b4e-a7748d1a838d',
  class: 'urn:uuid:41a5887f-8865-4c09-adf7-e362475b143a',
  confidentiality: 'urn:uuid:f4f85eac-e6cb-4883-b524-f2705394840f',
  format: 'urn:uuid:a09d5840-386c-46f2-b5ad-9c3699a4309d',
  type: 'urn:uuid:f0306f51-975f-434e-a61c-c59651d33983',
};

/** FindDocuments. */
export function buildIti18Query({ dspId, status, typeCode, ...search }: DocumentSearch): Xml {
  // Text values stand in single quotes and lists in parentheses as well, while times go bare. A
  // type code "A" of the scheme "B" becomes ('A^^B'), and a missing status searches for approved
  // documents.
  const slots: Record<string, string | undefined> = {
    $XDSDocumentEntryPatientId: `'${normalizeDspId(dspId)}'`,
    $XDSDocumentEntryStatus: `('urn:oasis:names:tc:ebxml-regrep:StatusType:${status || 'Approved'}')`,
    $XDSDocumentEntryCreationTimeFrom: search.creationTimeFrom,
    $XDSDocumentEntryCreationTimeTo: search.creationTimeTo,
    $XDSDocumentEntryTypeCode:
      typeCode?.code && typeCode.codingScheme
        ? `('${quoted(typeCode.code)}^^${quoted(typeCode.codingScheme)}')`
        : undefined,
  };
  // A slot without a value is left out altogether, so an empty filter doesn't narrow the search.
  const query = Object.entries(slots).map(
    ([name, value]) =>
      value && element('urn2:Slot', element('urn2:ValueList', element('urn2:Value', value)), { name }),
  );
  // `LeafClass` asks for whole entries instead of bare references: `readSearchAnswer` needs their
  // slots and classifications.
  return element(
    'urn:AdhocQueryRequest',
    [
      element('urn:ResponseOption', null, { returnType: 'LeafClass', returnComposedObjects: 'true' }),
      element('urn2:AdhocQuery', query, { id: 'urn:uuid:14d4debf-8f97-4251-9a74-a90016b0af0d' }),
    ],
    {
      'xmlns:urn': 'urn:oasis:names:tc:ebxml-regrep:xsd:query:3.0',
      'xmlns:urn1': 'urn:oasis:names:tc:ebxml-regrep:xsd:rs:3.0',
      'xmlns:urn2': 'urn:oasis:names:tc:ebxml-regrep:xsd:rim:3.0',
    },
  );
}

/** As in SQL: a quote in a typed filter must not end the value. */
const quoted = (text: string) => text.replaceAll("'", "''");

export function readSearchAnswer(root: XmlElement): DspDocumentEntry[] {
  const status = findElement(root, 'AdhocQueryResponse')?.getAttribute('status');
  // The colon matters: a status that ends in ":PartialSuccess" is refused too, rather than shown
  // as a complete list. An answer without a status goes on to be read.
  if (status && !status.endsWith(':Success'))
    return refuse('esante_failed', {
      text: `ITI-18 response status is not Success: ${status.split(':').at(-1)}`,
    });
  return findElements(root, 'ExtrinsicObject').flatMap((entry) => {
    const documentUniqueId = identifierOf(entry, schemes.uniqueId);
    // An entry without a unique id is dropped, since its document couldn't be asked for.
    return documentUniqueId ? [{ documentUniqueId, ...readEntry(entry) }] : [];
  });
}

function readEntry(entry: XmlElement): Omit<DspDocumentEntry, 'documentUniqueId'> {
  const classification = (scheme: string) =>
    childrenOf(entry, 'Classification').find((each) => each.getAttribute('classificationScheme') === scheme);
  // The names on the left must keep the order of the schemes on the right, or codes would land in
  // the wrong fields.
  const [type, format, documentClass] = [schemes.type, schemes.format, schemes.class].map((scheme) =>
    readCodedClassification(classification(scheme)),
  );
  // The author's details are in slots inside the classification, not in a coded value, so they are
  // read differently from the other schemes.
  const author = classification(schemes.author);
  return {
    entryUuid: entry.getAttribute('id') ?? '',
    repositoryUniqueId: slotOf(entry, 'repositoryUniqueId'),
    homeCommunityId: entry.getAttribute('home') || undefined,
    creationTime: slotOf(entry, 'creationTime'),
    languageCode: slotOf(entry, 'languageCode'),
    hash: slotOf(entry, 'hash'),
    sizeBytes: Number.parseInt(slotOf(entry, 'size') ?? '', 10) || undefined,
    mimeType: entry.getAttribute('mimeType') || undefined,
    status: entry.getAttribute('status') || undefined,
    title: displayOf(entry),
    authorPerson: author && slotOf(author, 'authorPerson'),
    authorSpecialty: author && slotOf(author, 'authorSpecialty'),
    classCode: documentClass?.code,
    classCodeDisplay: documentClass?.display,
    confidentialityCode: readCodedClassification(classification(schemes.confidentiality))?.code,
    formatCode: format?.code,
    formatCodeDisplay: format?.display,
    typeCode: type?.code,
    typeCodeDisplay: type?.display,
  };
}

/**
 * Passes a missing classification on as undefined, which is why the fields above are read with
 * `?.`.
 */
const readCodedClassification = (found: XmlElement | undefined) =>
  found && { code: found.getAttribute('nodeRepresentation') || undefined, display: displayOf(found) };

const displayOf = (named: XmlElement): string | undefined => {
  const [name] = childrenOf(named, 'Name');
  return (name && findElement(name, 'LocalizedString')?.getAttribute('value')) || undefined;
};

const slotOf = (owner: XmlElement, name: string): string | undefined => {
  const slot = childrenOf(owner, 'Slot').find((each) => each.getAttribute('name') === name);
  return (slot && findText(slot, 'Value')) || undefined;
};

const identifierOf = (entry: XmlElement, scheme: string) =>
  childrenOf(entry, 'ExternalIdentifier')
    .find((each) => each.getAttribute('identificationScheme') === scheme)
    ?.getAttribute('value');

/**
 * The names are those of `DspDocumentEntry`, so an entry from a search can be passed as it is.
 */
export interface DocumentPlace {
  documentUniqueId: string;
  repositoryUniqueId?: string;
  homeCommunityId?: string;
}

/**
 * A place without a community or a repository falls back to the fixed ids below. An empty string
 * isn't replaced.
 */
export const buildIti43Request = (place: DocumentPlace): Xml =>
  element(
    'urn:RetrieveDocumentSetRequest',
    element('urn:DocumentRequest', [
      element('urn:HomeCommunityId', place.homeCommunityId ?? 'urn:oid:1.3.182.2.4.5.1'),
      element('urn:RepositoryUniqueId', place.repositoryUniqueId ?? '1.3.182.2.4.6.2'),
      element('urn:DocumentUniqueId', place.documentUniqueId),
    ]),
    { 'xmlns:urn': 'urn:ihe:iti:xds-b:2007' },
  );

export interface RetrievedDocument {
  documentUniqueId: string;
  mimeType: string;
  bytes: Buffer;
}

export function readRetrievedDocument({ body, headers }: ServiceResponse): RetrievedDocument {
  // `refuse` throws, so `fail` can also stand behind `??` and `||` where a value is required.
  const fail = (text: string) => refuse('esante_failed', { text });
  if (!body.length) return fail('Empty ITI-43 response');
  const type = headers['content-type'] ?? '';
  // A body that isn't multipart is treated as a single XML part, so that the steps below are the
  // same for both.
  const parts = /multipart\/related/i.test(type)
    ? splitMultipart(body, boundaryOf(type) ?? fail('Multipart response missing boundary'))
    : [{ headers: { 'content-type': 'text/xml' }, body } as Part];
  // Found by its type and not by its position. The pattern may match anywhere in the header, so a
  // part of type application/xop+xml that names application/soap+xml as a parameter is found as
  // well.
  const message = parts.find((part) =>
    /application\/soap\+xml|text\/xml/i.test(part.headers['content-type'] ?? ''),
  );
  const root = message && parseXml(message.body.toString());
  const response = root && findElement(root, 'RetrieveDocumentSetResponse');
  if (!response) return fail('RetrieveDocumentSetResponse element not found');
  // The status may be the text of an element or an attribute of `RegistryResponse`. If there is
  // neither, the document itself decides.
  const status =
    findText(response, 'Status') ?? findElement(response, 'RegistryResponse')?.getAttribute('status');
  if (status && !status.endsWith(':Success'))
    return fail(`ITI-43 response status is not Success: ${status.split(':').at(-1)}`);
  const found =
    findElement(response, 'DocumentResponse') ??
    fail('DocumentResponse element not found in ITI-43 response');
  const content = childrenOf(found, 'Document')[0] ?? fail('Document element not found in DocumentResponse');
  // With an `Include`, the XML just points to another part of the message. Otherwise the element's
  // own text is the file in base64.
  const include = childrenOf(content, 'Include')[0];
  const bytes = include
    ? attachmentOf(include, parts)
    : Buffer.from(content.textContent?.replace(/\s/g, '') ?? '', 'base64');
  if (!bytes) return fail('Attachment not found in ITI-43 response');
  // An empty buffer is truthy, so the check above lets it through and the length needs its own.
  if (!bytes.length) return fail('Document content is empty in ITI-43 response');
  return {
    documentUniqueId:
      findText(found, 'DocumentUniqueId') || fail('DocumentUniqueId not found in DocumentResponse'),
    mimeType: findText(found, 'mimeType') || 'application/octet-stream',
    bytes,
  };
}

/**
 * Header names are in lower case. The body is a view into the received buffer, not a copy, and
 * shares its memory.
 */
interface Part {
  headers: Record<string, string>;
  body: Buffer;
}

/**
 * The boundary may be quoted or bare. A bare one ends at a semicolon or a blank.
 */
const boundaryOf = (type: string): string | undefined => {
  const [, quotedText, plain] = /boundary=(?:"([^"]+)"|([^;\s]+))/i.exec(type) ?? [];
  return quotedText ?? plain;
};

/** An attachment may end with blanks or line breaks of its own: only the one before the delimiter is not its own. */
function splitMultipart(body: Buffer, boundary: string): Part[] {
  // The line break belongs to the delimiter, so it doesn't end up in the part before it.
  const delimiter = Buffer.from(`\r\n--${boundary}`);
  const parts: Part[] = [];
  // The first delimiter may open the message, without a line break before it.
  let from = body.indexOf(delimiter.subarray(2)) - 2;
  // For the boundary "b" the delimiter has 5 bytes. A message that opens with "--b" gives -2, and
  // its first part starts at 3, just behind the "b". If there is no delimiter, `from` is -3 and
  // the loop doesn't run.
  while (from >= -2) {
    const start = from + delimiter.length;
    const end = body.indexOf(delimiter, start);
    // Whatever follows the last delimiter is not a part, such as the two dashes that close the
    // message.
    if (end < 0) break;
    const part = body.subarray(start, end);
    const split = part.indexOf('\r\n\r\n');
    // A header may go on in the next line if that begins with a blank or a tab, so such lines are
    // joined before the split.
    const lines = part
      .toString('latin1', 0, Math.max(split, 0))
      .replace(/\r\n[ \t]+/g, ' ')
      .split('\r\n');
    // The line break behind the delimiter leaves an empty first line, which matches nothing and
    // drops out.
    const headers = lines.flatMap((line) => {
      const [, name, value] = /^([^:]+):\s*(.*)$/.exec(line) ?? [];
      return name ? [[name.toLowerCase(), value!]] : [];
    });
    parts.push({ headers: Object.fromEntries(headers), body: part.subarray(split + 4) });
    // The delimiter that ends one part also opens the next, so the search goes on from its
    // beginning.
    from = end;
  }
  return parts;
}

function attachmentOf(include: XmlElement, parts: readonly Part[]): Buffer | undefined {
  // Both sides go through `contentId`, since the reference and the part's header may write the
  // same id differently.
  const wanted = contentId(include.getAttribute('href') || include.getAttribute('xop:href') || '');
  return parts.find(({ headers }) => headers['content-id'] && contentId(headers['content-id']) === wanted)
    ?.body;
}

/** A reference may be URL-encoded, have the scheme "cid:", or stand in angle brackets. */
function contentId(text: string): string {
  // "cid:a%40b" in a reference and "<a@b>" in a header both become "a@b".
  const bare = text.trim().replace(/^cid:/i, '').replace(/^<|>$/g, '');
  try {
    return decodeURIComponent(bare);
  } catch {
    // A stray percent sign makes the decoding throw. The id is then compared as it was written.
    return bare;
  }
}

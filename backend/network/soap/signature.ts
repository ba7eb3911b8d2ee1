/*
 * Builds a SOAP envelope as text and signs chosen parts of it. The envelope is written and parsed
 * once without a signature, to compute the digest of each referenced part. Those digests go into
 * SignedInfo, whose canonical form the signer signs. The envelope is then written again from the
 * same elements, now with the signature, so the ids and content that were digested must come out
 * unchanged.
 */
import { createHash, randomUUID } from 'node:crypto';
import { ExclusiveCanonicalization } from 'xml-crypto';
import { childrenOf, findElement, parseXml, type XmlElement } from '#shared/xml/read.ts';
import { type Attributes, type Content, element, type Xml } from '#shared/xml/write.ts';

/** Whoever holds a private key: the doctor's stored one, or a smart card. */
export interface Signer {
  /** Base64 of the DER form. */
  certificate: string;
  /** RSA with SHA-256. */
  sign(data: Buffer): Promise<Buffer>;
}

export interface Envelope {
  /**
   * Keys have the form `xmlns:soapenv`, under which `canonical` looks up inclusive prefixes. That
   * one is required, as the envelope element itself uses it.
   */
  namespaces: Attributes;
  /** For `wsse:Security`, such as `soapenv:mustUnderstand`, and for the body. */
  attributes?: { security?: Attributes; body?: Attributes };
  /** The content of `wsse:Security`, given the signer's certificate token and the signature. */
  security(certificate: Xml, signature: Xml | null): Content;
  body: Xml;
  /** What is signed: the first element of each local name, with its inclusive namespace prefixes. */
  references: Readonly<Record<string, string>>;
  /** The inclusive prefixes of `ds:SignedInfo`. */
  prefixes: string;
}

export const WSS = 'http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss';
const X509_TOKEN = `${WSS}-x509-token-profile-1.0#X509v3`;
const EXCLUSIVE = 'http://www.w3.org/2001/10/xml-exc-c14n#';
const DSIG = { 'xmlns:ds': 'http://www.w3.org/2000/09/xmldsig#' };

/**
 * The prefix also keeps the id valid: an XML id can't begin with a digit, as a UUID may.
 */
export const freshId = (prefix: string): string => `${prefix}-${randomUUID()}`;

/** Writes a SOAP 1.1 envelope with a WS-Security signature. */
export async function signedEnvelope(signer: Signer, parts: Envelope): Promise<string> {
  const { namespaces, attributes = {}, security, references, prefixes } = parts;
  const tokenId = freshId('X509');
  const certificate = element('wsse:BinarySecurityToken', signer.certificate, {
    EncodingType: `${WSS}-soap-message-security-1.0#Base64Binary`,
    ValueType: X509_TOKEN,
    'wsu:Id': tokenId,
  });
  const body = element('soapenv:Body', parts.body, { ...attributes.body, 'wsu:Id': freshId('Id') });
  const envelope = (content: Content) => `${element('soapenv:Envelope', content, namespaces)}`;
  // Runs twice, and so does `security`. Apart from the signature it must return the same content
  // both times, or the digests of parts in the header no longer match.
  const withSignature = (signature: Xml | null) =>
    envelope([
      element(
        'soapenv:Header',
        element('wsse:Security', security(certificate, signature), attributes.security),
      ),
      body,
    ]);

  // The digests are taken before the signature exists, so `references` must not name an element
  // that will contain it, such as `Security`.
  const unsigned = parseXml(withSignature(null));
  const signedInfo = element('ds:SignedInfo', [
    canonicalisation('ds:CanonicalizationMethod', prefixes),
    element('ds:SignatureMethod', null, { Algorithm: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256' }),
    Object.entries(references).map(([name, its]) => reference(partOf(unsigned, name), its, namespaces)),
  ]);
  // SignedInfo is parsed inside a Signature and an Envelope because it inherits its namespace
  // declarations from them.
  const inContext = partOf(parseXml(envelope(element('ds:Signature', signedInfo, DSIG))), 'SignedInfo');
  // The signer gets the canonical bytes, not their hash, since hashing is part of its algorithm.
  const value = await signer.sign(Buffer.from(canonical(inContext, prefixes, namespaces)));
  // Points to the token by its id, so `security` must place the certificate in the envelope for
  // the reference to resolve.
  const keyReference = element(
    'wsse:SecurityTokenReference',
    element('wsse:Reference', null, { URI: `#${tokenId}`, ValueType: X509_TOKEN }),
    { 'wsu:Id': freshId('STR') },
  );
  const signature = [
    signedInfo,
    element('ds:SignatureValue', value.toString('base64')),
    element('ds:KeyInfo', keyReference, { Id: freshId('KI') }),
  ];
  return withSignature(element('ds:Signature', signature, DSIG));
}

/**
 * A direct child comes first, so `Body` means the envelope's own even if an element in the header
 * has that name. A missing part throws, rather than leaving something unsigned unnoticed.
 */
function partOf(envelope: XmlElement, name: string): XmlElement {
  const part = childrenOf(envelope, name)[0] ?? findElement(envelope, name);
  if (!part) throw new Error(`the envelope has no ${name} to sign`);
  return part;
}

function reference(part: XmlElement, prefixes: string, namespaces: Attributes): Xml {
  // The part must carry one of the two, as the URI is built from it. SAML 2.0 assertions use `ID`.
  const id = part.getAttribute('wsu:Id') || part.getAttribute('ID');
  const digest = createHash('sha256')
    .update(canonical(part, prefixes, namespaces))
    .digest('base64');
  const content = [
    element('ds:Transforms', canonicalisation('ds:Transform', prefixes)),
    element('ds:DigestMethod', null, { Algorithm: 'http://www.w3.org/2001/04/xmlenc#sha256' }),
    element('ds:DigestValue', digest),
  ];
  return element('ds:Reference', content, { URI: `#${id}` });
}

function canonicalisation(name: string, PrefixList: string): Xml {
  const inclusive = element('ec:InclusiveNamespaces', null, { 'xmlns:ec': EXCLUSIVE, PrefixList });
  return element(name, PrefixList ? inclusive : null, { Algorithm: EXCLUSIVE });
}

function canonical(part: XmlElement, prefixes: string, namespaces: Attributes): string {
  const inclusive = prefixes.split(' ').filter(Boolean);
  // The part is processed apart from its ancestors, so inclusive prefixes declared on the envelope
  // are passed along. With "soapenv urn" and a part that declares only `xmlns:urn`, just `soapenv`
  // is looked up.
  const ancestorNamespaces = inclusive
    .filter((prefix) => !part.hasAttribute(`xmlns:${prefix}`))
    .map((prefix) => ({ prefix, namespaceURI: namespaces[`xmlns:${prefix}`] ?? '' }));
  return new ExclusiveCanonicalization().process(part as never, {
    inclusiveNamespacesPrefixList: inclusive,
    ancestorNamespaces,
  });
}

import { createPrivateKey, type KeyObject, X509Certificate } from 'node:crypto';
import forge from 'node-forge';
import { localDay, printedDay } from '#shared/dates.ts';
import { fold } from '#shared/text.ts';
import { refuse } from '../core/refusal.ts';

/** A doctor's signing key as PEM, and the certificate as one line of Base64. */
export interface DoctorKeys {
  privateKey: string;
  cert: string;
}

/** Extracts the key and certificate from a PKCS#12 file. Refuses an unusable file with the reason. */
export function extractP12KeyAndCert(file: Uint8Array, password: string): DoctorKeys {
  const { key, certificates } = openPkcs12(file, password);
  const certificate = key && pickDoctorCertificate(certificates, key);
  if (!key || !certificate) refuse('pkcs12_incomplete');
  if (Date.parse(certificate.validTo) < Date.now()) {
    refuse('certificate_expired', { since: printedDay(localDay(new Date(certificate.validTo))) });
  }
  const privateKey = key.export({ type: key.asymmetricKeyType === 'rsa' ? 'pkcs1' : 'pkcs8', format: 'pem' });
  return { privateKey: privateKey.toString(), cert: certificate.raw.toString('base64') };
}

/** A file often includes the issuers' certificates: the doctor's is the one that matches the key. */
export function pickDoctorCertificate(
  certificates: readonly X509Certificate[],
  key: KeyObject,
): X509Certificate | undefined {
  return certificates.find((certificate) => certificate.checkPrivateKey(key));
}

/** Returns the certificate's holder if that is clearly not the doctor. */
export function otherHolder(cert: string, doctor: { surname: string }): string | null {
  const { CN, GN, SN } = new X509Certificate(Buffer.from(cert, 'base64')).toLegacyObject()
    .subject as unknown as Partial<Record<string, string>>;
  const holder = [GN, SN].filter(Boolean).join(' ') || CN || '';
  // Some certificates name their holder by a number only.
  const words = wordsOf(holder);
  const isDoctor = words.length === 0 || wordsOf(doctor.surname).some((word) => words.includes(word));
  return isDoctor ? null : holder;
}

const wordsOf = (name: string): string[] => fold(name).match(/[a-z]{2,}/g) ?? [];

/** Node.js itself refuses the ciphers of older files, so node-forge opens them all. */
function openPkcs12(file: Uint8Array, password: string) {
  let pfx: forge.asn1.Asn1;
  try {
    pfx = forge.asn1.fromDer(Buffer.from(file).toString('latin1'), false);
  } catch {
    return refuse('pkcs12_unreadable');
  }
  try {
    const { safeContents } = forge.pkcs12.pkcs12FromAsn1(pfx, false, password);
    const bags = safeContents.flatMap(({ safeBags }) => safeBags);
    const keyBag = bags.find(({ type }) => type === pkcs8ShroudedKeyBag || type === keyBagOpen);
    return {
      key: keyBag && keyOf(keyBag),
      certificates: bags.filter(({ type }) => type === certBag).map(certificateOf),
    };
  } catch (error) {
    return refuse(/password/i.test((error as Error).message) ? 'pkcs12_password' : 'pkcs12_unreadable');
  }
}

const { certBag, keyBag: keyBagOpen, pkcs8ShroudedKeyBag } = forge.pki.oids;

/** node-forge parses RSA only, and passes other keys and their certificates through as ASN.1. */
function keyOf({ key, asn1 }: forge.pkcs12.Bag): KeyObject {
  if (key) return createPrivateKey(forge.pki.privateKeyToPem(key));
  return createPrivateKey({ key: derOf(asn1), format: 'der', type: 'pkcs8' });
}

const certificateOf = ({ cert, asn1 }: forge.pkcs12.Bag): X509Certificate =>
  new X509Certificate(derOf(cert ? forge.pki.certificateToAsn1(cert) : asn1));

const derOf = (asn1: forge.asn1.Asn1) => Buffer.from(forge.asn1.toDer(asn1).getBytes(), 'latin1');

// Newer files hash the password's UTF-8 bytes, while node-forge takes one byte per character: "é" would never match.
const { pbe } = forge.pki as unknown as {
  pbe: { getCipherForPBES2(oid: string, parameters: unknown, password: string): unknown };
};
const cipherOfBytes = pbe.getCipherForPBES2;
pbe.getCipherForPBES2 = (oid, parameters, password) =>
  cipherOfBytes(oid, parameters, forge.util.encodeUtf8(password));

/*
 * Makes an RSA key pair with Node, then wraps the public half in a ten-year certificate signed
 * with the private one.
 */
import { generateKeyPair } from 'node:crypto';
import { promisify } from 'node:util';
import type { DoctorKeys } from '../doctors/doctors.ts';

/** Generates a key pair with a self-signed certificate, unique to this installation. */
export async function newKeys(name: string, surname: string): Promise<DoctorKeys> {
  const { default: forge } = await import('node-forge');
  const { privateKey, publicKey } = await promisify(generateKeyPair)('rsa', {
    modulusLength: 2048,
    privateKeyEncoding: { type: 'pkcs1', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  });
  const certificate = forge.pki.createCertificate();
  const holder = [
    { name: 'commonName', value: `${name} ${surname}` },
    { name: 'organizationName', value: 'Démonstration', valueTagClass: forge.asn1.Type.UTF8 as never },
  ];
  certificate.publicKey = forge.pki.publicKeyFromPem(publicKey);
  certificate.serialNumber = '01';
  certificate.validity.notAfter.setFullYear(certificate.validity.notBefore.getFullYear() + 10);
  certificate.setSubject(holder);
  // The same holder is subject and issuer, so no outside authority is involved.
  certificate.setIssuer(holder);
  certificate.sign(forge.pki.privateKeyFromPem(privateKey), forge.md.sha256.create());
  // forge gives the bytes as a string with one character each. Read as latin1 they stay single
  // bytes; utf8 would turn those above 127 into two.
  const der = forge.asn1.toDer(forge.pki.certificateToAsn1(certificate)).getBytes();
  return { privateKey, cert: Buffer.from(der, 'latin1').toString('base64') };
}

import { generateKeyPairSync } from 'node:crypto';
import forge from 'node-forge';

/** A new authority, and a certificate that it issued for 127.0.0.1. All are PEM. */
export function serverCertificate(): { ca: string; key: string; cert: string } {
  const authority = issue('Stand-in CA', { name: 'basicConstraints', cA: true });
  const server = issue(
    '127.0.0.1',
    { name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] },
    authority,
  );
  return { ca: authority.cert, key: server.key, cert: server.cert };
}

function issue(name: string, extension: object, issuer?: { name: string; key: string }) {
  const { privateKey: key, publicKey } = generateKeyPairSync('rsa', {
    modulusLength: 2048,
    privateKeyEncoding: { type: 'pkcs1', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  });
  const certificate = forge.pki.createCertificate();
  certificate.publicKey = forge.pki.publicKeyFromPem(publicKey);
  certificate.serialNumber = issuer ? '02' : '01';
  certificate.validity.notBefore = new Date(Date.now() - 86_400_000);
  certificate.validity.notAfter = new Date(Date.now() + 365 * 86_400_000);
  certificate.setSubject([{ name: 'commonName', value: name }]);
  certificate.setIssuer([{ name: 'commonName', value: issuer?.name ?? name }]);
  certificate.setExtensions([extension]);
  certificate.sign(forge.pki.privateKeyFromPem(issuer?.key ?? key), forge.md.sha256.create());
  return { name, key, cert: forge.pki.certificateToPem(certificate) };
}

import { createPrivateKey, X509Certificate } from 'node:crypto';
import { expect, test } from 'vitest';
import { extractP12KeyAndCert } from './pkcs12.ts';
import { testPkcs12 } from './testing.ts';

const old = ['-legacy'];

test.each([
  ['today', {}],
  ['years ago, with ciphers that are given up', { options: old }],
  ['with a key on an elliptic curve', { key: 'ec' }],
  ['with an accent in its password', { password: 'été à Esch' }],
  ['with an accent in its password years ago', { password: 'été à Esch', options: old }],
] as const)('a file made %s gives the key and the certificate that belongs to it', (_, wanted) => {
  const { file, cert } = testPkcs12({ ...wanted, options: [...('options' in wanted ? wanted.options : [])] });
  const keys = extractP12KeyAndCert(file, 'password' in wanted ? wanted.password : 'secret');
  expect(keys.cert).toBe(cert);
  const certificate = new X509Certificate(Buffer.from(keys.cert, 'base64'));
  expect(certificate.checkPrivateKey(createPrivateKey(keys.privateKey))).toBe(true);
});

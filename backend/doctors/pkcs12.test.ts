/*
 * Checks the reading of PKCS#12 files against real ones, which testPkcs12 has openssl make for
 * each case. The tests cover the files that must open, the refusal code of those that must not,
 * and the choice and naming of the certificate. They need the openssl command on the computer.
 */
import { createPrivateKey, X509Certificate } from 'node:crypto';
import { expect, test } from 'vitest';
import { extractP12KeyAndCert, otherHolder, pickDoctorCertificate } from './pkcs12.ts';
import { testPkcs12 } from './testing.ts';

const old = ['-legacy'];

test.each([
  ['today', {}],
  ['years ago, with ciphers that are given up', { options: old }],
  ['with a key on an elliptic curve', { key: 'ec' }],
  ['with an accent in its password', { password: 'été à Esch' }],
  ['with an accent in its password years ago', { password: 'été à Esch', options: old }],
] as const)('a file made %s gives the key and the certificate that belongs to it', (_, wanted) => {
  // The cases have different properties, so "in" tells the type checker which ones can be read.
  const { file, cert } = testPkcs12({ ...wanted, options: [...('options' in wanted ? wanted.options : [])] });
  const keys = extractP12KeyAndCert(file, 'password' in wanted ? wanted.password : 'secret');
  // The file holds the issuer's certificate too, so this fails if the wrong one is taken.
  expect(keys.cert).toBe(cert);
  const certificate = new X509Certificate(Buffer.from(keys.cert, 'base64'));
  expect(certificate.checkPrivateKey(createPrivateKey(keys.privateKey))).toBe(true);
});

// Each file is a function, so openssl runs inside its own test and not while the table is built.
test.each([
  ['another password', () => testPkcs12().file, 'wrong', 'pkcs12_password'],
  ['a certificate that has expired', () => testPkcs12({ days: -1 }).file, 'secret', 'certificate_expired'],
  ['a file without the key', () => testPkcs12({ options: ['-nokeys'] }).file, 'secret', 'pkcs12_incomplete'],
  [
    'a file without certificates',
    () => testPkcs12({ options: ['-nocerts'] }).file,
    'secret',
    'pkcs12_incomplete',
  ],
  ['a picture', () => Buffer.from('\x89PNG\r\n'), 'secret', 'pkcs12_unreadable'],
  ['an empty file', () => Buffer.of(), 'secret', 'pkcs12_unreadable'],
])('%s is refused for what it is', (_, file, password, code) => {
  expect(() => extractP12KeyAndCert(file(), password)).toThrow(code);
});

test('the certificate is the one of the key, wherever it stands, and names its holder', () => {
  const [issuer, own] = [
    testPkcs12({ subject: '/CN=Test CA' }),
    testPkcs12({ subject: '/CN=WEBER-KLEIN Anna' }),
  ];
  const keys = extractP12KeyAndCert(own.file, 'secret');
  // The issuer's comes first, so simply taking the first certificate would fail here.
  const certificates = [issuer, own].map(({ cert }) => new X509Certificate(Buffer.from(cert, 'base64')));
  const picked = pickDoctorCertificate(certificates, createPrivateKey(keys.privateKey));
  expect(picked?.raw.toString('base64')).toBe(own.cert);

  // The holder gives the words "weber", "klein" and "anna"; one that matches the surname is
  // enough.
  expect(otherHolder(own.cert, { surname: 'Weber' })).toBe(null);
  expect(otherHolder(own.cert, { surname: 'Müller' })).toBe('WEBER-KLEIN Anna');
  // A number gives no words, so nothing speaks against the doctor.
  expect(otherHolder(testPkcs12({ subject: '/CN=1234567' }).cert, { surname: 'Müller' })).toBe(null);
});

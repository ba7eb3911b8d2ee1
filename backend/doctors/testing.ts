/*
 * Makes throwaway PKCS#12 files with the openssl command: an issuer signs the doctor's
 * certificate, and both go into one file with the doctor's key.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

interface Wanted {
  subject?: string;
  password?: string;
  /** Days from now; negative for an expired certificate. */
  days?: number;
  key?: 'rsa' | 'ec';
  /** More options of `openssl pkcs12 -export`. */
  options?: string[];
}

/** For tests: a PKCS#12 file as a practice gets it, with its issuer's certificate before the doctor's own. */
export function testPkcs12({
  subject = '/CN=Anna Weber',
  password = 'secret',
  days = 30,
  key = 'rsa',
  options = [],
}: Wanted = {}): { file: Buffer; cert: string } {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-pkcs12-'));
  // Arguments go to openssl without a shell, so spaces and accents in a password arrive unchanged.
  // A failing command throws.
  const openssl = (...parts: string[]) => execFileSync('openssl', parts, { cwd: folder, stdio: 'pipe' });
  const algorithm = { rsa: ['rsa:2048'], ec: ['ec', '-pkeyopt', 'ec_paramgen_curve:P-256'] }[key];
  // With -nodes the keys are written unencrypted, so openssl asks for no passphrase.
  const request = ['req', '-newkey', ...algorithm, '-nodes'];
  try {
    openssl(...request, '-x509', '-keyout', 'ca.key', '-out', 'ca.pem', '-subj', '/CN=Test CA');
    openssl(...request, '-keyout', 'doctor.key', '-out', 'doctor.csr', '-utf8', '-subj', subject);
    const issuer = ['-CA', 'ca.pem', '-CAkey', 'ca.key', '-set_serial', '7'];
    openssl('x509', '-req', '-in', 'doctor.csr', ...issuer, '-days', String(days), '-out', 'doctor.pem');
    writeFileSync(
      join(folder, 'all.pem'),
      ['ca.pem', 'doctor.pem'].map((name) => readFileSync(join(folder, name))).join(''),
    );
    // The export gets the doctor's key only; the issuer's serves just to sign.
    const files = ['-inkey', 'doctor.key', '-in', 'all.pem', '-out', 'doctor.p12'];
    openssl('pkcs12', '-export', ...files, '-passout', `pass:${password}`, ...options);
    // Without the PEM markers and line breaks, the body is the same one-line Base64 that
    // extractP12KeyAndCert returns.
    const body = readFileSync(join(folder, 'doctor.pem'), 'utf8').replace(/-----[^-]+-----|\s/g, '');
    return { file: readFileSync(join(folder, 'doctor.p12')), cert: body };
  } finally {
    // Runs after a failed command too, so no keys stay behind in the temporary folder.
    rmSync(folder, { recursive: true });
  }
}

import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { trustSystemAuthorities } from './system-authorities.ts';

test('a certificate of an authority that only the system knows is trusted, and no other', async () => {
  const [known, unknown] = [serverCertificate(), serverCertificate()];
  const list = join(mkdtempSync(join(tmpdir(), 'vuzo-authorities-')), 'list.pem');
  writeFileSync(list, known.ca);
  // Must precede trustSystemAuthorities, which reads the system's list.
  vi.stubEnv('SSL_CERT_FILE', list);
  const ask = async ({ cert, key }: typeof known) => {
    const service = await startStandIn(() => ({ body: 'here' }), { cert, key });
    onTestFinished(() => service.close());
    return fetch(service.address).then((response) => response.text());
  };
  // Shows that the authority isn't trusted beforehand, so the later success is due to the call.
  await expect(ask(known)).rejects.toThrow();

  trustSystemAuthorities();
  expect(await ask(known)).toBe('here');
  await expect(ask(unknown)).rejects.toThrow();
});

/*
 * Follows one scanned prescription through the whole exchange: create, save, scan, send, and read
 * the answer. In between, it takes the PDF out of the ZIP that was sent and has an external Java
 * validator judge it. The machine therefore needs java and the listed jars in /usr/share/java.
 */
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { typedOrdonnance } from '../testing.ts';
import { exchangePractice } from '../testing-exchange.ts';

const libraries = [
  ...['preflight', 'pdfbox2', 'fontbox2', 'xmpbox', 'commons-logging'],
  ...['javax.activation', 'jaxb-api'],
];

test('a scanned prescription is sent with its scan as PDF/A-1b, and its title comes back', async () => {
  const { ask, cns } = await exchangePractice();
  const { id } = await ask('create-healthnet-ordonnance', { patientId: 1 });
  await ask('save-healthnet-ordonnance', {
    ...typedOrdonnance,
    pathologies: [...typedOrdonnance.pathologies],
    actes: [...typedOrdonnance.actes],
    id,
  });
  // The fields are complete by now, so what is lacking is the scan.
  await expect(ask('send-healthnet-ordonnance', { id })).rejects.toMatchObject({
    code: 'healthnet:incomplete',
  });
  // Neither images nor a PDF are given, which is refused before any conversion.
  await expect(ask('scan-healthnet-ordonnance', { id })).rejects.toMatchObject({ code: 'healthnet:scan' });
  const page = readFileSync('resources/VuzoTray.png').toString('base64');
  // The same page with and without the head of a data URL, so both forms of base64 are decoded.
  const images = [`data:image/png;base64,${page}`, page];
  expect(await ask('scan-healthnet-ordonnance', { id, images })).toMatchObject({ status: 'tosend' });
  expect(await ask('send-healthnet-ordonnance', { id })).toMatchObject({
    status: 'sent',
    reference: expect.stringMatching(`^D${id}-1-`),
  });

  const name = readdirSync(cns.folder).find((each) => each.endsWith('.ZIP'))!;
  // Takes the content of the archive's second entry, so the test depends on the order of the
  // entries.
  const [, [, scan] = []] = Object.entries(unzipSync(readFileSync(join(cns.folder, name))));
  const file = join(cns.folder, 'scan.pdf');
  writeFileSync(file, scan!);
  const path = libraries.map((library) => `/usr/share/java/${library}.jar`).join(':');
  const validator = 'org.apache.pdfbox.preflight.Validator_A1b';
  // spawnSync doesn't throw if java can't be started. The check of stdout below fails then.
  const check = spawnSync('java', ['-cp', path, validator, file], { encoding: 'utf8' });
  expect(check.stdout).toContain('is a valid PDF/A-1b file');

  // The answers must be there before the exchange runs, because that run brings them into the
  // course.
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
  expect(ordonnances[0]).toMatchObject({ status: 'ok', reply: { decision: 'ACC', lines: { length: 3 } } });
});

import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import sharp from 'sharp';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { fakePrograms } from '#desktop/native/fake-programs.ts';
import { defaultScanSettings } from '#shared/files/scanner.ts';
import { onlineBackend } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../app/testing.ts';
import { pdfFromTextPages, storeDocument } from '../files/files.ts';
import { buildScannedPagesPdf } from './pages.ts';
import { windowsDriver } from './windows-driver.ts';

const programs = fakePrograms();
afterAll(programs.remove);
/**
 * Turns a refusal into its code, so that answers and failures can be compared in the same way.
 */
const outcomeOf = <Answer>(answer: Promise<Answer>) => answer.catch((error) => error.code);

// A jam after one page keeps that page but marks the scan incomplete. Without a page, the same
// exit code 1 leads to a refusal chosen by the printed text.
test.each([
  { output: ['PAGE', 'PAGE'], code: 0, expected: { isComplete: true, paths: { length: 2 } } },
  {
    output: ['PAGE', 'SCAN_ERROR: paper jam'],
    code: 1,
    expected: { isComplete: false, paths: { length: 1 } },
  },
  { output: ['SCAN_ERROR: feeder empty'], code: 1, expected: { code: 'scanner_feeder_empty' } },
  { output: ['SCAN_ERROR: offline'], code: 1, expected: { code: 'scanner_failed' } },
  { output: ['NO SCANNER'], code: 2, expected: { code: 'scanner_no_device' } },
])('the output $output of a scan on Windows', async ({ output, code, expected }) => {
  const { folder } = programs;
  // Each PAGE becomes a path in the folder, and the lines end as they do on Windows.
  const lines = output.map((line) => (line === 'PAGE' ? join(folder, 'powershell.exe') : line)).join('\r\n');
  programs.put('powershell.exe', `console.log(${JSON.stringify(lines)}); process.exitCode = ${code}`);
  // PowerShell takes the curly quote for a single quote too, so either could end the string early.
  const scan = windowsDriver.scan({ ...defaultScanSettings, deviceId: "a'; calc ’$x" }, folder);
  expect(await scan.catch((error) => error)).toMatchObject(expected);
  // The script is the last argument, as Base64 of UTF-16LE text, the form PowerShell expects for
  // an encoded command.
  const script = Buffer.from(programs.calls('powershell.exe')[0]!.at(-1)!, 'base64').toString('utf16le');
  expect(script).toContain("-eq 'a''; calc ’’$x' ");
});

test('Windows lists a single scanner as an object', async () => {
  // A PowerShell pipeline unrolls an array of one, so ConvertTo-Json prints an object without
  // brackets.
  programs.put('powershell.exe', `console.log('{"DeviceID":"one","Name":"Bureau"}')`);
  expect(await windowsDriver.list()).toEqual([{ deviceId: 'one', name: 'Bureau' }]);
});

test('the helper gets the stored settings, and no page outlives its use', async () => {
  const { ask, folder } = testPractice();
  vi.stubEnv('VUZO_SCANNER_HELPER', 'helper');
  onTestFinished(() => void vi.unstubAllEnvs());
  const scanning = (script: string) => {
    // The driver lists the devices before it scans, so the fake has to answer both calls. In a
    // scan, args[2] is the path after --output-base.
    programs.put('helper', `if (args[0] === 'list') console.log('[{"deviceId":"one"}]'); else { ${script} }`);
    return outcomeOf(ask('scan-document'));
  };
  await ask('set-scanner-config', { deviceId: 'one', settings: { source: 'feeder', feederMode: 'single' } });
  // Only the dpi is sent: the device, source and feeder mode of the first call must survive, and 0
  // must turn into the default 300.
  await ask('set-scanner-config', { settings: { dpi: 0 } });
  const { pageIds } = await scanning("fs.writeFileSync(args[2], 'page'); console.log(args[2])");
  // The first three arguments are left out because the output path is random.
  expect(programs.calls('helper').at(-1)!.slice(3).join(' ')).toBe(
    '--mode Color --dpi 300 --threshold 128 --source feeder --single --device-id one',
  );
  expect(await scanning("fs.writeFileSync(args[2], 'half'); process.exit(3)")).toBe('scanner_timeout');
  expect(await scanning("console.error('FEEDER_UNAVAILABLE'); process.exit(1)")).toBe(
    'scanner_feeder_unavailable',
  );
  // Only the page of the first scan is left: the half page went with the folder of its own scan.
  expect(readdirSync(join(folder, 'scanned-pages'))).toEqual([`${pageIds[0]}.jpg`]);
  await ask('discard-scanned-pages', { pageIds });
  expect(readdirSync(join(folder, 'scanned-pages'))).toEqual([]);
});

test('a recognition needs its agreement, proposes the patient, and tells its failures apart', async () => {
  const practice = testPractice();
  const { ask, db } = practice;
  db.run`INSERT INTO patients (title, surname, name, address, matricule) VALUES ('', 'Reding', 'Zoé', '', 1893120105732)`;
  const parts = [{ name: 'letter.pdf', bytes: await pdfFromTextPages([['Lettre']]) }] as const;
  const fileId = await storeDocument(practice, { source: 'scan', parts });
  const recognize = () => outcomeOf(ask('recognize-file', { fileId }));
  const answer = { body: 'Cher confrère', cleanedText: '', matricule: '1893 12 01 057 32' };
  // The service allows one recognition. The first attempt below doesn't use it up, since a missing
  // agreement is refused before the service is called.
  await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend({ ocr: { answer, perDoctor: 1 } }));
  expect(await recognize()).toBe('ocr_agreement');

  db.run`UPDATE user_agreement SET accepted_at = datetime('now') WHERE type = 'ocr'`;
  // The cleaned text is empty, so the body is used. The missing title becomes an empty string and
  // the missing conclusion null.
  expect(await recognize()).toMatchObject({
    text: 'Cher confrère',
    title: '',
    conclusion: null,
    patientId: 1,
  });
  expect(await recognize()).toBe('ocr_daily_limit');
  // Strangers who were born on one day share such a number.
  db.run`UPDATE patients SET matricule = 1979110299999`;
  await testStandIn(
    'VUZO_ONLINE_BACKEND',
    onlineBackend({ ocr: { answer: { ...answer, matricule: '1979110299999' } } }),
  );
  expect(await recognize()).toMatchObject({ matricule: '1979110299999', patientId: null });
  for (const [response, code] of [
    [{ status: 429, body: '{"error":"ocr_network_limit"}' }, 'ocr_network_limit'],
    [{ status: 429, body: '{"error":"other"}' }, 'ocr_failed'],
    [{ body: '<html>' }, 'ocr_failed'],
    [{ cut: true }, 'ocr_unreachable'],
  ] as const) {
    await testStandIn('VUZO_ONLINE_BACKEND', () => response);
    expect(await recognize()).toBe(code);
  }
  // "AAAA" decodes to three zero bytes, which are no image.
  expect(await outcomeOf(ask('recognize-scanned-pages', { base64Images: ['AAAA'] }))).toBe(
    'scan_page_unreadable',
  );
});

test('a PNG becomes a page, but for one that is cut or claims more points than any scan has', async () => {
  const background = { r: 0, g: 90, b: 90, alpha: 0.5 };
  const png = await sharp({ create: { width: 40, height: 30, channels: 4, background } })
    .png()
    .toBuffer();
  // Buffer.from copies the bytes, so the intact PNG can still be used below.
  const huge = Buffer.from(png);
  // A PNG holds its width at byte 16 and its height at byte 20. 60,000 × 60,000 makes 3.6 billion
  // points, far above the limit of 100 million.
  huge.writeUInt32BE(60_000, 16);
  huge.writeUInt32BE(60_000, 20);
  // The checksum covers bytes 12 to 28. Renewing it keeps the header valid, so that the claimed
  // size is all that is wrong.
  huge.writeUInt32BE(crc32(huge.subarray(12, 29)), 29);
  expect(await buildScannedPagesPdf([png])).toBeInstanceOf(Uint8Array);
  // Twenty bytes end before the height, so reading the header fails. Sixty hold the whole header
  // but not the rest of the image.
  for (const image of [huge, png.subarray(0, 20), png.subarray(0, 60)])
    expect(await outcomeOf(buildScannedPagesPdf([image]))).toBe('scan_page_unreadable');
});

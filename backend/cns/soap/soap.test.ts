import { spawnSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { errorService } from '#stand-ins/maker.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { callService } from '../../network/services.ts';
import { flushExchangeLog } from '../exchange/exchange-log.ts';
import { act, commandOf, soapPractice } from '../testing.ts';

test('xmlsec1 accepts each envelope, and neither it nor the stand-in accepts a changed one', async () => {
  const { ask, soap, keys, folder } = await soapPractice();
  // The accented letter, the markup characters and the carriage return are there because escaping
  // or normalising them wrongly would break the signature.
  await ask('write-direct-payment', await commandOf(ask, 'soap-v2', [act('É<&>"\r')]));
  const cert = new X509Certificate(Buffer.from(keys.cert, 'base64')).toString();
  writeFileSync(join(folder, 'c.pem'), cert);
  // xmlsec1 can't know which attributes are ids without a schema, so each signed element is named
  // with its own; the assertion spells it `ID`, the others `Id`.
  const ids =
    '--id-attr:Id Body --id-attr:Id Timestamp --id-attr:Id BinarySecurityToken --id-attr:ID Assertion';
  const verify = (input: string) =>
    spawnSync('xmlsec1', `--verify --pubkey-cert-pem c.pem ${ids} -`.split(' '), { cwd: folder, input })
      .status;
  const envelopes = [...soap.ehealth.requests, ...soap.mySecu.requests].map(({ body }) => `${body}`);
  // Preparing the command and writing the payment are one exchange each, with three requests: two
  // go to eHealth and four to mySecu.
  expect(envelopes.map(verify)).toEqual([0, 0, 0, 0, 0, 0]);

  // The last request is the business envelope, where changing one value must break the digest of
  // the signed body.
  const body = envelopes.at(-1)!.replace('>true<', '>false<');
  expect(verify(body)).toBe(1);
  const tls = { key: keys.privateKey, cert, ca: soap.settings.VUZO_MYSECU_CA };
  const answer = await callService('mySecu', {
    path: '/ws/soap/espinst/syncexchange',
    body,
    tls,
    ifLost: 'tell',
  });
  expect(`${answer.body}`).toContain('FailedCheck');
});

test('nothing goes to a service of another authority, or with an expired certificate', async () => {
  const { ask, soap } = await soapPractice();
  const failure = (pidFailure: object) => ({
    detail: { pidFailure: { ...pidFailure, outcomeUnknown: false } },
  });
  // eHealth still answers, but the trust service now presents a certificate of another authority,
  // so the failure belongs to the stage 'mysecu'.
  vi.stubEnv('VUZO_MYSECU_CA', serverCertificate().ca);
  await expect(commandOf(ask)).rejects.toMatchObject(failure({ stage: 'mysecu' }));
  vi.setSystemTime('2099-01-01');
  await expect(commandOf(ask).finally(vi.useRealTimers)).rejects.toMatchObject(
    failure({ kind: 'certificate-expired' }),
  );
  // The one login is from the first attempt; the expired certificate stopped the second before any
  // request.
  expect([soap.ehealth.requests.length, soap.mySecu.requests.length]).toEqual([1, 0]);
});

test('the log holds no token, and its report no patient', async () => {
  const { ask, soap, folder } = await soapPractice();
  const reports = await testStandIn('VUZO_ERROR_SERVICE', errorService);
  vi.stubEnv('IS_TEST', '');
  // Nothing has been exchanged yet, so there is nothing to report.
  expect(await ask('report-last-pid-request-response')).toEqual({ sent: false });
  await commandOf(ask);
  await flushExchangeLog();
  const logs = readdirSync(join(folder, 'zuv-logs'))
    .map((name) => readFileSync(join(folder, 'zuv-logs', name)))
    .join();
  // The second request to mySecu is the business one, whose header carries the token.
  const [, token] = /bst"[^>]*>([^<]+)/.exec(`${soap.mySecu.requests[1]!.body}`)!;
  // Shows that the exchange was logged at all; without it, the checks for absent secrets would
  // pass on empty logs.
  expect(logs).toContain('1985031512345');
  for (const secret of [token!, 'NameID']) expect(logs).not.toContain(secret);

  expect(await ask('report-last-pid-request-response')).toEqual({ sent: true });
  const report = reports.requests.map(({ body }) => body).join();
  // The report keeps the element and replaces its content, so its structure can still be read.
  expect(report).toContain('<cns:matricule>private data</cns:matricule>');
  expect(report).not.toMatch(/1985031512345|SignatureValue/);
});

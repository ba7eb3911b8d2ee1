import { X509Certificate } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { directPayments, paymentModels } from '#stand-ins/cns/direct-payments.ts';
import { startSoapStandIns } from '#stand-ins/cns/soap.ts';
import { compare, timed } from '../../tools/compare.ts';
import { fillPractice } from '../billing/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { removeDataFolder, testDatabase, testMigrationContext } from '../db/testing.ts';
import { newKeys } from '../demo/new-keys.ts';
import { saveMachineKeys } from '../doctors/keys.ts';
import { callService } from '../network/services.ts';
import { simulateInvoice } from './direct-payment/simulate.ts';
import { flushExchangeLog } from './exchange/exchange-log.ts';

/** A simulation of three acts, against posting its three signed envelopes as they are, over kept connections. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'cns-bench-'));
  setUserDataFolder(folder);
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const soap = await startSoapStandIns(paymentModels(directPayments()));
  Object.assign(process.env, soap.settings);
  try {
    const owner = { doctor: DoctorCode.from('10000001'), db: fillPractice(testDatabase()) };
    const keys = await newKeys('Anna', 'Weber');
    saveMachineKeys(owner.db, keys);
    owner.db.run`UPDATE doctors SET health_id = '1'`;
    const codesCNS = ['C1', 'V1', 'K1'].map((code) => ({ ...blankCodeLine('1'), code, tarif: '50,00' }));
    const simulate = () =>
      simulateInvoice(owner, { variant: 'soap-v2', patientId: 1, codesCNS, codesNotCNS: [] });

    await simulate();
    // The key store holds the certificate in base64, while TLS takes the PEM text that `toString`
    // gives.
    const cert = new X509Certificate(Buffer.from(keys.cert, 'base64')).toString();
    const tls = { key: keys.privateKey, cert, ca: soap.settings.VUZO_MYSECU_CA };
    // Copied into a new array, so that requests from the timed runs don't lengthen the replay.
    const recorded = [...soap.ehealth.requests, ...soap.mySecu.requests];
    const replay = async () => {
      for (const { url, body } of recorded) {
        const { ok } = await callService('mySecu', { path: url.href, body, tls, ifLost: 'read' });
        // A quick refusal would otherwise be timed as if it were a full exchange.
        if (!ok) throw new Error(`${url.pathname} refused the recorded request`);
      }
    };
    return [
      await compare(
        'cns-simulation',
        () => timed(simulate),
        () => timed(replay),
        61,
      ),
    ];
  } finally {
    // The folder is removed only once the servers are closed and the log is flushed.
    await Promise.all([soap.close(), flushExchangeLog()]);
    await removeDataFolder(folder);
  }
}

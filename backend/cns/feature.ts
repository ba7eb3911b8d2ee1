/*
 * Defines the CNS part of the back end as one feature: the operations a window can call, the hooks
 * that run before or after changes to invoices and patients, the work at start and stop, and three
 * scheduled jobs. The table `cns_sends` ties much of it together, since sends are kept there and
 * an unfinished memoire vetoes changes to its invoice. The two module declarations at the end add
 * the change event and the refusal codes to the core's types by interface merging, and have no
 * effect at run time.
 */
import { onHook } from '../core/data/hooks.ts';
import { sql } from '../core/database.ts';
import { defineFeature } from '../core/feature.ts';
import { operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { patientTables } from '../patients/patients.ts';
import { checkCertificates } from '../prescriptions/prescriptions.ts';
import { directPaymentOperations } from './direct-payment/operations.ts';
import {
  refuseDeletionDuringPayment,
  refuseDuringConversion,
  refuseDuringPayment,
  resumeDirectPayments,
} from './direct-payment/write.ts';
import { settleInterruptedSends } from './documents/certificate-send.ts';
import { documentOperations } from './documents/operations.ts';
import { seedEconnector } from './econnector/demo.ts';
import { keepSignedIn, stopRuntimes, watchRuntimes } from './econnector/deployment.ts';
import { econnectorOperations } from './econnector/operations.ts';
import { exchangeLogFolder, flushExchangeLog, pruneExchangeLog } from './exchange/exchange-log.ts';
import { refuseOpenDeposits } from './exchange/stored-sends.ts';
import { clientCertificate } from './p12/client-certificate.ts';
import { p12Operations } from './p12/operations.ts';

/**
 * The condition on `cns_sends` below, state other than 'complete', is the one that `listOpenSends`
 * and `refuseOpenDeposits` use too, so a new meaning of "open" has to be made in all of them. The
 * jobs' times are cron fields: 12:30 each day, every minute, and every five minutes.
 */
export const cns = defineFeature({
  operations: {
    ...directPaymentOperations,
    ...p12Operations,
    ...econnectorOperations,
    ...documentOperations,
    'open-cns-log-folder': operation('desktop', {
      needs: 'settings.access',
      run: async () => desktop().shell.openPath(await exchangeLogFolder()),
    }),
  },
  hooks: [
    onHook('invoices-changing', refuseOpenDeposits),
    onHook('invoices-changing', refuseDuringConversion),
    onHook('invoice-adding', refuseDuringPayment),
    onHook('patient-changed', refuseDeletionDuringPayment),
  ],
  start() {
    // This is called first, and only the promise of `resumeDirectPayments` goes back to the
    // caller.
    settleInterruptedSends();
    return resumeDirectPayments();
  },
  // The log is flushed last, so that lines written while the runtimes stop still reach it.
  stop: () => stopRuntimes().then(flushExchangeLog),
  jobs: [
    { name: 'cns-exchange-log', when: '30 12 * * *', run: pruneExchangeLog },
    { name: 'econnector-watchdog', when: '* * * * *', run: watchRuntimes },
    { name: 'econnector-keepalive', when: '*/5 * * * *', run: keepSignedIn },
  ],
  extensions: [
    checkCertificates.add(clientCertificate),
    patientTables.add({
      table: 'cns_sends',
      category: 'other',
      title: 'Envoi CNS à vérifier',
      where: sql`state <> 'complete'`,
    }),
    ...leaveOut('traffic', 'cns_sends'),
  ],
  demo: { step: 'cns', weight: 1, seed: seedEconnector },
  changes: ['cns-sends'],
});

/**
 * The event carries no data: `storedSend` announces it after a write and after a deletion alike,
 * so a listener has to read the table again to learn what changed.
 */
declare module '../core/events.ts' {
  interface Changes {
    /** A payment or a memoire moved to another send state. */
    'cns-sends': undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    cnsSends:
      | 'cns_send_running'
      | 'cns_send_settled'
      | 'cns_send_accepted'
      | 'cns_sent_already'
      | 'cns_deposit_open';
    directPayment:
      | 'cns_failed'
      | 'cns_key_missing'
      | 'cns_health_id_missing'
      | 'cns_matricule_mismatch'
      | 'direct_payment_made'
      | 'direct_payment_open';
    /**
     * `validUntil` in p12-store.ts builds the first two codes from the kind of certificate, 'auth'
     * or 'sign', so the codes and the kinds have to be renamed together.
     */
    p12: 'p12_auth_password' | 'p12_sign_password' | 'p12_not_readable_here';
  }
}

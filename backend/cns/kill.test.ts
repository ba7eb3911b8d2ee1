import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { depositedDocuments, documentModels } from '#stand-ins/cns/documents.ts';
import { buildProcess, startBackEnd } from '../app/testing-build.ts';
import { invoiceOf } from '../billing/testing.ts';
import { desktop } from '../core/processes/desktop.ts';
import { resumeDirectPayments } from './direct-payment/write.ts';
import { commandOf, soapPractice } from './testing.ts';

const RUNS = Number(process.env.VUZO_KILL_RUNS ?? 5);
const TIMEOUT_MS = 60_000 + RUNS * 5000;

/** Returns a function that sends a call twice to a back end of its own, and kills it in the middle. */
async function killer({ folder, soap }: Awaited<ReturnType<typeof soapPractice>>) {
  const program = await buildProcess();
  return async (run: number, name: string, input: object) => {
    const backEnd = await startBackEnd(program, folder);
    const exit = once(backEnd, 'exit');
    if (run % 4 === 1) soap.next('cut');
    const before = soap.mySecu.requests.length;
    backEnd.stdin.write(`${JSON.stringify([run, name, input])}\n`.repeat(2));
    // What matters happens within milliseconds of the token's issue or of the exchange, so the kills aim there.
    const requests = run % 3 ? 2 : 1;
    while (soap.mySecu.requests.length < before + requests && backEnd.exitCode === null) await wait(1);
    await wait(Math.random() * (requests === 1 ? 30 : 15));
    backEnd.kill('SIGKILL');
    await exit;
    // A request that had left may still be on its way.
    await wait(50);
  };
}

test(
  'killed or cut off at any moment, a payment is made once and ends as one invoice',
  async () => {
    const practice = await soapPractice();
    const { ask, db, payments } = practice;
    const killDuring = await killer(practice);
    const seen: Record<string, number> = {};

    for (let run = 0; run < RUNS; run++) {
      const command = await commandOf(ask);
      const { requestKey } = command.invoice;
      const isPaid = () => payments.includes(command.validation.idReponseSimulation);
      await killDuring(run, 'write-direct-payment', command);

      const left = db.value<string>`SELECT state FROM cns_sends WHERE subject = ${requestKey}` ?? 'none';
      const outcome = `${left}, ${isPaid() ? 'paid' : 'not paid'}`;
      seen[outcome] = (seen[outcome] ?? 0) + 1;
      await resumeDirectPayments();
      // The window sends its command again, and the user settles what the alerts list.
      while ((await ask('write-direct-payment', command)).kind !== 'saved') {
        expect(await ask('get-open-direct-payments')).toMatchObject([{ requestKey }]);
        await ask('settle-direct-payment', { requestKey, received: isPaid() });
      }
    }

    console.log('States left by the kills:', seen);
    const invoiced = db.all<{ id: string }>`
    SELECT data ->> '$.totalResult.identifiantReponseSimulation' AS id FROM invoices ORDER BY invoices.id`;
    expect(new Set(payments).size).toBe(RUNS);
    expect(invoiced.map(({ id }) => id)).toEqual(payments);
  },
  TIMEOUT_MS,
);

test(
  'killed or cut off at any moment, a memoire is deposited once and its invoice knows it',
  async () => {
    const cns = depositedDocuments();
    const practice = await soapPractice(documentModels(cns));
    const { ask, db } = practice;
    Object.assign(desktop(), { hidden: { pdf: async () => Buffer.from('%PDF-1.4') } });
    const killDuring = await killer(practice);
    const deposited = () =>
      db.all<{ id: string }>`
        SELECT econnector_response ->> '$.identifiantExterneDocument' AS id FROM invoices
        WHERE econnector_response IS NOT NULL ORDER BY invoices.id`.map(({ id }) => id);
    const seen: Record<string, number> = {};

    for (let run = 0; run < RUNS; run++) {
      const { invoiceId } = await ask('add-facture-classique', invoiceOf(['50,00']));
      const deposit = () => ({ invoiceId, identifiantExterneDocument: crypto.randomUUID() });
      await killDuring(run, 'CNS-send-mh', deposit());
      const left =
        db.value<string>`SELECT state FROM cns_sends WHERE subject = ${String(invoiceId)}` ?? 'none';
      seen[left] = (seen[left] ?? 0) + 1;

      // After the restart the user sends it again, which draws a new identifier.
      do {
        await ask('CNS-send-mh', deposit()).catch((error) =>
          expect(error.code).toMatch(/cns_document_unconfirmed|cns_sent_already/),
        );
        if ((await ask('get-open-memoire-sends')).length)
          await ask('econnector-resolve-memoire-send', { invoiceId, received: cns.documents.length > run });
      } while (deposited().length <= run);
    }

    console.log('States left by the kills:', seen);
    expect(deposited()).toEqual(cns.documents.map(({ id }) => id));
  },
  TIMEOUT_MS,
);

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { buildProcess } from '../../app/testing-build.ts';
import { commandOf, soapPractice } from '../testing.ts';
import { resumeDirectPayments } from './write.ts';

const RUNS = Number(process.env.VUZO_KILL_RUNS ?? 6);

test(
  'killed or cut off at any moment, a payment is made once and ends as one invoice',
  async () => {
    const { ask, db, folder, soap, payments } = await soapPractice();
    const program = await buildProcess();
    const seen: Record<string, number> = {};

    for (let run = 0; run < RUNS; run++) {
      const command = await commandOf(ask);
      const { requestKey } = command.invoice;
      const isPaid = () => payments.includes(command.validation.idReponseSimulation);
      const backEnd = spawn(process.execPath, [program, folder, '10000001'], {
        stdio: ['pipe', 'pipe', 'inherit'],
      });
      const exit = once(backEnd, 'exit');
      await once(backEnd.stdout, 'data');
      if (run % 4 === 1) soap.next('cut');
      const before = soap.mySecu.requests.length;
      backEnd.stdin.write(`${JSON.stringify([run, 'write-direct-payment', command])}\n`.repeat(2));
      // What matters happens within milliseconds of the token's issue or of the payment, so the kills aim there.
      const requests = run % 3 ? 2 : 1;
      while (soap.mySecu.requests.length < before + requests && backEnd.exitCode === null) await wait(1);
      await wait(Math.random() * (requests === 1 ? 30 : 15));
      backEnd.kill('SIGKILL');
      await exit;
      // A request that had left may still be on its way.
      await wait(50);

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
  60_000 + RUNS * 5000,
);

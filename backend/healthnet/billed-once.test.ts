import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { blankCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { type MemoState, memoState } from '#shared/healthnet/memo-state.ts';
import { randomFrom } from '#shared/testing-random.ts';
import { Refusal } from '../core/refusal.ts';
import { authorisedCourse } from './testing.ts';
import { exchangePractice } from './testing-exchange.ts';

const RUNS = Number(process.env.VUZO_BILLING_RUNS ?? 2);
const STEPS = Number(process.env.VUZO_BILLING_STEPS ?? 120);
const PATIENTS = 8;

test.each(Array.from({ length: RUNS }, (_, run) => run + 1))(
  'whatever is billed, changed, refused or cut off, each session is billed once and the memos show what was paid (run %i)',
  async (run) => {
    const random = randomFrom(run);
    const pays = ({ net }: { net: number }) => (random(10) < 7 ? net : random(net));
    const practice = await exchangePractice(
      {
        ...{ pays, takesAway: run % 2 === 0 },
        answers: () => (['later', 'never'] as const)[random(6)] ?? 'now',
        refuses: () => !random(10) && 'illisible',
      },
      { facFilesPerMonth: 1000 },
    );
    const { ask, db, cns, server } = practice;
    const courseIds: number[] = [];
    for (let patientId = 1; patientId <= PATIENTS; patientId++) {
      db.run`INSERT OR IGNORE INTO patients (id, title, name, surname, matricule, address)
        VALUES (${patientId}, '', 'Jos', 'Thill', ${1962110750000 + patientId}, '')`;
      courseIds.push((await authorisedCourse(practice, patientId, daysAgo(26))).id);
    }

    const one = <Item>(list: readonly Item[]): Item => list[random(list.length)] ?? nothing();
    const some = <Item>(list: readonly Item[]): Item[] => list.filter(() => random(10) < 7);
    const all = () => ask('get-healthnet-overview');
    const session = () => one(db.all<{ id: number; patient_id: number }>`SELECT * FROM cns_sessions`);
    const memo = async () => one((await all()).memos);
    const memosThat = async (isMeant: (now: MemoState) => boolean) => {
      const { memos, files } = await all();
      const fileOf = ({ fileId }: (typeof memos)[number]) => files.find(({ id }) => id === fileId);
      return memos
        .map((each) => ({ ...each, now: memoState(each, fileOf(each)) }))
        .filter(({ now }) => isMeant(now));
    };
    const invoiceIds: number[] = [];
    const visit = (index: number) =>
      ask('insert-consultation-data', {
        patientId: index + 1,
        data: { 1: 'Bilan' },
        createdAt: `${daysAgo(random(3))} 10:00:00`,
        cnsOrdonnanceId: courseIds[index]!,
      });
    const steps: Record<string, () => unknown> = {
      hold: () => {
        const ordonnanceId = one(courseIds);
        const last = db.value<string | null>`SELECT max(session_date) FROM cns_sessions
          WHERE ordonnance_id = ${ordonnanceId} AND deleted_at IS NULL`;
        return ask('add-healthnet-session', {
          ordonnanceId,
          date: addDays(last ?? daysAgo(26), 1 + random(4)),
        });
      },
      visit: () => visit(random(PATIENTS)),
      deleteVisit: () =>
        ask('delete-consultation-data', {
          id: one(db.all<{ id: number }>`SELECT id FROM consultation_data WHERE deleted_at IS NULL`).id,
        }),
      deleteSession: () => ask('delete-healthnet-session', { id: session().id }),
      moveSession: () => ask('update-healthnet-session', { id: session().id, date: daysAgo(random(25)) }),
      bill: async () => {
        const { id, sessions } = one((await all()).ordonnances);
        const free = sessions.filter((each) => !each.memoId && !each.privateInvoiceId);
        const sessionIds = free.map((each) => each.id);
        await ask('create-healthnet-memo', { ordonnanceId: id, sessionIds, mode: random(7) ? 'TP' : 'PD' });
      },
      invoice: async () => {
        const { patient_id: patientId } = session();
        const held = db.all<{ id: number; acte: string; session_date: string }>`
          SELECT * FROM cns_sessions WHERE patient_id = ${patientId} AND deleted_at IS NULL AND private_invoice_id IS NULL`;
        const chosen = [...new Set([one(held), ...some(held).slice(0, 2)])];
        const lines = chosen.map(({ acte, session_date }) => lineOf(acte, session_date));
        const invoice = {
          ...{ patient_id: patientId, data: writeClassicData(lines), totalAmount: totalOf(lines) },
          ...{ sources: chosen.map(({ id }) => ({ kind: 'healthnetSession', id })) },
          requestKey: `${invoiceIds.length}`,
        };
        invoiceIds.push((await ask('add-facture-classique', invoice)).invoiceId);
      },
      correctInvoice: async () => {
        const invoiceId = one(invoiceIds);
        const before = db.value<string>`SELECT data FROM invoices WHERE id = ${invoiceId}`!;
        const codes = some(readInvoiceData(before)!.lines);
        await ask('update-invoice-codes', { invoiceId, codes, before });
      },
      deleteInvoice: () => ask('mark-invoices-as-deleted', { ids: [one(invoiceIds)] }),
      restoreInvoices: () => ask('remove-deleted-at-from-invoices', { ids: some(invoiceIds) }),
      editMemo: async () => {
        const { id, lines } = await memo();
        await ask('edit-healthnet-memo', { id, keepLineIds: some(lines).map((line) => line.id) });
      },
      deleteMemo: async () => ask('delete-healthnet-memo', { id: (await memo()).id }),
      fileAway: async () => ask('class-healthnet-memo', { id: (await memo()).id, classed: !random(5) }),
      billAgain: async () => {
        const found = one(await memosThat(({ state }) => state === 'contested'));
        const lines = found.now.contested.map(({ id, date, code }) => ({ lineId: id, date, code }));
        if (random(4)) await ask('rebill-healthnet-memo', { id: found.id, lines });
        else await ask('bill-healthnet-patient', { id: found.id, decisionDate: localDay() });
      },
      send: async () => {
        if (!random(10)) server.next({ kind: 'refuse' });
        else if (!random(4)) server.next({ kind: 'cut', afterBytes: random(2) ? random(3000) : undefined });
        await ask('send-healthnet-billing');
      },
      exchange: () => ask('run-healthnet-exchange'),
      answer: () => cns.answerAll(),
      settle: async () => {
        for (const { id, name, upload } of (await all()).files) {
          const received = cns.hasRead(name) || readdirSync(cns.folder).includes(name);
          if (upload === 'unknown') await ask('settle-healthnet-billing', { id, received });
        }
      },
      /** The CNS has lost a memo of a file that it has answered, and says so. */
      release: async () => {
        const silent = await memosThat(({ isPassedOver }) => isPassedOver);
        const lost = silent.filter(({ number }) => cns.lost.has(String(number)));
        await ask('release-healthnet-memo', { id: one(lost).id });
      },
      /** The CNS can't read a file, and says so outside the exchange. */
      reject: async () => {
        const { files } = await all();
        const { id, name } = one(files.filter((file) => file.state === 'sent' && !cns.hasRead(file.name)));
        rmSync(join(cns.folder, name), { force: true });
        await ask('reject-healthnet-billing', { id });
      },
    };
    const often = [
      'hold',
      'hold',
      'hold',
      'hold',
      'bill',
      'bill',
      'bill',
      'send',
      'send',
      'answer',
      'exchange',
    ];
    const names = [...Object.keys(steps), ...often, 'answer', 'exchange', 'settle'];
    const taken: string[] = [];
    for (let step = 0; step < STEPS; step++) {
      const name = one(names);
      taken.push(name);
      try {
        await steps[name]!();
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        taken.push(error.code);
      }
      expect([cns.problems, billedTwice()], taken.join(' ')).toEqual([[], []]);
    }
    for (let turn = 0; turn < 5; turn++) {
      await steps.settle!();
      await steps.exchange!();
      cns.answerAll();
    }
    const { memos } = await all();
    const answered = memos.flatMap(({ lines }) => lines).filter(({ paid }) => paid !== null);
    const booked = answered.map(({ reference, paid }) => [reference, Math.round(paid! * 100)] as const);
    expect(new Map(booked), taken.join(' ')).toEqual(cns.paid);

    function billedTwice() {
      return db.all`
        SELECT session_id FROM (
          SELECT session_id FROM cns_memo_lines JOIN cns_memos ON cns_memos.id = memo_id
            WHERE deleted_at IS NULL AND session_id IS NOT NULL
          UNION ALL SELECT source_id FROM invoice_sources JOIN invoices ON invoices.id = invoice_id
            WHERE kind = 'healthnetSession' AND deleted_at IS NULL)
        GROUP BY session_id HAVING count(*) > 1`;
    }
  },
  60_000 + STEPS * 1000,
);

const lineOf = (code: string, dateOfService: string) => ({
  ...blankCodeLine('1'),
  ...{ code, dateOfService, tarif: '50,00' },
});

const daysAgo = (days: number) => addDays(localDay(), -days);

/** Ends a step for which there is nothing yet. */
const nothing = (): never => {
  throw new Refusal('healthnet:notFound');
};

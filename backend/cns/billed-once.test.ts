import { expect, test } from 'vitest';
import { chartBuckets } from '#shared/billing/accounts/dashboard.ts';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { linesFrom, sourcesOf } from '#shared/billing/line-sources.ts';
import { localDay } from '#shared/dates.ts';
import { cents } from '#shared/money.ts';
import { randomFrom } from '#shared/testing-random.ts';
import type { Ask } from '../app/testing.ts';
import { Refusal } from '../core/refusal.ts';
import { act, commandOf, soapPractice } from './testing.ts';

const RUNS = Number(process.env.VUZO_BILLING_RUNS ?? 20);
const STEPS = 20;

/** What a workstation remembers of a patient, as the invoice steps do. */
interface Workstation {
  draft: CnsCodeLine[];
  /** Asked for without an answer. */
  lost: { requestKey: string; lines: CnsCodeLine[] }[];
}

test(
  'whoever bills a patient, in whichever way and whatever gets lost, each act is on one invoice or waits for one',
  async () => {
    const { ask, db, soap, payments } = await soapPractice();
    const seen: Record<string, number> = {};
    for (let run = 1; run <= RUNS; run++) {
      const random = randomFrom(run);
      const patientId = db.run`
        INSERT INTO patients (title, surname, name, matricule, address, insurance)
        VALUES ('', 'Run', ${String(run)}, ${1985031500000 + run}, '', 'CNS')`.id;
      const here = { ask, patientId, random, soap };
      const workstations: Workstation[] = [1, 2].map(() => ({ draft: [], lost: [] }));
      const performed: string[] = [];
      const perform = () => {
        performed.push(`R${run}N${performed.length}`);
        return act(performed.at(-1), `${10 + random(50)},${10 + random(90)}`);
      };
      const steps: Record<string, (at: Workstation) => unknown> = {
        type: (at) => {
          at.draft = [...at.draft, perform()];
        },
        open: async (at) => {
          const previews = await ask('get-invoice-previews-by-patient', { patientId });
          const chosen = previews[random(previews.length || 1)];
          if (chosen)
            at.draft = joined(at.draft, linesFrom({ kind: 'preview', ...chosen }, linesOf(chosen.data)));
        },
        prepare: async (at) => {
          // The record and the queue store acts that were just chosen, or those of an estimate.
          const [estimate] = await ask('queue-patient-estimations', { patientId });
          const codesCNS =
            estimate && !at.draft.length && random(2)
              ? linesFrom({ kind: 'estimate', ...estimate }, linesOf(estimate.data))
              : [perform()];
          await ask('add-invoice-preview', { patientId, codesCNS, totalAmount: totalOf(codesCNS) });
        },
        estimate: () => ask('add-estimation', { patientId, codesCNS: [perform(), perform()] }),
        remove: (at) => {
          // The acts stay in their source.
          const [source] = sourcesOf(at.draft);
          if (source)
            at.draft = at.draft.filter((line) => !sourcesOf([line]).some(({ id }) => id === source.id));
        },
        classic: (at) => billClassically(here, at),
        direct: (at) => payDirectly(here, at),
        settle: () => settleAll(ask, payments),
      };
      const names = [...Object.keys(steps), 'open', 'open', 'prepare', 'classic', 'direct', 'direct'];
      const taken: string[] = [];
      for (let step = 0; step < STEPS; step++) {
        const name = names[random(names.length)]!;
        const at = workstations[random(2)]!;
        taken.push(`${workstations.indexOf(at)} ${name}`);
        try {
          await steps[name]!(at);
          seen[name] = (seen[name] ?? 0) + 1;
        } catch (error) {
          if (!(error instanceof Refusal)) throw error;
          seen[error.code] = (seen[error.code] ?? 0) + 1;
          taken.push(error.code);
          // The notice says that these acts were billed elsewhere.
          if (error.code === 'source_gone') {
            at.draft = at.draft.filter(
              ({ sources }) => !sources?.some(({ kind, id }) => `${kind} ${id}` === error.detail.source),
            );
          }
        }
      }
      await settleAll(ask, payments);
      for (const at of workstations) await removeBilled(ask, at);

      const billed = db.all<{
        data: string;
      }>`SELECT data FROM invoices WHERE patient_id = ${patientId} AND deleted_at IS NULL`.flatMap(
        ({ data }) => codesOf(data),
      );
      const offered = db.all<{ data: string }>`
          SELECT data FROM invoices_preview WHERE patient_id = ${patientId}
          UNION ALL SELECT data FROM dent_estimations WHERE patient_id = ${patientId} AND converted_to_invoice_id IS NULL`.flatMap(
        ({ data }) => codesOf(data),
      );
      const typed = workstations
        .flatMap(({ draft }) => draft.filter((line) => !line.sources))
        .map(({ code }) => code);
      const waiting = new Set([...offered, ...typed]);
      expect([...billed, ...waiting].sort(), `run ${run}: ${taken.join(', ')}`).toEqual(performed.sort());
    }
    console.log('Steps and refusals:', seen);

    db.run`UPDATE invoices SET mail_at = created_at WHERE is_pid = 0 AND paid_by_patient_at IS NULL`;
    const { total, due } = await ask('get-invoices');
    const period = { from: '2020-01-01', to: localDay() };
    const [report] = await ask('get-report-totals', period);
    const csv = await ask('get-report-csv', period);
    const cells = csv!
      .trim()
      .split('\n')
      .slice(1)
      .map((row) => row.slice(1, -1).split('";"'));
    const sumOf = (column: number) => cells.reduce((sum, row) => sum + cents(row[column]!), 0);
    const { days } = await ask('get-billing-dashboard');
    const charted = (kind: 'payments' | 'invoices') =>
      chartBuckets(days, kind, 'year', localDay()).reduce((sum, { amount }) => sum + amount, 0);
    expect({
      report: [report!.paid.sum, report!.printed.sum],
      csv: [sumOf(8) + sumOf(11), sumOf(9)],
      dashboard: [charted('payments'), charted('invoices') - charted('payments')],
    }).toEqual({ report: [total - due, due], csv: [total - due, due], dashboard: [total - due, due] });
  },
  60_000 + RUNS * 3000,
);

interface Here {
  ask: Ask;
  patientId: number;
  random(below: number): number;
  soap: Awaited<ReturnType<typeof soapPractice>>['soap'];
}

async function billClassically({ ask, patientId, random }: Here, at: Workstation) {
  await removeBilled(ask, at);
  if (!at.draft.length) return;
  const lines = at.draft;
  const requestKey = crypto.randomUUID();
  const mishap = ['none', 'none', 'request', 'answer'][random(4)];
  if (mishap === 'request') return void at.lost.push({ requestKey, lines });
  await ask('add-facture-classique', {
    ...{ patient_id: patientId, data: writeClassicData(lines), totalAmount: totalOf(lines) },
    ...{ sources: sourcesOf(lines), requestKey },
  });
  if (mishap === 'answer') at.lost.push({ requestKey, lines });
  else at.draft = [];
}

async function payDirectly({ ask, patientId, random, soap }: Here, at: Workstation) {
  await removeBilled(ask, at);
  if (!at.draft.length) return;
  const lines = at.draft;
  const command = { ...(await commandOf(ask, 'soap-v2', lines, patientId)), sources: sourcesOf(lines) };
  if (!random(3)) soap.next('cut');
  else if (!random(5)) soap.next({ fault: 'SERVICE_UNAVAILABLE' });
  at.lost.push({ requestKey: command.invoice.requestKey, lines });
  const { kind } = await ask('write-direct-payment', command);
  if (kind === 'saved') at.draft = [];
}

/** What the invoice steps do first: acts whose invoice exists by now leave the draft. */
async function removeBilled(ask: Ask, at: Workstation) {
  for (const { requestKey, lines } of at.lost) {
    if (await ask('find-invoice-write', { requestKey }))
      at.draft = at.draft.filter(({ uuid }) => !lines.some((line) => line.uuid === uuid));
  }
}

async function settleAll(ask: Ask, payments: string[]) {
  for (const { requestKey, simulationId } of await ask('get-open-direct-payments'))
    await ask('settle-direct-payment', { requestKey, received: payments.includes(simulationId) });
}

const linesOf = (data: string) => readInvoiceData(data)!.lines;
const codesOf = (data: string) =>
  linesOf(data)
    .filter(({ tarif }) => cents(tarif))
    .map(({ code }) => code);
const joined = (draft: CnsCodeLine[], opened: CnsCodeLine[]) => [
  ...draft.filter(({ uuid }) => !opened.some((line) => line.uuid === uuid)),
  ...opened,
];

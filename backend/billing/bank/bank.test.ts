import { beforeAll, expect, test } from 'vitest';
import type { ReconciliationCandidate } from '#shared/billing/bank/matching.ts';
import type { InvoiceNumberFormat } from '#shared/billing/invoices/invoice-number.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { addDoctor, openInstallation, type TestDoctor } from '../../app/testing.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import { sql } from '../../core/database.ts';
import { seedDemo as seedPatients } from '../../patients/demo/demo.ts';
import { demoBilling } from '../demo/invoices.ts';
import { changeBillingSettings } from '../settings.ts';
import { candidatesAmong, matchStatement } from './candidates.ts';

const TRANSFERS = 300;
let here: TestDoctor;

/** A year of the demo's invoices, of which some wait for a transfer. */
beforeAll(() => {
  const { close } = openInstallation();
  here = addDoctor();
  const people = { name: '', password: '' };
  const practice = { doctors: [here, addDoctor('30000003')] as const };
  for (const _ of seedPatients({
    ...practice,
    dietitian: addDoctor('30000004'),
    people: { doctor: people, colleague: people, secretary: people },
  }));
  here.db.transaction(() => {
    const bill = demoBilling(here, 0);
    for (let age = 365; age >= 0; age--) bill(addDays(localDay(), -age));
  });
  here.db.run`UPDATE doctors SET health_id = '9876543210'`;
  here.db.run`UPDATE invoices SET paid_by_patient_at = NULL, paid_by_patient_at_2 = NULL
    WHERE id IN (SELECT id FROM invoices WHERE is_pid = 0 AND cns_amount = 0 ORDER BY id * 7919 % 1009 LIMIT ${TRANSFERS})`;
  return close;
}, 60_000);

type Message = (invoice: ReconciliationCandidate, dice: Dice) => string;
const day = ({ createdAt }: ReconciliationCandidate) => printedDay(createdAt);
const number = (dice: Dice) => dice.between(1, 200);

const quoting: Message[] = [
  ({ number }) => `Facture ${number}`,
  ({ number }) => number,
  (invoice) => `Rechnung Nr. ${invoice.number} vom ${day(invoice)}`,
  ({ number }, dice) => `Mémoire n° ${number}, ${dice.between(1, 90)}, rue de la Gare`,
  ({ number }, dice) => `Honoraires ${number} tél. 621 ${dice.between(100, 999)} ${dice.between(100, 999)}`,
  ({ matricule, createdAt }) => {
    const [day, month, year] = printedDay(createdAt).split('/');
    return `${matricule} - ${day}${month}${year!.slice(2)}`;
  },
];
const others: Message[] = [
  (_, dice) => `Visite du ${dice.between(1, 31)} decembre`,
  (_, dice) => `Honoraires ${dice.between(1, 31)} décembre`,
  (_, dice) => `note ${dice.between(1, 28)}/${dice.between(1, 12)}`,
  (_, dice) => `rue Basse n° ${number(dice)}`,
  (_, dice) => `${number(dice)}, avenue de la Liberté L-${dice.between(1000, 9999)}`,
  ({ matricule }, dice) => `${matricule} visite ${number(dice)}`,
  (_, dice) => `Tel 26 ${dice.between(10, 99)} ${dice.between(10, 99)} ${dice.between(10, 99)}`,
  (invoice, dice) => `consultation du ${day(invoice)} à ${dice.between(8, 18)} h`,
];

test.each<InvoiceNumberFormat>(['number', 'encrypted-number', 'year-number'])(
  'a year of invoices and %s: no transfer is ticked for another patient’s',
  (format) => {
    const { db } = here;
    changeBillingSettings(here, { invoiceNumberFormat: format });
    db.run`UPDATE invoices SET invoice_number_format = ${format},
    custom_invoice_number = ${format === 'year-number' ? 1 : null} * (substr(created_at, 1, 4) * 100000 + id)`;
    const open = db.all<{ id: number }>`
    SELECT id FROM invoices WHERE is_pid = 0 AND cns_amount = 0 AND paid_by_patient_at IS NULL`;
    const dice = new Dice(7);
    const debts = candidatesAmong(db, sql.list(open.map(({ id }) => id)));
    const transfers = Array.from({ length: TRANSFERS }, (_, turn) => {
      const debt = debts[turn]!;
      const isQuoting = turn % 2 === 0;
      const payer = dice.chance(0.8) ? debt : dice.oneOf(debts);
      return {
        debt,
        isQuoting,
        message: dice.oneOf(isQuoting ? quoting : others)(debt, dice),
        payerName: `${payer.surname.toUpperCase()} ${payer.firstName}`,
        amountCents: debt.amountCents,
      };
    });
    const matches = matchStatement(db, transfers);
    const outcomes = transfers.map((transfer, at) => ({ ...transfer, ...matches[at]! }));
    const ticked = outcomes.filter(
      ({ isCertain, isDuplicate, invoice, amountCents }) =>
        isCertain && !isDuplicate && invoice?.amountCents === amountCents,
    );
    expect(ticked.filter(({ invoice, debt }) => invoice!.matricule !== debt.matricule)).toEqual([]);
    const quoted = outcomes.filter(({ isQuoting }) => isQuoting);
    const right = quoted.filter(({ invoice, debt }) => invoice?.invoiceId === debt.invoiceId);
    expect(right.length / quoted.length).toBeGreaterThanOrEqual(0.95);
  },
);

test('a transfer that was noted by hand pays no second invoice, also before an account has a name', async () => {
  const { db, ask } = here;
  const { id, surname, name, amount } = db.get<{ id: number; surname: string; name: string; amount: number }>`
    SELECT invoices.id, surname, name, total_amount AS amount FROM invoices JOIN patients ON patients.id = patient_id
    WHERE is_pid = 0 AND cns_amount = 0 AND paid_by_patient_at IS NULL
    GROUP BY patient_id HAVING count(*) > 1`!;
  const day = localDay();
  const transfer = { message: 'Consultation', payerName: `${surname} ${name}`, amountCents: amount, day };
  expect(matchStatement(db, [transfer])).toMatchObject([{ matchType: 'name', alreadyPaid: null }]);
  await ask('change-invoice-paid-by-patient-at', { id, time: day, paymentMethod: 'bank' });
  expect(matchStatement(db, [transfer])).toMatchObject([{ invoice: null, alreadyPaid: { invoiceId: id } }]);
});

test('a guardian of many who mistakes a number: his transfer is ticked for nobody else', () => {
  const { db } = here;
  changeBillingSettings(here, { invoiceNumberFormat: 'number' });
  db.run`UPDATE invoices SET invoice_number_format = 'number', custom_invoice_number = NULL`;
  db.run`UPDATE patients SET surname = 'Wiltgen-Oberweis', maiden_name = '', name = 'Marie-Thérèse' WHERE id = 1`;
  db.run`DELETE FROM patient_relations`;
  db.run`INSERT INTO patient_relations (patient_id, related_patient_id, relation_type)
    SELECT id, 1, 'guardian' FROM patients WHERE id > 1`;
  const open = db.all<{ id: number }>`
    SELECT id FROM invoices WHERE is_pid = 0 AND cns_amount = 0 AND paid_by_patient_at IS NULL`;
  const debts = candidatesAmong(db, sql.list(open.map(({ id }) => id)));
  const tickedIfQuoting = (slip: number) => {
    const transfers = debts.map(({ amountCents }, at) => ({
      message: `Facture ${debts[(at + slip) % debts.length]!.number}`,
      payerName: 'WILTGEN-OBERWEIS MARIE-THERESE',
      amountCents,
    }));
    return matchStatement(db, transfers).flatMap(({ isCertain, invoice }, at) =>
      isCertain && invoice!.amountCents === debts[at]!.amountCents ? [[debts[at]!, invoice!]] : [],
    );
  };
  expect(tickedIfQuoting(0).length).toBeGreaterThan(0);
  // His own invoice bears his name in any case.
  const wrong = tickedIfQuoting(1).filter(
    ([debt, ticked]) => ![1, debt!.patientId].includes(ticked!.patientId),
  );
  expect(wrong).toEqual([]);
});

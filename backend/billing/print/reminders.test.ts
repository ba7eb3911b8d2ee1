/*
 * Checks what the printed papers say and how reminders tie in with payments, numbering, templates
 * and search. Most tests create invoices through `ask`, print them and compare the plain words of
 * the page, while dates and addresses that the result depends on are set directly in `db`. Amounts
 * are written as text such as '50,00' in act lines, but as cents in payments, totals and filters.
 */
import { expect, test } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { debtsPaidBy } from '#shared/billing/bank/matching.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import { matchStatement } from '../bank/candidates.ts';
import { findInvoices } from '../history/find-invoices.ts';
import { billingPractice, invoiceOf } from '../testing.ts';

function practice() {
  const here = billingPractice();
  here.db.run`UPDATE patients SET postal_code = '4010', city = 'Esch', country = 'LU' WHERE id = 1`;
  // Reduces a page to its visible text. Style blocks go together with their content, or the CSS
  // would count as words; other tags go alone, so the text inside a script that slipped through
  // would still be seen. Runs of white space shrink to one space, which lets the patterns span
  // lines.
  const words = async (id: number, paper?: InvoicePaper) =>
    (await here.ask('get-printed-invoice', { id, paper })).html
      .replace(/<style.*?<\/style>|<[^>]*>/gs, ' ')
      .replace(/\s+/g, ' ');
  return { ...here, words };
}

test('reminders quote the number that the patient holds, their dates, and what is still owed', async () => {
  const { ask, db, words } = practice();
  await ask('change-billing-settings', { invoiceNumberFormat: 'matricule-date' });
  const { invoiceId: id } = await ask('add-invoice-as-paid-by-patient', {
    ...invoiceOf(['100,00']),
    ...{ v2: false, paidByPatient: 2900, method: 'cash' },
  });
  // Moves the invoice to a known day after it was created, so that the number and the dates in the
  // letters can be predicted.
  db.run`UPDATE invoices SET created_at = '2026-03-05 10:00:00', rappel1_at = '2026-04-07 10:00:00'`;
  // The setting changes after the invoice was made. The letter must still quote
  // 1985031512345-050326, in the format in force when the patient got the invoice.
  await ask('change-billing-settings', { invoiceNumberFormat: 'number' });
  await ask('set-rappel1-text', { value: '<p>Reste {payerAmount}<script>alert(1)</script></p>' });
  const first = await words(id, 'rappel1');
  expect(first).toContain('Mme MULLER Élise rue Haute L-4010 Esch Luxembourg');
  // 100,00 less the 29,00 paid leaves 71,00, and the placeholder in the edited text gets the same
  // sum.
  expect(first).toMatch(/1985031512345-050326 .* 100,00 29,00 71,00 Reste 71,00 /);
  expect(first).not.toMatch(/[{}]|alert/);
  // The second reminder refers to the day of the first, taken from `rappel1_at`.
  expect(await words(id, 'rappel2')).toContain('notre rappel du 07.04.26');
  expect(await words(id, 'tribunal')).toMatch(/Esch-sur-Alzette .* 71,00 € \(soixante et onze euros\)/);
});

test('the request to the court is made against the guardian, at his own court, unless another payer owes the invoice', async () => {
  const { ask, db, words } = practice();
  // Patient 2 becomes the guardian and lives in Diekirch, while patient 1 stays in Esch, so the
  // court shows whose address was used. The payer's address holds a real line break, with his name
  // on the first line.
  db.script(`
    UPDATE patients SET postal_code = '9201', city = 'Diekirch' WHERE id = 2;
    INSERT INTO patient_relations (patient_id, related_patient_id, relation_type) VALUES (1, 2, 'guardian');
    UPDATE other_payers SET address = 'Assurance\n1234 rue de Metz' WHERE id = 2`);
  const { invoiceId: id } = await ask('add-facture-classique', invoiceOf(['50,00']));
  const ofGuardian = /Diekirch Demande .* contre : THILL Jos rue Basse .* \(patient : Muller Élise\), impayé/;
  expect(await words(id, 'tribunal')).toMatch(ofGuardian);
  // Once another payer owes the invoice, the request names him and not the guardian, and the
  // guardian's Diekirch no longer decides the court.
  db.run`UPDATE invoices SET other_payer_id = 2`;
  expect(await words(id, 'tribunal')).toMatch(
    /Esch-sur-Alzette Demande .* contre : Assurance 1234 rue de Metz qui/,
  );
});

test('a reminder asks for the sum with its fee, and a transfer of that sum pays both', async () => {
  const { ask, db, words } = practice();
  const { invoiceId: parent } = await ask('add-facture-classique', invoiceOf(['50,00']));
  const fee = { ...blankCodeLine('1'), desc: 'Frais de rappel', tarif: '10,00' };
  // The fee is stored as an invoice of its own, tied to the parent. The parent's reminder then
  // adds the two: 50,00 + 10,00 = 60,00.
  const { invoiceId: child } = await ask('add-or-update-child-invoice', {
    parentInvoiceId: parent,
    data: fee,
  });
  expect(await words(parent, 'rappel1')).toMatch(/ 50,00 .* 10,00 .*Total à payer 60,00 /);

  // The transfer mentions the parent's number alone, yet its 6000 cents cover parent and fee, and
  // the match must still be certain.
  const transfer = { message: `Facture ${parent}`, payerName: 'Muller Élise', amountCents: 6000 };
  const [match] = matchStatement(db, [transfer]);
  expect(match).toMatchObject({ isCertain: true, invoice: { invoiceId: parent } });
  // Splits the sum into one payment per debt. Both invoices have to be among them, or the fee
  // would stay open.
  const payments = debtsPaidBy(6000, match!.invoice!).map(({ invoiceId, part }) => ({
    ...{ invoiceId, part, day: '2026-12-01' },
  }));
  await ask('apply-bank-payments', { payments, bankAccountId: null });
  expect((await ask('get-invoice-rows', { keys: [parent, child] })).map((row) => row.invoice_status)).toEqual(
    ['paid', 'paid'],
  );
});

test('the form of the CNS carries the id, which no two invoices of one day share', async () => {
  const { ask, words } = practice();
  await ask('change-billing-settings', { invoiceNumberFormat: 'matricule-date' });
  const { invoiceId } = await ask('add-facture-classique', invoiceOf(['10,00']));
  // A number made of matricule and date would be the same for two invoices of one patient on one
  // day, so the form shows the id despite the setting.
  expect(await words(invoiceId)).toContain(`N° : ${invoiceId} du`);
  const [transfer] = await ask('search-bank-candidates', { q: 'Muller' });
  const { invoices } = await ask('get-patient-invoices-overview', { patientId: 1 });
  // The bank search and the patient's overview must quote the number that stands on the paper, or
  // a transfer couldn't be matched by it.
  expect([transfer?.number, invoices[0]?.number]).toEqual([`${invoiceId}`, `${invoiceId}`]);
});

test('an edited layout prints plain invoices unless acts would be lost, and the tooth grid lists codes', async () => {
  const { ask, words } = practice();
  const crown = { ...blankCodeLine('1'), code: 'DB33', dent: '16', tarif: '12,50' };
  const write = async (count: number) => {
    // Each act costs 12,50, so the total is 1250 cents for each: 2500 for two acts and 13750 for
    // eleven.
    const data = writeClassicData(Array(count).fill(crown));
    return (await ask('add-facture-classique', { patient_id: 1, data, totalAmount: count * 1250 })).invoiceId;
  };
  const [short, long] = [await write(2), await write(11)];
  // Until the practice has edited the template, templateOf returns nothing and the standard form
  // is printed.
  expect(await words(short)).toContain('MÉMOIRE D’HONORAIRES');
  await ask('save-template', {
    name: 'facture-classique',
    html: 'Ours {row2Montant}{row3Montant}. {DB33Honoraires}',
  });
  // With two acts, {row2Montant} gives 12,50 and {row3Montant} stays empty; {DB33Honoraires} adds
  // up both acts with that code, 25.00.
  expect(await words(short)).toContain('Ours 12,50. 25.00');
  // Eleven acts don't fit the edited layout, so the standard form is used instead of dropping
  // some.
  expect(await words(long)).not.toContain('Ours');
  // The dental paper has its own template, so the edited layout doesn't touch it.
  expect(await words(short, 'dental')).toMatch(/28 DB33 DB33 48 .* Actes DA 0.00 Actes DB 25.00/);
});

test('noting a mailing leaves paid and deleted invoices alone; numbers with letters sort; amounts filter', async () => {
  const { ask, db } = practice();
  const ids: number[] = [];
  for (const [customInvoiceNumber, tarif] of [
    ['F-10', '10'],
    ['A-11', '20'],
    ['A-9', '30'],
    [null, '40'],
  ]) {
    ids.push((await ask('add-facture-classique', { ...invoiceOf([tarif!]), customInvoiceNumber })).invoiceId);
  }
  const search = { order: 'number', descending: false } as const;
  // In ascending order the plain number comes first, then A-9, A-11 and F-10, the reverse of their
  // creation. A-9 precedes A-11 because the digits are compared as a number and not letter by
  // letter.
  expect(findInvoices(db, search).keys).toEqual(ids.toReversed());
  // The bounds are cents and both are included: 20,00 and 30,00 match, 10,00 and 40,00 don't.
  // Nothing is paid yet, so the sum due equals the total of 5000.
  const filters = [{ id: 'invoice_patient_amount', value: [2000, 3000] }];
  expect(findInvoices(db, { ...search, filters })).toEqual({
    keys: [ids[2], ids[1]],
    total: 5000,
    due: 5000,
  });
  await ask('mark-invoice-as-paid-by-patient', { id: ids[0]!, method: 'cash' });
  await ask('mark-invoices-as-deleted', { ids: [ids[1]!] });
  // All four ids are sent, but the first is paid and the second deleted, which leaves two to be
  // marked.
  expect(await ask('mark-invoices-as-mail-sent', { ids, unlessPaid: true })).toEqual({ changes: 2 });
});

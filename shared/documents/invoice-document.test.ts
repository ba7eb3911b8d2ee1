/*
 * Prints made-up invoices through `buildInvoiceDocument` and checks the words on the sheets.
 * `actLines` makes the acts, `invoiceWith` puts them into an invoice row, and `sheetsOf` reduces
 * the finished markup to plain text, so that the expectations don't depend on tags. The cases
 * cover how acts spread over sheets, which amounts, dates and payment texts appear in which state
 * of an invoice, and how typed text is kept from becoming markup.
 */
import { expect, test } from 'vitest';
import { totalOf } from '../billing/act-line.ts';
import { cents } from '../money.ts';
import { buildInvoiceDocument } from './invoice-document.ts';
import { printable } from './print.ts';
import type { InvoicePrintChoice, InvoicePrintSettings, PrintedInvoice } from './printed-invoice.ts';

/**
 * The bank details carry two placeholders and a script, so that the same text shows whether values
 * are filled in and whether scripts are dropped.
 */
const doctor = {
  title: 'Dr',
  surname: 'Weber',
  name: 'Anne',
  code_prestataire: '12345678',
  bank_details: '<p>LU00 0000, {matricule} du {date}<script>alert(1)</script></p>',
};
/**
 * The line break matters: a payer's address is free text that is split into lines for the address
 * field.
 */
const payers = [{ id: 2, address: 'Association d’assurance accident\nL-2976 Luxembourg' }];
/**
 * The common starting point; a test that needs another setting spreads this object and overrides
 * it.
 */
const settings: InvoicePrintSettings = {
  invoiceNumberFormat: 'number',
  withoutDescriptions: false,
  bankDetailsAlert: null,
  showBankDetailsInPid: false,
  cnsSoftwareIdentifier: 'software',
  defaultFeeNoteUniqueId: 'note',
};

/**
 * Makes acts numbered from 1 whose fees rise by one euro: 10,05, then 11,05, and 52,05 for the
 * 43rd. As no two fees are equal, an act printed twice in place of another would change the sums,
 * and the number in the label shows which act a row belongs to.
 */
const actLines = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    code: `C${index + 1}`,
    desc: `Acte n° ${index + 1}`,
    number: '1',
    tarif: `${10 + index},05`,
    dateOfService: '2026-03-04',
  }));

/**
 * An unpaid invoice of the v2 kind whose patient owes the whole total. `changes` are spread last,
 * so they also replace the amounts derived from the lines; a test that passes no lines must bring
 * its own `invoice_data` and total if it needs them.
 */
function invoiceWith(lines: { tarif: string }[], changes: Partial<PrintedInvoice> = {}): PrintedInvoice {
  // In cents: two lines from `actLines` give 10,05 + 11,05, thus 2110.
  const total = totalOf(lines);
  return {
    invoice_id: 42,
    invoice_custom_number: null,
    invoice_created_at: '2026-03-05 10:00:00',
    invoice_deleted_at: null,
    invoice_data: JSON.stringify(lines),
    invoice_details: null,
    invoice_is_pid: 0,
    invoice_v2: 1,
    invoice_payment_method: null,
    invoice_total_amount: total,
    invoice_patient_amount: total,
    invoice_paid_by_patient_at: null,
    invoice_patient_amount_2: null,
    invoice_paid_by_patient_at_2: null,
    invoice_other_payer_id: null,
    patient_matricule: 1985031512345,
    patient_birth_date: '1985-03-15',
    patient_surname: 'Muller',
    patient_name: 'Jean',
    patient_house_number: '8',
    patient_address: 'rue des Champs',
    patient_postal_code: '3222',
    patient_city: 'Bettembourg',
    patient_country: 'Luxembourg',
    ...changes,
  };
}

/** The words of each sheet, one blank between them. */
function sheetsOf(invoice: PrintedInvoice, choice?: InvoicePrintChoice, changed = settings): string[] {
  const { sheets } = buildInvoiceDocument(invoice, doctor, payers, changed, choice);
  // The drawn code has to become a word before the tags are removed, or nothing would show that it
  // was there. Of the escaped signs only the apostrophe is turned back, and runs of white space
  // shrink to one blank, so that expected texts can run across cells.
  return sheets.map((sheet) =>
    String(sheet)
      .replace(/<svg.*?<\/svg>/gs, ' 2D-CODE ')
      .replace(/<[^>]*>/g, ' ')
      .replace(/&#39;/g, "'")
      .replace(/\s+/g, ' '),
  );
}
/**
 * Reads the first amount that follows the label and " : ", in cents.
 */
const amountAfter = (label: string, sheet: string) =>
  cents(new RegExp(`${label} : ([\\d,]+)`).exec(sheet)?.[1]);

test('where acts are printed without their labels, one without a code keeps it', () => {
  const lines = [...actLines(1), { desc: 'Blanchiment', tarif: '250,00' }];
  for (const invoice_v2 of [0, 1]) {
    const [sheet] = sheetsOf(
      invoiceWith(lines, { invoice_v2 }),
      {},
      { ...settings, withoutDescriptions: true },
    );
    // After the code C1, the label "Acte n°" may not appear any more, while the act without a code
    // must still show its description. Both the v2 and the plain layout are held to this.
    expect(sheet).toMatch(/ C1 (?!.*Acte n°).*Blanchiment/);
  }
});

test('43 act lines print once each, and the sums of the sheets add up to the total', () => {
  const invoice = invoiceWith(actLines(43));
  const sheets = sheetsOf(invoice);
  // Ten acts fit on a sheet, so 43 need four full sheets and a fifth with three.
  expect(sheets).toHaveLength(5);
  const printed = sheets.flatMap((sheet) =>
    [...sheet.matchAll(/Acte n° (\d+)/g)].map(([, number]) => Number(number)),
  );
  // Comparing the whole list catches acts that are lost, doubled or out of order.
  expect(printed).toEqual(actLines(43).map((_, index) => index + 1));
  const subtotals = sheets.map((sheet) => amountAfter('Sous Total', sheet));
  const last = sheets[4] ?? '';
  // What the last sheet carries over is the sum of the four before it.
  expect(amountAfter('Report', last)).toBe(subtotals.slice(0, 4).reduce((sum, amount) => sum + amount, 0));
  expect(amountAfter('Report', last) + amountAfter('Sous Total', last)).toBe(invoice.invoice_total_amount);
  // "Sous Total" is taken out first, as the search for "Total" would otherwise stop at the
  // subtotal.
  expect(amountAfter('Total', last.replace('Sous Total', ''))).toBe(invoice.invoice_total_amount);
  // The amount to pay stands on the last sheet only, and the 2D code on the sheets before it.
  expect(sheets.map((sheet) => sheet.includes('A PAYER'))).toEqual([false, false, false, false, true]);
  expect(sheets.map((sheet) => sheet.includes('2D-CODE'))).toEqual([true, true, true, true, false]);
  expect(last).toContain('Page 5/5');
  expect(last).toMatch(/ 41 1 01 12345678 04\/03\/26 C41 /);
});

test('the list of a plain invoice goes on with the sum so far, and counts the invoice collected with it', () => {
  // Only the 61st act, with a fee of 70,05, which the collected invoice brings along. The default
  // merely satisfies the type, since an element taken from an array may be undefined.
  const [fee = { tarif: '' }] = actLines(61).slice(60);
  const child = invoiceWith([fee], { invoice_id: 43 });
  const sheets = sheetsOf(invoiceWith(actLines(60), { invoice_v2: 0 }), { child });
  expect(sheets.length).toBeGreaterThan(2);
  // Carried from sheet to sheet: each must open with the sum of the sheets before it and close
  // with that sum plus its own acts.
  let sum = 0;
  let count = 0;
  for (const sheet of sheets) {
    expect(cents(/ Report ([\d,]+)/.exec(sheet)?.[1])).toBe(sum);
    const amounts = [...sheet.matchAll(/Acte n° \d+ 1 ([\d,]+)/g)].map(([, amount]) => cents(amount));
    count += amounts.length;
    sum += amounts.reduce((all, amount) => all + amount, 0);
    // "À reporter" closes a sheet that is followed by another, "Total" the last one.
    expect(cents(/(?:À reporter|Total) ([\d,]+)/.exec(sheet)?.[1])).toBe(sum);
  }
  // 60 acts of the invoice and the one of its child.
  expect(count).toBe(61);
  expect(sum).toBe(totalOf(actLines(61)));
});

test.each([
  ['20 acts with their time', 20, { timeOfService: '10:45' }, 40, 1],
  ['21 acts', 21, {}, 40, 2],
  ['12 acts with long labels', 12, { desc: 'Examen échographique complet '.repeat(5) }, 40, 2],
  ['a tall signature', 12, {}, 100, 1],
  ['a tall signature below more acts', 13, {}, 100, 2],
])('a plain invoice stays on one sheet if it fits: %s', (_case, count, changes, widthMm, expected) => {
  // The changes apply to all lines alike, so long labels or times make each row taller or wider.
  const lines = actLines(count).map((line) => ({ ...line, ...changes }));
  const signed = { ...settings, signature: { image: '', widthMm } };
  const sheets = sheetsOf(invoiceWith(lines, { invoice_v2: 0 }), {}, signed);
  expect(sheets).toHaveLength(expected);
  // A sum to carry over is expected only if a second sheet follows.
  expect(sheets[0]!.includes('À reporter')).toBe(expected > 1);
});

test('ten lines fill one sheet, with its code and without a report', () => {
  // The limit case: an eleventh line would start a second sheet.
  const [sheet, ...others] = sheetsOf(invoiceWith(actLines(10)));
  expect(others).toEqual([]);
  expect(sheet).toContain('2D-CODE');
  // With nothing carried over, the amount stays blank before the euro sign.
  expect(sheet).toContain('Report : €');
  expect(sheet).not.toContain('Page');
});

const paid = { invoice_paid_by_patient_at: '2026-03-06 10:00:00' };
/**
 * The object form of `invoice_data`, with the accident beside the acts; `invoiceWith` itself
 * stores a bare list of lines.
 */
const withAccident = JSON.stringify({
  codesCNS: actLines(2),
  AAA: { incidentNumber: 'U 12', incidentDate: '2026-02-27' },
});
const ask = "Prière de régler le mémoire d'honoraires";

// Each case gives the changes to an invoice of 21,10, then the texts that its sheet must show and
// those it must not. Paid in part, 10,00 is deducted and 11,10 is left to pay; once the second
// part of 11,10 is in, the receipt carries the later date and the request to pay disappears. A
// payer or guardian replaces the patient's address, and an organisation goes before a guardian.
test.each<[string, Partial<PrintedInvoice>, string[], string[]]>([
  [
    'unpaid',
    {},
    ['Pour acquit, le : Signature', 'A PAYER : 21,10', ask, 'LU00 0000, 1985031512345 du 05/03/2026'],
    ['alert'],
  ],
  ['paid', paid, ['Pour acquit, le : 06/03/2026', 'A PAYER : 21,10'], [ask]],
  [
    'paid by one of the CNS’s payers',
    { invoice_patient_amount: 0, invoice_cns_amount: 2110, invoice_paid_by_cns_at: '2026-03-12 10:00:00' },
    ['Pour acquit, le : 12/03/2026', 'A PAYER : 0,00'],
    [ask],
  ],
  [
    'paid in part',
    { ...paid, invoice_patient_amount: 1000 },
    ['Pour acquit, le : Signature', 'déduire : 10,00', 'A PAYER : 11,10', ask],
    [],
  ],
  [
    'paid in two parts',
    {
      ...paid,
      invoice_patient_amount: 1000,
      invoice_patient_amount_2: 1110,
      invoice_paid_by_patient_at_2: '2026-03-09 10:00:00',
    },
    ['Pour acquit, le : 09/03/2026', 'déduire : €'],
    [ask],
  ],
  [
    'deleted',
    { invoice_deleted_at: '2026-03-06 10:00:00' },
    ['ANNULÉE MÉMOIRE D’HONORAIRES N° : 42 du : 05/03/2026', 'A PAYER : 0,00'],
    [ask, 'LU00 0000'],
  ],
  [
    'of another payer',
    { invoice_other_payer_id: 2 },
    ['Association d’assurance accident L-2976 Luxembourg', 'Patient : Muller Jean'],
    ['rue des Champs'],
  ],
  [
    'of a guardian',
    {
      guardian_patient_id: 7,
      guardian_surname: 'Muller',
      guardian_name: 'Marie',
      guardian_address: 'rue du Bois',
    },
    ['Muller Marie rue du Bois'],
    ['rue des Champs'],
  ],
  [
    'of an organisation before a guardian',
    {
      guardian_patient_id: 7,
      guardian_name: 'Marie',
      payer_org_id: 1,
      payer_org_name: 'Foyer',
      payer_org_postal_code: '1000',
      payer_org_country: 'Belgique',
    },
    ['Foyer B-1000'],
    ['Marie'],
  ],
  [
    'of an accident',
    { invoice_other_payer_id: 2, invoice_data: withAccident },
    ['N° Accident : U 12', 'Date Accident : 27/02/2026', 'Acte n° 2'],
    [],
  ],
  ['that the accident insurance handed back', { invoice_data: withAccident }, ['Acte n° 2'], ['Accident']],
  ['of a patient without matricule', { patient_no_matricule: 1 }, ['Date: 15/03/1985'], ['Matricule :']],
  [
    'with a prescription',
    { invoice_details: '{"medecin_prescripteur":"Dr Klein"}' },
    ['Méd. prescripteur : Dr Klein'],
    [],
  ],
  ['with unreadable details', { invoice_details: '{' }, ['Méd. prescripteur : Date'], []],
])('an invoice %s', (_what, changes, shown, hidden) => {
  // Two acts fit on one sheet, so the first is the whole invoice.
  const [sheet] = sheetsOf(invoiceWith(actLines(2), changes));
  for (const text of shown) expect(sheet).toContain(text);
  for (const text of hidden) expect(sheet).not.toContain(text);
});

test('a memoire whose number hides the count asks to quote that number', () => {
  const hidden = { ...settings, invoiceNumberFormat: 'encrypted-number' } as const;
  const [sheet] = sheetsOf(invoiceWith(actLines(1)), {}, hidden);
  // `\1` demands the same six letters in the transfer reference as in the heading, so a payment
  // can be matched to its invoice.
  expect(sheet).toMatch(/N° : ([A-Z]{6}) du .* virement : \1 /);
});

test('what a dietitian bills beside the exchange is an invoice, also in the request to the court', () => {
  const invoice = invoiceWith(actLines(1));
  const beside = { ...settings, isHealthNet: true };
  expect(sheetsOf(invoice, {}, beside)[0]).toMatch(/Facture N° : 42 .*Prière de régler la facture endéans/);
  // The wording must match a phrase of `invoiceWords` to the letter, or it would not be exchanged.
  const template = "<p>pour le mémoire d'honoraire N° {memoireId}</p>";
  const court = { paper: 'tribunal', template } as const;
  expect(sheetsOf(invoice, court, beside)[0]).toContain('pour la facture N° 42');
  // With the id -7, the same template keeps the words of a fee note.
  expect(sheetsOf(invoiceWith(actLines(1), { invoice_id: -7 }), court, beside)[0]).toContain('honoraire N°');
});

test('a certified copy says what was paid and when', () => {
  const copy = (changes = {}) => sheetsOf(invoiceWith(actLines(1), changes), { paper: 'copy' })[0];
  // Date and amount come from the patient's payment; without one, the plain wording of the copy is
  // used.
  expect(copy(paid)).toContain(
    "COPIE CONFORME À L'ORIGINAL - FACTURE RÉGLÉE LE 06/03/26 AU MONTANT DE 10,05 EURO",
  );
  expect(copy()).toContain("Copie conforme à l'original");
});

test('a direct payment shows both shares and nothing to pay', () => {
  const line = {
    code: 'C1',
    description: 'Consultation',
    partStatutaire: '40.00',
    participationPersonelle: '13.68',
  };
  // Eleven times the shares of one line: 11 × 40,00 = 440,00 and 11 × 13,68 = 150,48, together the
  // 590,48 of the total.
  const totalResult = { totalPartStatutaire: '440.00', totalParticipationPersonelle: '150.48' };
  const direct = {
    ...paid,
    invoice_is_pid: 1,
    invoice_total_amount: 59048,
    invoice_data: JSON.stringify({ codesCNS: Array(11).fill(line), totalResult }),
  };
  // The first sheet holds ten lines of 53,68, hence 536,80, which the second one carries over
  // before it adds the eleventh.
  const [first, last] = sheetsOf(invoiceWith([], direct));
  expect(first).toContain('Sous Total : 536,80');
  for (const text of [
    'Consultation 1 53,68',
    'Report : 536,80',
    'maladie : 440,00',
    'payée : 150,48',
    'A PAYER : 0,00',
  ]) {
    expect(last).toContain(text);
  }
  // A settled direct payment leaves out the bank details unless the setting asks for them.
  expect(last).not.toContain('LU00');
  expect(sheetsOf(invoiceWith([], direct), {}, { ...settings, showBankDetailsInPid: true })[1]).toContain(
    'LU00',
  );
  const unpaid = { ...direct, invoice_paid_by_patient_at: null };
  const [, due] = sheetsOf(invoiceWith([], unpaid));
  // Only the patient's share of 150,48 is due, not the total of 590,48, and now the bank details
  // appear without the setting.
  expect(due).toMatch(/A PAYER : 150,48 .* LU00 .* virement : 42 /);
  const [, deleted] = sheetsOf(invoiceWith([], { ...unpaid, invoice_deleted_at: '2026-03-06 10:00:00' }));
  // The lookahead searches the whole sheet, so the bank details may stand neither before nor after
  // the amount.
  expect(deleted).toMatch(/^(?!.*LU00).* A PAYER : 0,00 /);
  // A direct payment needs its stored totals; a bare list of lines has none, and printing must
  // stop there.
  expect(() => sheetsOf(invoiceWith([], { invoice_is_pid: 1 }))).toThrow('no totals');
});

test('what people typed stays text, and an invoice that can not be read is no blank sheet', () => {
  // The surname holds both markup and placeholders: the first must be escaped, and the second must
  // not be filled with the patient's own data.
  const typed = invoiceWith(actLines(1), { patient_surname: '<b>{matricule}</b> {date}' });
  const page = printable(buildInvoiceDocument(typed, doctor, payers, settings));
  expect(page).toContain('&#60;b&#62;{matricule}&#60;/b&#62; {date}');
  expect(page).not.toContain('alert(1)');
  // The error names the invoice, so that it can be found.
  expect(() => sheetsOf(invoiceWith([], { invoice_data: '[' }))).toThrow("invoice 42 can't be read");
});

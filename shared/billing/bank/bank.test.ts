/*
 * Checks the two halves of bank reconciliation: what is read from a statement, and which invoice
 * is proposed for each transfer. The statement tests send bytes or lines through
 * `parseBankStatement`; the matching tests skip the parser and hand bare transfers to
 * `matchBankPayments` with invoices built by `candidate`. One list of candidates serves several
 * tables, so a change to one of its invoices can shift the expected result of rows that seem
 * unrelated. Where a title says "ticked", the match must be certain, and in the tables that vary
 * the sum it must also fit the amount exactly.
 */
import { expect, test } from 'vitest';
import { decodeText } from '../../text.ts';
import { matchBankPayments, type ReconciliationCandidate } from './matching.ts';
import { bookingDay, parseBankStatement } from './statement.ts';

// Each export has its own traps around the same credit: Latin-1 with a quoted semicolon, a byte
// order mark with "1,234.50" and a trailing minus, and an unquoted comma inside a communication.
// The other rows are debits or, with "n/a", have no amount, so they must not appear among the
// payments.
test.each([
  [
    'BGL',
    Buffer.from(
      'Compte LU07 0000 1234 5678 9102\r\nDATE  COMPTABLE;Date valeur;Libellé;Montant;Devise\r\n\r\n' +
        '05/03/2026;06/03/2026;"Virement de MÜLLER Élise Communication : Facture 12; merci";1.234,50;EUR\r\n' +
        '06/03/2026;06/03/2026;Loyer;-900,00;EUR\r\n06/03/2026;06/03/2026;Frais;4,00;EUR;D',
      'latin1',
    ),
    'Facture 12; merci',
  ],
  [
    'BIL',
    Buffer.from(
      '\uFEFFIBAN;LU070000123456789102\nDate;Value date;Type;Description;Amount\n\n' +
        '05.03.26;06.03.26;Transfer;Ordering party: MÜLLER Élise / Communication: Facture 12;1,234.50\n' +
        '06.03.26;06.03.26;Fee;Card;4,00-\n06.03.26;06.03.26;Note;Unreadable;n/a',
    ),
    'Facture 12',
  ],
  [
    'POST',
    Buffer.from(
      'Extrait\nDate,Type,Montant,Devise,Valeur,Compte,Nom,Adresse,Communication,Solde\n\n' +
        '2026-03-05,Virement,"1234,50",EUR,2026-03-06,,MÜLLER Élise,,Facture 12, merci,9000.00\n' +
        '2026-03-06,Carte,-12.00,EUR,2026-03-06,,,,Essence,8988.00',
    ),
    'Facture 12, merci',
  ],
])('a statement of %s gives its one credit', (bank, bytes, remittanceInfo) => {
  // The second argument is 'BIL' for each of the three files, yet the result must name the file's
  // own bank.
  const statement = parseBankStatement(decodeText(bytes), 'BIL')!;
  // `rowIndex` counts from 0 and includes the blank line: one line before the headings, the
  // headings, the blank, then the payment at 3.
  expect(statement).toMatchObject({
    bank,
    accountIban: bank === 'POST' ? null : 'LU070000123456789102',
    payments: [{ rowIndex: 3, amountCents: 123450, payerName: 'MÜLLER Élise', remittanceInfo }],
  });
  // The value date is 6 March in each file, so this fails if the two date columns are mixed up.
  expect(bookingDay(statement.payments[0]!)).toBe('2026-03-05');
});

const bgl = 'Date comptable;Date valeur;Libellé;Montant;Devise';
const split = 'Date comptable;Date valeur;Libellé;Montant débit;Montant crédit;Devise';
const day = '30/12/2026;30/12/2026';
// The numbers are the expected credits in cents and the count of unreadable entries. A text broken
// over two lines counts as one unreadable entry, and the row after it must still be read. Debits,
// a zero amount and the closing balance are neither credits nor unreadable.
test.each<[string, string[], number[], number]>([
  [
    'moved columns',
    ['Date comptable;Libellé;Montant;Devise;Date valeur', '30/12/2026;Muster;63,50;EUR;30/12/2026'],
    [],
    1,
  ],
  [
    'a line break in a text',
    [bgl, `${day};"Muster`, 'Facture 12";63,50;EUR', `${day};Weber;50,00;EUR`],
    [5000],
    1,
  ],
  [
    'columns of their own',
    [split, `${day};Remboursement;12,50;;EUR`, `${day};Muster;0,00;63,50;EUR`],
    [6350],
    0,
  ],
  [
    'one column for both',
    [split.replace('débit;Montant crédit', 'débit/crédit'), `${day};Muster;63,50;EUR`],
    [6350],
    0,
  ],
  [
    'one column whose sign tells the debits',
    [bgl.replace('Montant', 'Montant (débit -)'), `${day};Muster;63,50;EUR`, `${day};Loyer;-900,00;EUR`],
    [6350],
    0,
  ],
  [
    'debits and a balance',
    [bgl, `${day};Loyer;-900,00;EUR`, `${day};Avis;0,00;EUR`, '', 'Solde;;9.000,00'],
    [],
    0,
  ],
])('%s: the credits of a statement, and its unreadable lines', (_, lines, credits, unreadable) => {
  const statement = parseBankStatement(lines.join('\n'), 'BGL')!;
  expect(statement.payments.map(({ amountCents }) => amountCents)).toEqual(credits);
  expect(statement.unreadable).toBe(unreadable);
});

/**
 * An open invoice of 50 euros for Jos Thill unless `own` says otherwise. The id also serves as
 * number and patient id, so two ids are two patients even under the same name and matricule. The
 * creation day is what "140326" after a matricule refers to.
 */
const candidate = (
  invoiceId: number,
  own: Partial<ReconciliationCandidate> = {},
): ReconciliationCandidate => ({
  ...{
    invoiceId,
    part: 'patient',
    isPid: false,
    amountCents: 5000,
    paidAt: null,
    createdAt: '2026-03-14 10:00:00',
  },
  ...{
    number: String(invoiceId),
    memoireId: null,
    surname: 'Thill',
    maidenName: '',
    firstName: 'Jos',
    matricule: '1962110754321',
    patientId: invoiceId,
  },
  linked: [],
  ...own,
});
/**
 * Invoice 13 is the only open one that the name Jos Thill can lead to: 11 is paid, and the CNS
 * part of 14 is left out of matches by name. Invoice 14 appears twice, with one part open and the
 * other paid.
 */
const candidates = [
  candidate(11, { paidAt: '2026-03-20' }),
  candidate(12, { surname: 'Müller', firstName: 'Élise Anne', matricule: '1985031512345' }),
  candidate(13, { number: 'F-2026/7', amountCents: 7000 }),
  candidate(15, { number: '2026-00015', surname: 'Müller', firstName: 'Marc', matricule: '1990020212345' }),
  candidate(14, { part: 'cns', isPid: true, memoireId: 'ab12-cd34', amountCents: 4400 }),
  candidate(14, { isPid: true, amountCents: 600, paidAt: '2026-03-14' }),
];

// "Facture n° 12" is one cent off and names nobody, so it is found only by the last fallback,
// which accepts an announced number whatever the sum. "f 2026 7" joins to "f20267", just long
// enough to count without a name. "Facture 14" with 600 cents fits the paid part, not the open
// 4400.
test.each([
  ['Facture n° 12', 5001, 'reference', 12],
  ['1985031512345-140326', 5000, 'reference', 12],
  ['honoraires f 2026 7', 7000, 'reference', 13],
  ['PID AB12-CD34', 4400, 'reference', 14],
  ['1962 11 07 54321', 7000, 'matricule', 13],
  ['ELISE MULLER', 5000, 'name', 12],
  ['12 rue Haute', 900, 'none', undefined],
  ['soins du 12/03/2026', 5000, 'none', undefined],
  ['Facture 11 Thill Jos', 5000, 'none', undefined, 11],
  ['Facture 14', 600, 'none', undefined, 14],
])('"%s" of %i cents is matched by %s', (message, amountCents, matchType, invoiceId, paidId?: number) => {
  const [match] = matchBankPayments([{ message, payerName: '', amountCents }], candidates);
  expect([match!.matchType, match!.invoice?.invoiceId, match!.alreadyPaid?.invoiceId]).toEqual([
    matchType,
    invoiceId,
    paidId,
  ]);
});

// The family name is enough to confirm a number, so Élise may pay for Marc's invoice 15. In the
// last rows the 12 or 11 belongs to a date or an address, so the name decides and leads to 13,
// although that one asks for 7000 cents.
test.each([
  ['Facture 12', 'MULLER ELISE', 12, true],
  ['Facture 12', 'Thill Jos', 12, false],
  ['Facture 2026-00015', 'Muller Élise', 15, true],
  // A slip in the number leads to somebody else's invoice.
  ['Facture 2026-00015', 'Thill Jos', 15, false],
  ['Visite du 12 decembre 1962110754321', '', 13, false],
  ['Honoraires 12 décembre', 'Jos Thill', 13, false],
  ['note 12/12', 'Jos Thill', 13, false],
  ['rue Basse n° 12', 'Jos Thill', 13, false],
  ['11, rue Basse', 'Jos Thill', 13, false],
])('"%s" from "%s" is for invoice %i, and ticked: %s', (message, payerName, invoiceId, isCertain) => {
  const [match] = matchBankPayments([{ message, payerName, amountCents: 5000 }], candidates);
  expect([match!.invoice?.invoiceId, match!.isCertain]).toEqual([invoiceId, isCertain]);
});

test.each([
  ['Muller', 31, true],
  // Another newborn of that day.
  ['Thill', 32, true],
  ['Weber', 31, false],
  // One of the twins is paid, and nothing tells which.
  ['Kayser', 34, false],
])('a newborn’s invoice is found by the number that he had: %s', (payerName, invoiceId, isCertain) => {
  // These numbers contain letters, which would otherwise make a quoted invoice certain. The rows
  // for Weber and Kayser stay unticked only because the rule for newborns is asked first.
  const born = (id: number, surname: string, matricule: string, paidAt: string | null = null) =>
    candidate(id, { surname, matricule, paidAt, number: `QWERTY${'ABCDEF'[id - 31]}` });
  // The quoted matricule now belongs to 36, but that invoice is of another day, so the search
  // widens to children born on 10 March with a real number. Without a matching name, as for Weber,
  // 31, 32 and 34 all remain and the first is merely proposed.
  const newborns = [
    born(31, 'Muller', '2026031012345'),
    born(32, 'Thill', '2026031023456'),
    born(33, 'Kayser', '2026031034567', '2026-03-20'),
    born(34, 'Kayser', '2026031045678'),
    born(35, 'Muller', '2026031000002'),
    // The number was free again.
    { ...born(36, 'Hoffmann', '2026031000001'), createdAt: '2026-03-20 10:00:00' },
  ];
  const transfer = { message: '2026031000001-140326', payerName, amountCents: 5000 };
  const [match] = matchBankPayments([transfer], newborns);
  expect([match!.invoice?.invoiceId, match!.isCertain]).toEqual([invoiceId, isCertain]);
});

test.each<[string, number | undefined, boolean, number?, number?]>([
  ['6611', 6611, true],
  ['006611', 6611, true],
  ['6600', undefined, false, 5000, 6600],
  ['6622', 6611, false],
  ['6611', 6611, false, 4900],
  // A year, a day, an amount, an address, a matricule and its beginning.
  ...['2026', '24', '50', '24/12', '24 décembre', '50,00', '50 rue Haute', '1962110754321', '19621107'].map(
    (communication): [string, number, boolean] => [communication, 6611, false],
  ),
])(
  '"%s" alone on a transfer is for invoice %s, and ticked: %s',
  (communication, id, isTicked, amountCents = 5000, paidId?: number) => {
    // Paid invoices whose ids look like a day, an amount, a year and the start of a matricule.
    // They asked for 7000 cents, so a lone "2026" on a transfer of 5000 must not be reported as
    // already paid.
    const old = [24, 50, 2026, 19621107].map((id) =>
      candidate(id, { amountCents: 7000, paidAt: '2026-01-05' }),
    );
    // "6622" alone is the number of somebody else's invoice: the payer's name rules it out and
    // leads to 6611 instead, without a tick.
    const known = [
      ...old,
      candidate(6600, { paidAt: '2026-03-20' }),
      candidate(6611),
      candidate(6622, { surname: 'Müller', firstName: 'Élise', matricule: '1985031512345' }),
    ];
    const transfer = {
      message: `Virement de THILL Jos Communication : ${communication}`,
      payerName: 'THILL Jos',
      amountCents,
    };
    const [match] = matchBankPayments([transfer], known);
    expect([match!.invoice?.invoiceId, match!.alreadyPaid?.invoiceId]).toEqual([id, paidId]);
    expect(match!.isCertain && match!.invoice?.amountCents === amountCents).toBe(isTicked);
  },
);

// A lone number is ticked only if the words around it are names of that invoice's patient, the
// family name occurs in the transfer and the sum fits. "Lina 6852" fails the first, since Lina
// isn't among Aloyse's names; "Jos n° 6855" fails the second, since no Thill is named.
test.each<[string, number | undefined, number?]>([
  ['N° 6852', 6852],
  ['Nr. 6852', 6852],
  ['Numéro 6852', 6852],
  ['Weber Aloyse 6852', 6852],
  ['6852 WEBER', 6852],
  ['Weber Lina 6853', 6853],
  ['Lina 6853', 6853],
  // Lina's name with her father's number.
  ['Lina 6852', undefined],
  ['Jos n° 6855', undefined],
  ['N° 6852', undefined, 4900],
  // It is paid.
  ['N° 6854', undefined],
  ...['50 rue Haute', 'Weber Aloyse, 50 rue Haute', 'Weber 50 ans', 'Weber 24/12', 'Weber 6852 6853'].map(
    (communication): [string, undefined] => [communication, undefined],
  ),
])('"%s" on a transfer of Aloyse Weber ticks invoice %s', (communication, id, amountCents = 5000) => {
  const weber = { surname: 'Weber', firstName: 'Aloyse', matricule: '1960022912345' };
  // Invoice 50 is open, is Aloyse's and asks for the very sum, so the "50" of his address would be
  // a perfect false hit if the part before the communication were searched for the lone number.
  const known = [
    ...[24, 50, 6852].map((own) => candidate(own, weber)),
    candidate(6853, { ...weber, firstName: 'Lina', matricule: '1990022912345' }),
    candidate(6854, { ...weber, paidAt: '2026-03-20' }),
    candidate(6855),
  ];
  const message = `Virement de WEBER Aloyse 50 rue Haute Communication : ${communication}`;
  const transfer = { message, payerName: 'WEBER Aloyse 50 rue Haute', amountCents };
  const [match] = matchBankPayments([transfer], known);
  const isTicked = match!.isCertain && match!.invoice?.amountCents === amountCents;
  // Only the ticked invoice is compared, because an unticked row may still get a proposal by name.
  expect(isTicked ? match!.invoice!.invoiceId : undefined).toBe(id);
  expect(match!.alreadyPaid?.invoiceId).toBe(communication === 'N° 6854' ? 6854 : undefined);
});

// The first transfer uses up 21. Its twin can't use it again, nor 22, which isn't marked as paid
// by bank, so it falls to the open 23. The third differs only by its day and goes there too.
test('a transfer that was recorded is known again in the next export, once, and cash stands for none', () => {
  const recorded = candidate(21, { paidAt: '2026-03-05', isPaidByBank: true });
  const others = [candidate(22, { paidAt: '2026-03-05' }), candidate(23, {})];
  const transfer = { message: 'Merci', payerName: 'THILL JOS', amountCents: 5000, day: '2026-03-05' };
  const transfers = [transfer, transfer, { ...transfer, day: '2026-03-06' }];
  const matches = matchBankPayments(transfers, [recorded, ...others]);
  expect(matches.map(({ invoice, alreadyPaid }) => [invoice?.invoiceId, alreadyPaid?.invoiceId])).toEqual([
    [undefined, 21],
    [23, undefined],
    [23, undefined],
  ]);
});

// Id -12 must not answer to "Facture 12"; that transfer is matched by the payer's name alone and
// isn't certain.
test('a fee note is quoted by its number, never by its id', () => {
  const quoted = (message: string) =>
    matchBankPayments(
      [{ message, payerName: 'Thill Jos', amountCents: 5000 }],
      [candidate(-12, { number: '57' })],
    );
  expect(quoted('Mémoire 57')).toMatchObject([{ matchType: 'reference', isCertain: true }]);
  expect(quoted('Facture 12')).toMatchObject([{ matchType: 'name', isCertain: false }]);
});

// All three lead to invoice 12. The guess by name has a doubt of 6 and the quotes 4 each, so the
// quotes choose first, and among equals the order of the statement holds.
test('of several transfers for one invoice, the first that quotes it is the payment', () => {
  const transfers = ['Elise Muller', 'Facture 12', 'Facture 12'].map((message) => ({
    message,
    payerName: '',
    amountCents: 5000,
  }));
  expect(matchBankPayments(transfers, candidates).map(({ isDuplicate }) => isDuplicate)).toEqual([
    true,
    false,
    true,
  ]);
});

const marie = { surname: 'Weber', maidenName: 'Schütz', firstName: 'Marie' };
const office = 'Office social commun de Mondorf-les-Bains';
const ofWard = (own: Partial<ReconciliationCandidate>) =>
  candidate(42, { surname: 'Kayser', firstName: 'Lea', matricule: '2015031512345', ...own });
// The payer is the addressee, not the patient, and needs both names, or an organisation's first
// six words. The tick is lost as soon as the same payer could owe the same 5000 cents for another
// patient: 4900 for the second ward does no harm, and neither does a ward without an addressee.
test.each<[string, boolean, ReconciliationCandidate['addressee'], ...ReconciliationCandidate[]]>([
  ['WEBER Marie', true, marie],
  ['SCHUETZ MARIE', true, marie],
  ['WEBER Jos', false, marie],
  ['OFFICE SOCIAL COMMUN DE MONDORF-LES-BAINS', true, office],
  ['OFFICE SOCIAL', false, office],
  // Another ward, who owes as much or not, and an invoice of her own.
  ['WEBER Marie', false, marie, ofWard({ addressee: marie })],
  ['WEBER Marie', true, marie, ofWard({ addressee: marie, amountCents: 4900 })],
  ['WEBER Marie', false, marie, ofWard(marie)],
  ['WEBER Marie', true, marie, ofWard({})],
  ['OFFICE SOCIAL COMMUN DE MONDORF LES BAINS', false, office, ofWard({ addressee: office })],
])('a transfer of %s for a child’s invoice is ticked: %s', (payerName, isTicked, addressee, ...others) => {
  const transfer = { message: 'Facture 41', payerName, amountCents: 5000 };
  const [match] = matchBankPayments([transfer], [candidate(41, { addressee }), ...others]);
  expect(match).toMatchObject({ matchType: 'reference', invoice: { invoiceId: 41 }, isCertain: isTicked });
});

// The umlaut is written out once on the invoice and once by the bank, so both sides must be
// spelled both ways. "Merci" leaves only the name to go by.
test.each([
  ['Schütz', 'SCHUETZ JÜRGEN'],
  ['Schuetz', 'Schütz Jürgen'],
])('%s is known as "%s"', (surname, payerName) => {
  const known = [candidate(43, { surname, firstName: 'Jürgen' })];
  const ofMessage = (message: string) =>
    matchBankPayments([{ message, payerName, amountCents: 5000 }], known)[0];
  expect(ofMessage('Facture 43')).toMatchObject({ matchType: 'reference', isCertain: true });
  expect(ofMessage('Merci')).toMatchObject({ matchType: 'name', invoice: { invoiceId: 43 } });
});

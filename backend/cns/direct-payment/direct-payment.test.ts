import { expect, test } from 'vitest';
import { directPayments, paymentModels } from '#stand-ins/cns/direct-payments.ts';
import { invoiceOf } from '../../billing/testing.ts';
import { act, commandOf, soapPractice } from '../testing.ts';
import { judgePayment } from './validate.ts';
import { resumeDirectPayments } from './write.ts';

test.each(['soap-v1', 'soap-v2'] as const)('%s: simulate, contest, validate and write', async (variant) => {
  const { ask, db, payments } = await soapPractice();
  // The code holds `<` and `&`, which break an XML envelope unless they are escaped. The
  // contestation below does the same with its text.
  const codesCNS = [
    { ...act('C1<&'), suffixes: ['N'], timeOfService: '9h05', typeSeance: 'ambulatoire' },
    act('C1<&'),
  ];
  const refused = await ask('simulate-direct-payment', {
    variant,
    patientId: 1,
    codesCNS,
    codesNotCNS: [act('X', '12,50')],
  });
  // The second act is refused. The CNS bears 44.00 of the first; the patient bears its other 6.00,
  // the refused 50.00 and the 12.50 outside the CNS, which makes 68.50.
  expect(refused.total).toMatchObject({
    totalPartStatutaire: '44.00',
    totalParticipationPersonelle: '68.50',
    correlationID: expect.stringMatching(/^Id-/),
  });
  // A simulation is recorded before there is an invoice, hence the id 0. Amounts are stored in
  // cents: 50.00 + 50.00 + 12.50 is 11250.
  expect(db.all`SELECT invoice_id, total_amount, status FROM pid_history`).toEqual([
    { invoice_id: 0, total_amount: 11250, status: 'failed' },
  ]);
  await ask('contest-direct-payment', {
    variant,
    idReponseSimulation: refused.total.identifiantReponseSimulation,
    identifiantAnomalie: refused.lines[1]!.anomalies[0]!.id,
    codeContestation: 1,
    textContestation: 'Revenu le soir <é>\r\n',
  });

  const command = await commandOf(ask, variant, codesCNS);
  // Three calls at once and a fourth afterwards carry the same `requestKey`, so they must all get
  // the one invoice.
  const results = await Promise.all([1, 2, 3].map(() => ask('write-direct-payment', command)));
  results.push(await ask('write-direct-payment', command));
  expect(results).toEqual(Array(4).fill({ kind: 'saved', invoiceId: 1 }));
  // The key only recognises a repeated request. The simulation inside is already paid, so a new
  // key must not get it paid again.
  const underNewKey = { ...command, invoice: { ...command.invoice, requestKey: 'other' } };
  await expect(ask('write-direct-payment', underNewKey)).rejects.toThrow('direct_payment_made');
  expect(payments).toHaveLength(1);
  // Both acts are covered now: twice 44.00 for the CNS and twice 6.00 for the patient, in cents.
  expect(db.all`SELECT is_pid, cns_amount, patient_amount, cns_bank_account_id FROM invoices`).toEqual([
    { is_pid: 1, cns_amount: 8800, patient_amount: 1200, cns_bank_account_id: 2 },
  ]);
});

test.each(['cut', 'empty'] as const)(
  'after a %s answer nothing is paid again until the user settles it',
  async (mishap) => {
    const { ask, soap, payments } = await soapPractice();
    // Two simulations for the same patient, so that the second command is refused because of the
    // first payment and not because of its own state.
    const [command, another] = [await commandOf(ask), await commandOf(ask)];
    const { requestKey } = command.invoice;
    soap.next(mishap);
    expect(await ask('write-direct-payment', command)).toMatchObject({
      kind: 'unknown',
      failure: { outcomeUnknown: true },
    });
    // A repeat reports the open state again. It must not send anything, since the CNS may have
    // paid before its answer was lost.
    expect(await ask('write-direct-payment', command)).toMatchObject({ kind: 'unknown' });
    await expect(ask('write-direct-payment', another)).rejects.toThrow('direct_payment_open');
    // Deleting the patient would take away what the invoice needs if the payment turns out to have
    // arrived.
    await expect(ask('delete-patient', { id: 1 })).rejects.toThrow('direct_payment_open');
    expect(await ask('get-open-direct-payments')).toMatchObject([
      { requestKey, patient: 'Muller Élise', cnsAmount: 4400 },
    ]);

    // The user's word that the money came in replaces the lost answer: the invoice is written
    // without another exchange.
    expect(await ask('settle-direct-payment', { requestKey, received: true })).toEqual({
      kind: 'saved',
      invoiceId: 1,
    });
    // A settlement is final, as an invoice already rests on it.
    await expect(ask('settle-direct-payment', { requestKey, received: false })).rejects.toThrow(
      'cns_send_settled',
    );
    expect(payments).toHaveLength(1);
  },
);

test('one patient’s simulation pays for no other', async () => {
  const { ask, payments } = await soapPractice();
  const { invoice, ...command } = await commandOf(ask);
  // Only the invoice names another patient; the simulation in the command still belongs to the
  // first.
  const forAnother = { ...command, invoice: { ...invoice, patient_id: 2 } };
  await expect(ask('write-direct-payment', forAnother)).rejects.toThrow('cns_matricule_mismatch');
  expect(payments).toHaveLength(0);
});

test('an answer that leaves out an act can’t be paid, and the invoice gets the shares of the simulation', async () => {
  const cns = directPayments();
  const { ask, db } = await soapPractice({
    ...paymentModels(cns),
    '2025-CNS-PID-SIM-V2': [
      'ns6:simulationMedecinRetour',
      (document) => {
        const answer = cns.simulate(document);
        // Keeps the first line whatever was sent: an answer for one act stays complete, an answer
        // for two loses the second.
        const { LigneUTARetour: lines } = answer.UTARetour.Lignes;
        answer.UTARetour.Lignes.LigneUTARetour = lines.slice(0, 1);
        return answer;
      },
    ],
    '2025-CNS-PID-VAL-V2': [
      'ns7:paiementMedecinRetour',
      (document) => ({ ...cns.validate(document), montantPartStatutaire: '40.00' }),
    ],
  });
  const unreadable = { code: 'cns_failed', detail: { pidFailure: { kind: 'unavailable' } } };
  await expect(commandOf(ask, 'soap-v2', [act(), act('C2', '70,00')])).rejects.toMatchObject(unreadable);

  // With a single act the shortened answer is complete, so this simulation can be paid.
  const command = await commandOf(ask);
  // Amounts sent along with the command must not reach the invoice, which takes those of the
  // simulation.
  const wrong = { patientAmount: 1, cnsAmount: 2, totalAmount: 3 };
  // The validation reports 40.00 where the simulation said 44.00. The caller learns of the 4000
  // cents through `paidByCns`, while the invoice keeps 4400.
  expect(
    await ask('write-direct-payment', { ...command, invoice: { ...command.invoice, ...wrong } }),
  ).toEqual({ kind: 'saved', invoiceId: 1, paidByCns: 4000 });
  expect(db.all`SELECT cns_amount, patient_amount, total_amount FROM invoices`).toEqual([
    { cns_amount: 4400, patient_amount: 600, total_amount: 5000 },
  ]);
});

test('a refusal or an outage before the payment leaves it free to be tried again', async () => {
  const { ask, db, soap, payments } = await soapPractice();
  const command = await commandOf(ask);
  // `outcomeUnknown: false` is what leaves the command free to be sent again; an unknown outcome
  // would block it.
  const notPaid = (kind: string) => ({ kind: 'validation-error', failure: { kind, outcomeUnknown: false } });
  soap.ehealth.next('refuse');
  expect(await ask('write-direct-payment', command)).toMatchObject(notPaid('unavailable'));
  soap.next({ fault: 'PROVIDER_NOT_ACTIVATED' });
  expect(await ask('write-direct-payment', command)).toMatchObject(notPaid('code-not-activated'));
  // Without the doctor's confirmation the answer comes back with anomalies instead of a payment.
  const unconfirmed = { ...command, validation: { ...command.validation, validationMedecin: false } };
  expect(await ask('write-direct-payment', unconfirmed)).toMatchObject({
    kind: 'anomalies',
    anomalies: [{ type: 'Refus' }],
  });
  // This mode is for a payment whose invoice is still to be written. Nothing was paid here, so it
  // must fail and not start a payment.
  expect(await ask('write-direct-payment', { ...command, mode: 'retry-write' })).toMatchObject({
    kind: 'validation-error',
  });
  // The one row of history comes from the simulation in `commandOf`; the failed attempts add
  // neither a payment nor an invoice.
  expect([
    payments,
    db.value`SELECT count(*) FROM invoices`,
    db.value`SELECT count(*) FROM pid_history`,
  ]).toEqual([[], 0, 1]);
  // The very same command, with its old key, goes through once nothing stands in its way.
  expect(await ask('write-direct-payment', command)).toMatchObject({ kind: 'saved' });
});

test('a payment whose invoice could not be written is finished at the next start', async () => {
  const { ask, db, payments } = await soapPractice();
  const command = await commandOf(ask);
  // Makes every insert of an invoice fail, so the CNS pays and only the local write is lost.
  db.script(`CREATE TRIGGER broken BEFORE INSERT ON invoices BEGIN SELECT raise(ABORT, 'disk'); END`);
  expect(await ask('write-direct-payment', command)).toEqual({ kind: 'write-error' });
  const { requestKey } = command.invoice;
  // The CNS has accepted this payment, so the user can't declare that it never arrived.
  await expect(ask('settle-direct-payment', { requestKey, received: false })).rejects.toThrow(
    'cns_send_accepted',
  );
  db.script('DROP TRIGGER broken');
  // The patient's money came in days ago.
  const day = '2026-03-05 10:00:00';
  // Moves the sending into the past, to tell its day apart from the day on which the invoice is
  // finally written.
  db.run`UPDATE cns_sends SET sent_at = ${day}`;
  await resumeDirectPayments();
  expect(await ask('get-direct-payment', { requestKey })).toEqual({ kind: 'saved', invoiceId: 1 });
  // Both dates follow the sending, not the moment of resuming.
  expect(db.get`SELECT created_at, paid_by_patient_at FROM invoices`).toEqual({
    created_at: day,
    paid_by_patient_at: day,
  });
  expect(payments).toHaveLength(1);
});

test('a conversion is checked before the CNS pays, and again when it is written', async () => {
  const { ask, db, soap, payments } = await soapPractice();
  const classic = async () => (await ask('add-facture-classique', invoiceOf(['50,00']))).invoiceId;
  // Each call simulates anew, so the conversions don't share a simulation.
  const convert = async (convertInvoiceId: number) => ({ ...(await commandOf(ask)), convertInvoiceId });
  const pay = (id: number) => ask('mark-invoice-as-paid-by-patient', { id, method: 'cash' });
  const [open, paid, paidMeanwhile] = [await classic(), await classic(), await classic()];

  await pay(paid);
  // The refusal comes before the exchange, as the empty `payments` shows.
  await expect(ask('write-direct-payment', await convert(paid))).rejects.toThrow('invoice_paid');
  expect(payments).toEqual([]);
  // A conversion keeps the invoice and its id instead of adding another.
  expect(await ask('write-direct-payment', await convert(open))).toEqual({ kind: 'saved', invoiceId: open });

  const id = paidMeanwhile;
  await ask('change-invoice-payer', { id, newPayerId: 1 });
  const late = await convert(id);
  // Leaves the conversion open, so that what happens to the invoice in the meantime can be tried.
  soap.next('cut');
  await ask('write-direct-payment', late);
  // A statement would claim it a second time.
  expect(await ask('add-cns-releves', { kind: 'tp' })).toMatchObject({
    message: { from: expect.any(String) },
  });
  // Any of these would change or remove the invoice that the open payment is to become.
  for (const change of [
    () => pay(id),
    () => ask('change-invoice-payer', { id, newPayerId: 1 }),
    () => ask('update-invoice-codes', { invoiceId: id, codes: [act('C2')] }),
    () => ask('mark-invoices-as-deleted', { ids: [id] }),
  ])
    await expect(change()).rejects.toThrow('direct_payment_open');
  // Bank transfers are applied as a list, so a blocked one is reported as not recorded instead of
  // throwing.
  const transfer = { invoiceId: id, part: 'patient', day: '2026-03-05' } as const;
  expect(await ask('apply-bank-payments', { payments: [transfer], bankAccountId: null })).toEqual({
    recorded: [false],
  });
  // Written straight into the database, because the requests above refuse it while the payment is
  // open.
  db.run`UPDATE invoices SET paid_by_patient_at = created_at WHERE id = ${id}`;
  await ask('settle-direct-payment', { requestKey: late.invoice.requestKey, received: true });
  // Invoice 1 was converted and 2 was refused. Invoice 3 got paid before the settlement, so it
  // stays classic and the direct payment gets an invoice of its own, the fourth.
  expect(db.value`SELECT group_concat(is_pid ORDER BY id) FROM invoices`).toBe('1,0,0,1');
});

test('an estimate that is billed by direct payment is no longer offered', async () => {
  const { ask, db } = await soapPractice();
  const { patient_id: patientId, data } = invoiceOf(['50,00']);
  const { result } = await ask('add-estimation', { patientId, codesCNS: JSON.parse(data) });
  await ask('write-direct-payment', { ...(await commandOf(ask)), estimationId: result.lastInsertRowId });
  // The column holds a JSON list of invoice ids, here with the one new invoice.
  expect(db.value`SELECT converted_to_invoice_id FROM dent_estimations`).toBe('[1]');
  expect(await ask('get-not-converted-estimations', { patientId })).toEqual([]);
});

test('a patient’s part that is due again is printed as due', async () => {
  const { ask } = await soapPractice();
  await ask('write-direct-payment', await commandOf(ask));
  // The `s` flag lets the search run over line breaks, from the label to the first amount that
  // stands alone in an element.
  const toPay = async () =>
    /A PAYER.*?>(\d+,\d\d)</s.exec((await ask('get-printed-invoice', { id: 1 })).html)?.[1];
  expect(await toPay()).toBe('0,00');
  // Once the patient's payment is taken back, the share of 50.00 − 44.00 is due again.
  await ask('reset-pid-invoice-paid-by-patient-at', { id: 1 });
  expect(await toPay()).toBe('6,00');
});

test('a simulation is paid once, whatever the route or the patient', async () => {
  const { ask, soap, payments } = await soapPractice();
  const [bare, cut, written] = [await commandOf(ask), await commandOf(ask), await commandOf(ask)];
  // Sends the validation alone, without an invoice, which is the other way to get a simulation
  // paid.
  const validate = ({ validation }: typeof bare) => ask('CNS-val2', validation);
  // The second call joins the first while it runs, and the older route then returns the same
  // answer without paying.
  const [first, joined] = await Promise.all([validate(bare), validate(bare)]);
  expect([joined, await ask('CNS-val', bare.validation)]).toEqual([first, first]);
  // Paid without an invoice still counts as paid.
  await expect(ask('write-direct-payment', bare)).rejects.toThrow('direct_payment_made');

  soap.next('cut');
  const unknown = { detail: { pidFailure: { outcomeUnknown: true } } };
  await expect(validate(cut)).rejects.toMatchObject(unknown);
  // The repeat must report the unknown outcome again instead of trying a second time.
  await expect(validate(cut)).rejects.toMatchObject(unknown);
  await expect(ask('write-direct-payment', cut)).rejects.toThrow('direct_payment_open');

  await ask('write-direct-payment', written);
  await expect(validate(written)).rejects.toThrow('direct_payment_made');
  // Neither a new key nor another patient frees a simulation that is already paid.
  const forAnother = { ...written, invoice: { ...written.invoice, patient_id: 2, requestKey: 'other' } };
  await expect(ask('write-direct-payment', forAnother)).rejects.toThrow('direct_payment_made');
  // One payment for each of the three simulations, the cut one included.
  expect(payments).toHaveLength(3);
  expect(judgePayment({ ...first, identifiantInitiationPaiement: '' })).toBe('unknown');
});

test('a pre-invoice is paid once, whoever billed it first and in whichever way', async () => {
  const { ask, db, payments } = await soapPractice();
  const addPreview = () => db.run`INSERT INTO invoices_preview (id, patient_id, data) VALUES (1, 1, '[]')`;
  addPreview();
  const command = async () => ({ ...(await commandOf(ask)), invoicePreviewId: 1 });
  // Both commands are simulated before either is paid, as on two workstations that opened the same
  // pre-invoice.
  const [here, there] = [await command(), await command()];
  await ask('write-direct-payment', here);
  await expect(ask('write-direct-payment', there)).rejects.toThrow('source_gone');
  // The same id can be inserted again only because billing removed the row.
  addPreview();
  await ask('add-facture-classique', { ...invoiceOf(['50,00']), invoicePreviewId: 1 });
  // This time a classic invoice used up the pre-invoice, and the direct payment must notice that
  // as well.
  await expect(ask('write-direct-payment', there)).rejects.toThrow('source_gone');
  expect(payments).toHaveLength(1);
});

test('two workstations that bill the same visit from the queue make one invoice', async () => {
  const { ask, db, payments } = await soapPractice();
  // Another patient's invoice comes first, so a check that ignored the patient would show up here.
  await ask('add-facture-classique', { ...invoiceOf(['10,00']), patient_id: 2 });
  const latestOf = async (id: number) =>
    (await ask('queue-patient-summaries', { ids: [id] }))[0]!.latestInvoiceId;
  // Both workstations read this before either bills, so whichever comes second holds an outdated
  // value.
  const seen = { latestInvoiceId: await latestOf(1) };
  const classic = (requestKey: string) => ({ ...invoiceOf(['50,00']), ...seen, requestKey });
  const direct = { ...(await commandOf(ask)), ...seen };

  const { invoiceId } = await ask('add-facture-classique', classic('here'));
  // A repeat under its own key gets its invoice back, although that invoice has since become the
  // patient's latest.
  expect(await ask('add-facture-classique', classic('here'))).toEqual({ invoiceId });
  // The refusal names the invoice that was made in between.
  const refused = { code: 'visit_billed', detail: { invoiceId } };
  await expect(ask('add-facture-classique', classic('there'))).rejects.toMatchObject(refused);
  await expect(ask('write-direct-payment', direct)).rejects.toMatchObject(refused);
  expect([payments, db.value`SELECT count(*) FROM invoices WHERE patient_id = 1`]).toEqual([[], 1]);

  // Knowing the newest invoice tells that this bill is meant in addition to it.
  const aware = { ...direct, latestInvoiceId: await latestOf(1) };
  // Such as a reminder's fee.
  await ask('add-or-update-child-invoice', { parentInvoiceId: invoiceId, data: act() });
  // The child invoice was added after `aware` was read, yet it doesn't count as the visit having
  // been billed.
  expect(await ask('write-direct-payment', aware)).toMatchObject({ kind: 'saved' });
});

test('while a direct payment is open, the patient is billed classically only for another visit', async () => {
  const { ask, db, soap } = await soapPractice();
  db.run`INSERT INTO invoices_preview (id, patient_id, data) VALUES (1, 1, '[]')`;
  const classic = (given: object = {}) => ask('add-facture-classique', { ...invoiceOf(['50,00']), ...given });
  const { invoiceId: parentInvoiceId } = await classic({ requestKey: 'before' });
  const command = { ...(await commandOf(ask)), invoicePreviewId: 1 };
  soap.next('cut');
  await ask('write-direct-payment', command);

  const sources = [{ kind: 'preview', id: 1 }];
  // The first is refused for lack of `isAnotherVisit`, the second because it bills the pre-invoice
  // that the open payment holds.
  for (const given of [{}, { isAnotherVisit: true, sources }])
    await expect(classic(given)).rejects.toThrow('direct_payment_open');
  // Repeats a request stored before the payment opened, so it returns that invoice and adds none.
  await classic({ requestKey: 'before' });
  await classic({ patient_id: 2 });
  await classic({ isAnotherVisit: true });
  await ask('add-or-update-child-invoice', { parentInvoiceId, data: act() });
  await ask('settle-direct-payment', { requestKey: command.invoice.requestKey, received: true });
  await classic();
  // In order of id: the one from before, the other patient's, the other visit's, the child, the
  // settled direct payment and the last classic one. Only the fifth is a direct payment.
  expect(db.value`SELECT group_concat(is_pid, '' ORDER BY id) FROM invoices`).toBe('000010');
});

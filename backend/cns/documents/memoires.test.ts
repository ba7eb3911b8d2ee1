/*
 * Runs the deposit and cancellation of memoires through the app's own calls against a simulated
 * CNS, and compares three things: what a call answers, what the CNS then holds, and what the
 * invoice row says. Most tests add an invoice, send it over one of the roads (eConnector, SaaS or
 * SOAP) and then cancel, settle or try to change it. `next('cut')` loses an answer after the CNS
 * has taken the request, which is how the unconfirmed states come about. Removing entries from
 * `cns.documents` makes the CNS forget a document.
 */
import { expect, test } from 'vitest';
import { depositedDocuments, documentModels } from '#stand-ins/cns/documents.ts';
import { all, type Element, text } from '#stand-ins/cns/dom.ts';
import type { Ask } from '../../app/testing.ts';
import { invoiceOf } from '../../billing/testing.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { deploy, econnectorPractice } from '../econnector/testing.ts';
import { act, commandOf, soapPractice } from '../testing.ts';

/**
 * Each act line costs 10,50. The new random document id keeps deposits apart, and the result can
 * be spread straight into a deposit's input.
 */
async function addInvoice(ask: Ask, lines = 1) {
  const { invoiceId } = await ask('add-facture-classique', invoiceOf(Array(lines).fill('10,50')));
  return { invoiceId, identifiantExterneDocument: crypto.randomUUID() as string };
}
/**
 * Gives undefined once the invoice is gone, which is how the tests recognise a completed
 * cancellation.
 */
const rowOf = async (ask: Ask, id: number) => (await ask('get-invoice-rows', { keys: [id] }))[0];
const texts = (xml: Element, name: string) => all(xml, name).map(({ textContent }) => textContent);

// Eleven lines of 10.50 are split into ten and one, so the subtotals are 105.00 and 10.50. The
// SaaS road carries over 105.00 alone, while the other also states 0.00 for the first part. It
// also attaches one PDF, whereas on the SaaS road an original comes back and is kept.
test.each([
  { saas: true, reports: ['105.00'], attachments: 0, originals: ['memoire.pdf'] },
  { saas: false, reports: ['0.00', '105.00'], attachments: 1, originals: undefined },
])(
  'a memoire is deposited once and cancelled (saas: $saas)',
  async ({ saas, reports, attachments, originals }) => {
    const { ask, db, cns, userWithout } = await econnectorPractice();
    if (saas) await deploy(ask);
    // The ampersand and angle brackets have to survive the way into the XML and back out
    // unchanged.
    db.run`UPDATE patients SET surname = 'Muller & <Fils>'`;
    const deposit = { ...(await addInvoice(ask, 11)), complementInformation: true, saas };
    const { invoiceId, identifiantExterneDocument: documentId } = deposit;
    // Both calls start together with the same document id. Both must succeed, yet the CNS may end
    // up with one document.
    await Promise.all([ask('econnector-send-mh', deposit), ask('econnector-send-mh', deposit)]);
    // The same invoice under another document id counts as a second deposit and is refused.
    await expect(
      ask('econnector-send-mh', { ...deposit, identifiantExterneDocument: 'other' }),
    ).rejects.toThrow('cns_sent_already');

    expect(cns.documents).toHaveLength(1);
    const { xml } = cns.documents[0]!;
    expect(
      ['sousTotal', 'report', 'complementInformation', 'nomPatient'].map((name) => texts(xml, name)),
    ).toEqual([['105.00', '10.50'], reports, ['009'], ['Muller & <Fils>']]);
    expect(all(xml, 'attachment')).toHaveLength(attachments);
    expect(await rowOf(ask, invoiceId)).toMatchObject({
      invoice_status: 'invoice_sent',
      invoice_econnector_accepted: 1,
      invoice_cns_original_current: Number(saas),
    });
    // Without stored originals the call answers null, so `?.names` gives the undefined that the
    // table expects.
    expect((await ask('find-cns-originals', { documentId }))?.names).toEqual(originals);
    // The signed XML must not end up in either table, whether or not its PDFs were kept as a file.
    expect(JSON.stringify([db.all`SELECT * FROM cns_sends`, db.all`SELECT * FROM invoices`])).not.toContain(
      'signedXml',
    );

    const cancel = { invoiceId, identifiantExterneDocumentAnnule: documentId, motif: 'Erreur <1>', saas };
    // The document belongs to the first invoice, so naming it together with another invoice has to
    // fail.
    const other = await addInvoice(ask);
    await expect(ask('cancel-cns-invoice', { ...cancel, invoiceId: other.invoiceId })).rejects.toThrow(
      'cns_document_not_held',
    );
    await expect((await userWithout('invoice.delete'))('cancel-cns-invoice', cancel)).rejects.toThrow(
      'permission_denied',
    );
    // With its documents taken away, the CNS answers that it doesn't know this one. That refusal
    // is returned, not thrown, and the invoice has to stay. The documents are put back afterwards
    // so that the same cancellation can succeed.
    const held = cns.documents.splice(0);
    expect(await ask('cancel-cns-invoice', cancel)).toMatchObject({
      statut: false,
      anomalies: [{ motif: 'Document inconnu' }],
    });
    expect(await rowOf(ask, invoiceId)).toBeDefined();
    cns.documents.push(...held);
    await ask('cancel-cns-invoice', cancel);
    expect(held[0]?.withdrawnFor).toBe('Erreur <1>');
    expect(await rowOf(ask, invoiceId)).toBeUndefined();
  },
);

test('the own client deposits and cancels too', async () => {
  const cns = depositedDocuments();
  const { ask } = await soapPractice(documentModels(cns));
  // Fixed bytes replace the printing of the PDF, so this test needs no real desktop window.
  Object.assign(desktop(), { hidden: { pdf: async () => Buffer.from('%PDF-1.4') } });
  const { invoiceId, identifiantExterneDocument } = await addInvoice(ask);
  await ask('CNS-send-mh', { invoiceId, identifiantExterneDocument });
  expect(await rowOf(ask, invoiceId)).toMatchObject({ invoice_econnector_accepted: 1 });
  // 250 characters go in and 200 arrive: the reason is shortened on this road, not refused.
  const motif = 'x'.repeat(250);
  await ask('cancel-cns-invoice', {
    invoiceId,
    identifiantExterneDocumentAnnule: identifiantExterneDocument,
    motif,
    provider: 'soap',
  });
  expect(cns.documents[0]?.withdrawnFor).toHaveLength(200);
  expect(await rowOf(ask, invoiceId)).toBeUndefined();
});

test('only an accepted deposit locks the invoice, and a lost answer waits for the user', async () => {
  const { ask, cns, econnector, pdf } = await econnectorPractice();
  const deposit = await addInvoice(ask);
  const { invoiceId } = deposit;
  // Both failures happen before anything reaches the CNS: first the PDF can't be made, then the
  // SaaS road has no signed-in session. Neither may leave an open send behind, because that would
  // block the next attempt.
  pdf.mockRejectedValueOnce(new Error('no browser'));
  await expect(ask('econnector-send-mh', deposit)).rejects.toThrow('cns_memoire_pdf');
  await expect(ask('econnector-send-mh', { ...deposit, saas: true })).rejects.toThrow(
    'econnector_signed_out',
  );
  expect(await ask('get-open-memoire-sends')).toEqual([]);

  // The document arrives but its answer is lost. The second attempt meets the same refusal, and
  // the count of one document shows that nothing was sent twice.
  econnector.local.next('cut');
  await expect(ask('econnector-send-mh', deposit)).rejects.toThrow('cns_document_unconfirmed');
  await expect(ask('econnector-send-mh', deposit)).rejects.toThrow('cns_document_unconfirmed');
  expect(cns.documents).toHaveLength(1);
  expect(await ask('get-open-memoire-sends')).toEqual([{ invoiceId, state: 'unknown' }]);
  expect(await rowOf(ask, invoiceId)).toMatchObject({ invoice_has_econnector_response: 0 });
  // The user's finding takes the place of the lost answer: the row now carries the id of the
  // document at the CNS.
  await ask('econnector-resolve-memoire-send', { invoiceId, received: true });
  expect(await rowOf(ask, invoiceId)).toMatchObject({ invoice_econnector_document_id: cns.documents[0]?.id });

  // With the connector closed, the request can't have arrived. Unlike a cut answer, this leaves
  // nothing for the user to settle.
  await econnector.local.close();
  await expect(ask('econnector-send-mh', await addInvoice(ask))).rejects.toThrow('cns_document_unreachable');
  expect(await ask('get-open-memoire-sends')).toEqual([]);
});

test('a cancellation whose answer was lost isn’t sent again, and the user settles it', async () => {
  const { ask, cns, econnector, userWithout } = await econnectorPractice();
  const deposits = [await addInvoice(ask), await addInvoice(ask), await addInvoice(ask)];
  for (const deposit of deposits) await ask('econnector-send-mh', deposit);
  // Binds each invoice to its own cancellation, so the same request can be repeated below. The
  // cast restores the tuple of three that `map` turns into a plain array.
  const [confirmed, released, earlier] = deposits.map(({ invoiceId, identifiantExterneDocument: id }) => ({
    invoiceId,
    cancel: () =>
      ask('cancel-cns-invoice', { invoiceId, identifiantExterneDocumentAnnule: id, motif: 'Erreur' }),
  })) as [Cancelled, Cancelled, Cancelled];
  const settle = ({ invoiceId }: Cancelled, isWithdrawn: boolean, as = ask) =>
    as('settle-memoire-cancellation', { invoiceId, isWithdrawn });

  // After the cut, the documents are removed before the second attempt. Had that attempt reached
  // the CNS, it would have answered with a refusal; the unchanged `cns_withdrawal_unconfirmed`
  // shows that it wasn't sent.
  for (const each of [confirmed, released]) {
    econnector.local.next('cut');
    await expect(each.cancel()).rejects.toThrow('cns_withdrawal_unconfirmed');
    const held = cns.documents.splice(0);
    await expect(each.cancel()).rejects.toThrow('cns_withdrawal_unconfirmed');
    cns.documents.push(...held);
  }
  await expect(settle(confirmed, true, await userWithout('invoice.delete'))).rejects.toThrow(
    'permission_denied',
  );
  // `true` completes the cancellation and removes the invoice. `false` further down frees the
  // other invoice for a new attempt, which then reaches the CNS and succeeds.
  await settle(confirmed, true);
  expect(await rowOf(ask, confirmed.invoiceId)).toBeUndefined();
  await settle(released, false);
  expect(await released.cancel()).toMatchObject({ statut: true });

  // Earlier versions stored nothing of a lost answer, and the CNS refuses the second cancellation.
  cns.documents.splice(0);
  // No lost answer is on record for this invoice, but the CNS has refused its cancellation. That
  // must be enough for the user to settle it.
  expect(await earlier.cancel()).toMatchObject({ statut: false });
  await settle(earlier, true);
  expect(await rowOf(ask, earlier.invoiceId)).toBeUndefined();
});

interface Cancelled {
  invoiceId: number;
  cancel(): Promise<unknown>;
}

test('what the CNS prints is checked first, and details go into their fields or the free text', async () => {
  const { ask, db, cns } = await econnectorPractice();
  await deploy(ask);
  const deposit = { ...(await addInvoice(ask, 2)), saas: true };
  // A telephone number of 25 digits is too long to print, which the refusal reports as a contact
  // of the doctor.
  db.run`UPDATE doctors SET telephone = ${'1'.repeat(25)}`;
  db.run`UPDATE invoices SET data = json_set(data, '$[1].dent', '11, 12', '$[1].lieuExecution', '03')`;
  await expect(ask('econnector-send-mh', deposit)).rejects.toMatchObject({
    detail: {
      contacts: [{ owner: 'doctor', field: 'telephone' }],
      lines: [
        { line: 2, rule: 'dent' },
        { line: 2, rule: 'lieuExecution' },
      ],
    },
  });

  // The telephone number and the two earlier faults are still stored, yet without `saas` just the
  // number `1,5` is reported.
  db.run`UPDATE invoices SET data = json_set(data, '$[1].number', '1,5')`;
  await expect(ask('econnector-send-mh', { ...deposit, saas: false })).rejects.toMatchObject({
    detail: { contacts: [], lines: [{ line: 2, rule: 'number', value: '1,5' }] },
  });

  db.run`UPDATE doctors SET telephone = NULL, bank_details = '<p>LU00 &amp; {matricule}</p>'`;
  const details = { medecin_prescripteur: 'Dr Thill', date_ordonnance: '5/3/2025' };
  // One act line is removed but the invoice's amount isn't touched: 21.00 less the 500 cents paid
  // leaves 16.00 to pay. `905` has to be read as 09:05.
  db.run`UPDATE invoices SET data = json_set(json_remove(data, '$[1]'), '$[0].timeOfService', '905'),
    created_at = '2025-03-04 10:00:00', details = ${JSON.stringify(details)},
    patient_amount = 500, paid_by_patient_at = '2025-03-06 10:00:00'`;
  await ask('econnector-send-mh', deposit);
  const { xml } = cns.documents[0]!;
  expect(
    ['texteLibreMedical', 'dateOrdonnance', 'acompteADeduire', 'aPayer', 'acquitte'].map((name) =>
      text(xml, name),
    ),
  ).toEqual(['Méd. prescripteur : Dr Thill', '2025-03-05', '5.00', '16.00', 'false']);
  expect([text(xml, 'dateDebut'), text(xml, 'heure')]).toEqual(['2025-03-04', '09:05:00']);
  // The first line of the transfer text is the request to pay, so the bank details are at index 1.
  expect(text(xml, 'texteLibreVirement').split('\n')[1]).toBe('LU00 & 1985031512345');
});

test('an invoice that the CNS holds, or may hold, is not corrected, deleted or claimed a second way', async () => {
  const { ask, cns, econnector } = await econnectorPractice();
  const [deposit, converted, claimed] = [await addInvoice(ask), await addInvoice(ask), await addInvoice(ask)];
  const { invoiceId: id } = deposit;
  const convert = { ...(await commandOf(ask, 'econnector')), convertInvoiceId: id };
  // Kept as functions, so that each change can be tried twice: while the deposit is unconfirmed
  // and after it is accepted. The first names a second invoice as well, which has to survive
  // because it is used further down.
  const changes = [
    () => ask('mark-invoices-as-deleted', { ids: [converted.invoiceId, id] }),
    () => ask('mark-invoices-as-fully-deleted', { ids: [id] }),
    () => ask('update-invoice-codes', { invoiceId: id, codes: [act()] }),
    () => ask('change-invoice-created-at', { id, newTime: '2026-02-01' }),
    () => ask('write-direct-payment', convert),
  ];
  econnector.local.next('cut');
  await expect(ask('econnector-send-mh', deposit)).rejects.toThrow('cns_document_unconfirmed');
  // Kept apart from `changes`, since handing the invoice to another payer is tried here just while
  // the deposit is open.
  const handOn = () => ask('change-invoice-payer', { id, newPayerId: 1 });
  for (const change of [...changes, handOn]) await expect(change()).rejects.toThrow('cns_deposit_open');
  await ask('econnector-resolve-memoire-send', { invoiceId: id, received: true });
  for (const change of changes) await expect(change()).rejects.toThrow('invoice_at_cns');

  // This lost answer doesn't make the call fail, but the open direct payment still keeps the same
  // invoice from being deposited.
  econnector.local.next('cut');
  await ask('write-direct-payment', { ...convert, convertInvoiceId: converted.invoiceId });
  await expect(ask('econnector-send-mh', converted)).rejects.toThrow('direct_payment_open');

  // An invoice handed to another payer can't be sent as a memoire. Once it is on a statement, that
  // becomes the reason given instead.
  await ask('change-invoice-payer', { id: claimed.invoiceId, newPayerId: 1 });
  await expect(ask('econnector-send-mh', claimed)).rejects.toThrow('cns_memoire_not_sendable');
  await ask('add-cns-releves', { kind: 'tp' });
  await expect(ask('econnector-send-mh', claimed)).rejects.toThrow('invoice_on_statement');
  // One deposit and one direct payment have arrived in all; none of the refused attempts got
  // through.
  expect([cns.documents.length, cns.payments.length]).toEqual([1, 1]);
});

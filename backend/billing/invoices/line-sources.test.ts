/*
 * Follows lines from a pre-invoice or an estimate into an invoice and checks what becomes of their
 * sources. `linesFrom` marks lines with where they came from, and `sourcesOf` collects these marks
 * when `bill` sends them. A pre-invoice can be billed once, while an estimate stays and gathers
 * the ids of its invoices.
 */
import { expect, test } from 'vitest';
import { blankCodeLine, type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { linesFrom, sourcesOf } from '#shared/billing/line-sources.ts';
import { billingPractice } from '../testing.ts';

const act = (tarif: string): CnsCodeLine => ({ ...blankCodeLine('1'), code: 'C1', tarif });

/** A practice with what its screens do between opening a pre-invoice or an estimate and billing it. */
function practice() {
  const { ask, db } = billingPractice();
  const preview = async (...codesCNS: CnsCodeLine[]) => {
    await ask('add-invoice-preview', { patientId: 1, codesCNS, totalAmount: totalOf(codesCNS) });
    // Takes the first of the list as the one just added, so it relies on the newest coming first.
    const [{ id, created_at, data }] = (await previews()) as [Awaited<ReturnType<typeof previews>>[number]];
    return linesFrom({ kind: 'preview', id, created_at }, readInvoiceData(data)!.lines);
  };
  const previews = () => ask('get-invoice-previews-by-patient', { patientId: 1 });
  const estimate = async (...codesCNS: CnsCodeLine[]) => {
    await ask('add-estimation', { patientId: 1, codesCNS });
    const [{ id, created_at, data }] = (await estimates()) as [Awaited<ReturnType<typeof estimates>>[number]];
    return linesFrom({ kind: 'estimate', id, created_at }, readInvoiceData(data)!.lines);
  };
  const estimates = () => ask('queue-patient-estimations', { patientId: 1 });
  // By default each call has a new key and counts as a new request. Tests pass a key to repeat a
  // request or to correct it with a higher attempt.
  const bill = (lines: CnsCodeLine[], requestKey: string = crypto.randomUUID(), requestAttempt = 1) =>
    ask('add-facture-classique', {
      ...{ patient_id: 1, data: writeClassicData(lines), totalAmount: totalOf(lines) },
      ...{ sources: sourcesOf(lines), requestKey, requestAttempt },
    });
  // Counts what is still open, pre-invoices first, then estimates.
  const waiting = async () => [(await previews()).length, (await estimates()).length];
  return { ask, db, preview, estimate, bill, waiting };
}

test('an invoice settles every source of its lines, and no other', async () => {
  const { db, preview, estimate, bill, waiting } = practice();
  const lines = [
    await preview(act('10,00'), act('20,00')),
    await preview(act('30,00')),
    await preview(act('1')),
  ];
  const [first, second] = [await estimate(act('500,00')), await estimate(act('600,00'))];
  // The acts of the third pre-invoice and of the first estimate were removed again.
  await bill([lines[0]![1]!, ...lines[1]!, ...second]);
  // One billed act is enough to settle the first pre-invoice, though it had two. The third
  // pre-invoice and the first estimate gave no line, so one of each still waits.
  expect(await waiting()).toEqual([1, 1]);
  // The marks serve the request only and are not stored with the acts.
  expect(db.value`SELECT data FROM invoices`).not.toContain('sources');
  // The second estimate is billed again and lists both invoices; the first lists only this one.
  await bill([...first, ...second]);
  expect(db.all`SELECT converted_to_invoice_id AS ids FROM dent_estimations`).toEqual([
    { ids: '[2]' },
    { ids: '[1,2]' },
  ]);
});

test('a pre-invoice is billed once, also when its id is given again', async () => {
  const { ask, preview, bill, waiting } = practice();
  const lines = await preview(act('10,00'));
  const { invoiceId } = await bill(lines, 'here');
  // Under its own key the request may be repeated or corrected, although the pre-invoice is
  // already settled.
  expect(await bill(lines, 'here')).toEqual({ invoiceId });
  const corrected = lines.map((line) => ({ ...line, tarif: '12,00' }));
  expect(await bill(corrected, 'here', 2)).toEqual({ invoiceId });
  const refused = { code: 'source_gone', detail: { invoiceId } };
  // Another key is a second billing. The refusal names the invoice that took the pre-invoice.
  await expect(bill(lines, 'there')).rejects.toMatchObject(refused);

  // The changed `created_at` stands for an older pre-invoice that had the same id. An id alone
  // doesn't identify a source.
  const next = (await preview(act('40,00'))).map((line) => ({
    ...line,
    sources: [{ ...line.sources![0]!, created_at: '2020-01-01 00:00:00' }],
  }));
  await expect(bill(next)).rejects.toMatchObject({ code: 'source_gone', detail: { invoiceId: undefined } });
  // The refused call left the pre-invoice waiting.
  expect(await waiting()).toEqual([1, 0]);
  await ask('delete-invoice-preview', { ids: [1] });
  // A caller that sends only the id of a deleted pre-invoice is refused too.
  await expect(
    ask('add-facture-classique', {
      patient_id: 1,
      data: writeClassicData(next),
      totalAmount: 4000,
      invoicePreviewId: 1,
    }),
  ).rejects.toThrow('source_gone');
});

test('an estimate that was billed since it was opened is billed again only knowingly', async () => {
  const { ask, db, estimate, bill } = practice();
  // 0 says that the estimate had no invoice when it was opened.
  const opened = (await estimate(act('500,00'))).map((line) => ({
    ...line,
    sources: line.sources!.map((source) => ({ ...source, latestInvoiceId: 0 })),
  }));
  const { invoiceId } = await bill(opened, 'here');
  // The invoice made under the same key doesn't count against its own correction; under a new key
  // it does.
  expect(await bill(opened, 'here', 2)).toEqual({ invoiceId });
  await expect(bill(opened)).rejects.toMatchObject({ code: 'source_gone', detail: { invoiceId } });
  // Reading the estimate again gives the id of its latest invoice. Sending that shows that the
  // user knows of it, so a second invoice is allowed.
  const { latest_invoice_id: latestInvoiceId } = (await ask('get-estimation', { id: 1 }))!;
  await bill(opened.map((line) => ({ ...line, sources: [{ ...line.sources[0]!, latestInvoiceId }] })));
  expect(db.value`SELECT converted_to_invoice_id FROM dent_estimations`).toBe('[1,2]');
});

test('a pre-invoice stands for the estimate that it was made from', async () => {
  const { ask, estimate, preview, bill, waiting } = practice();
  const treatment = await estimate(act('500,00'));
  // The lines keep their link to the estimate, which stops waiting while the pre-invoice stands
  // for it.
  const stored = await preview(...treatment);
  expect(await waiting()).toEqual([1, 0]);
  await ask('delete-invoice-preview', { ids: [1] });
  // Without the pre-invoice the estimate is open again, but lines taken from the deleted one can't
  // be billed.
  expect(await waiting()).toEqual([0, 1]);
  await expect(bill(stored)).rejects.toThrow('source_gone');
  const again = await preview(...treatment);
  // The pre-invoice can still be billed after its estimate was deleted.
  await ask('delete-estimations', { ids: [1] });
  await bill(again);
  expect(await waiting()).toEqual([0, 0]);
});

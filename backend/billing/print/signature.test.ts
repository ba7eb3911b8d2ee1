/*
 * Prints one invoice before and after signatures are switched on, with all steps sharing one
 * practice's database. Storing an image alone changes nothing on paper, so the order of the steps
 * is part of what is checked.
 */
import { expect, test } from 'vitest';
import { billingPractice, invoiceOf } from '../testing.ts';
import { printedInvoice } from './printed-invoice.ts';

test('a printed invoice is signed on request, but not the one for the CNS', async () => {
  const { ask, db } = billingPractice();
  const { invoiceId: id } = await ask('add-facture-classique', invoiceOf(['10,00']));
  const [image, transparentImage] = ['data:image/jpeg;base64,AAAA', 'data:image/png;base64,BBBB'];
  const settings = { image, transparentImage, removeWhiteBg: true, widthMm: 44 };
  await ask('save-document-signature', settings);
  expect((await ask('get-printed-invoice', { id })).html).not.toContain('alt="signature"');

  await ask('save-signature-on-invoices', { value: true });
  const signed = `src="${transparentImage}" alt="signature" style="max-width:44mm;max-height:26mm"`;
  expect((await ask('get-printed-invoice', { id })).html).toContain(signed);
  expect(await ask('get-printed-invoices', { ids: [id] })).toContain(signed);
  const several = await ask('get-printed-invoices', { ids: [id, id, id] });
  // Splitting gives one piece more than there are matches: the image data stands in the page once
  // (2 pieces), while the three copies have a signature each (4 pieces).
  expect([several.split(transparentImage).length, several.split('alt="signature"').length]).toEqual([2, 4]);
  // Without a print choice the page stays unsigned, although the setting is on.
  expect(printedInvoice(db, id).html).not.toContain('alt="signature"');

  await expect(
    ask('save-document-signature', { ...settings, image: 'https://elsewhere.example/a.png' }),
  ).rejects.toMatchObject({ code: 'invalid_input' });
});

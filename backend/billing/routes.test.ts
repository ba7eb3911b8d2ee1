/*
 * Sends real HTTP requests to a started server and compares status and body with a table of
 * expected answers. All requests go to the same doctor's database, one after another, and later
 * rows build on what earlier ones stored. Adding, removing or moving a row can therefore change
 * the ids, counts and totals expected further down.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startTestServer } from '../server/testing.ts';
import { fillPractice, invoiceOf } from './testing.ts';

async function servedPractice() {
  const practice = await startTestServer();
  // Registered right after the start, so the server is stopped even when a check fails.
  onTestFinished(() => practice.stop());
  const [here] = practice.doctors;
  fillPractice(here.db);
  return async (call: string, body?: unknown) => {
    // A call is written as method and path with one space between, as in "GET invoices/2".
    const [method, path] = call.split(' ');
    const answer = await fetch(`http://127.0.0.1:${here.port}/api/${path}`, {
      method,
      headers: {
        authorization: here.token,
        ...(body !== undefined && { 'content-type': 'application/json' }),
      },
      body: JSON.stringify(body),
    });
    // A body that isn't JSON, such as an empty one, becomes null, so the status can still be
    // compared.
    return [answer.status, await answer.json().catch(() => null)];
  };
}

const invoice = invoiceOf(['53,68']);
/**
 * Only the code of a refusal is compared; the rest of its body is left open.
 */
const refused = (code: string) => ({ refusal: { code } });

test('other programs bill by the addresses of a doctor, with flags as numbers and without what is empty', async () => {
  const ask = await servedPractice();
  // The fee is given as 5 and stored as 500, just as the invoice's '53,68' becomes 5368.
  const fee = { code: 'R', desc: 'Frais de rappel', tarif: 5 };
  const preview = { patientId: 1, codesCNS: [fee], totalAmount: 500 };
  const methods = 'settings/payment-methods-interface-settings';
  // The header names the columns but no act follows, so the import answers with a problem in row
  // 4, the first one after these three.
  const noActs = 'version;1\nvalable_depuis;2026-01-01\ncode;libelle;coefficient;nomenclature';
  // Invoice 1 is changed to 12.50 before the fee of 5 is added, which makes 17.50 to pay. The `s`
  // flag lets the pattern run across line breaks.
  const withChild = { html: expect.stringMatching(/Frais de rappel.*À payer<\/th><td>17,50 €/s) };

  // The first three rows create invoices 1 to 3, and the fee becomes invoice 4. Invoice 3 is
  // deleted later: it still appears in the list, where the preview comes first with a null id, but
  // its 5368 is missing from the total of 1250 + 5368 + 500 = 7118.
  const cases: [call: string, body: unknown, status: number, answer: unknown][] = [
    ['POST invoices/classic', { ...invoice, v2: 0, requestKey: '' }, 200, { invoiceId: 1 }],
    ['POST invoices/classic-aaa', { ...invoice, requestKey: '', failFast: true }, 200, { invoiceId: 2 }],
    ['POST invoices/classic-paid-patient', { ...invoice, paidByPatient: 5368, method: 'cash' }, 200, {}],
    ['GET invoices/2', undefined, 200, { invoice_payment_method: 'aaa', invoice_cns_amount: 5368 }],
    ['PUT invoices/2/change-payer', { newPayerId: null }, 200, { changes: 1 }],
    [
      'PUT invoices/1/codes',
      { codes: [{ code: null, desc: 'Rapport', tarif: 12.5 }] },
      200,
      { success: true },
    ],
    ['PUT invoices/1/codes', { codes: [{ ...fee, tarif: '-1' }] }, 422, refused('invalid_input')],
    ['POST invoices/child', { parentInvoiceId: 1, data: {} }, 422, refused('invoice_without_acts')],
    ['POST invoices/child', { parentInvoiceId: 1, patientId: 1, data: fee }, 200, { invoiceId: 4 }],
    ['GET invoices/1/printed', undefined, 200, withChild],
    ['PUT invoices/mail-sent', { ids: [1, null] }, 200, { changes: 1 }],
    ['PUT invoices/1/change-paid-by-patient', { time: '2026-02-31', paymentMethod: 'cash' }, 422, {}],
    ['PUT invoices/3/reset-paid-by-patient', undefined, 200, { changes: 1 }],
    ['GET invoices/3', undefined, 200, { invoice_changes_history: expect.stringContaining('"cash"') }],
    ['PUT invoices/delete', { ids: [3] }, 200, { changes: 1 }],

    ['POST invoices-preview', preview, 200, { invoiceId: { lastInsertRowId: 1, changes: 1 } }],
    ['POST invoices-preview', { ...preview, patientId: 9 }, 422, refused('patient_not_found')],
    ['GET invoices-preview/patient/1', undefined, 200, [{ id: 1, total_amount: 500 }]],
    ['GET invoices?shape=list', undefined, 200, [null, 4, 3, 2, 1].map((id) => ({ invoice_id: id }))],
    ['GET invoices/keys?order=total', undefined, 200, { total: 1250 + 5368 + 500 }],
    ['GET invoices/newest?patientId=2', undefined, 200, []],
    [
      'GET invoices/reports',
      undefined,
      200,
      [{ patient_name_surname: 'Élise Muller' }, {}, { invoice_id: 1 }],
    ],
    ['GET invoices/count?paidSince=', undefined, 200, expect.any(Array)],
    ['GET invoices/last-id', undefined, 200, 4],
    ['GET invoices/first-classic', undefined, 200, { id: 1, is_pid: 0 }],

    ['POST cns-codes', { code: 'X1', desc: 'Rapport', coefficient: '10,5', send_to_cns: 1 }, 201, null],
    ['PUT cns-codes/X1', { code: 'X1', desc: 'Rapport', coefficient: '10,5', send_to_cns: null }, 200, null],
    ['PUT cns-codes-templates/9', { name: 'Visite', codes: '[]' }, 422, refused('template_not_found')],
    ['PUT nomenclature', { text: noActs }, 200, { problems: [{ row: 4, column: 'code' }] }],
    ['POST other-payers', { short_name: 'Foyer', address: '' }, 201, { id: 6 }],
    ['PUT other-payers/9', { short_name: 'Autre' }, 404, { message: 'Payer not found' }],
    ['POST payer-organizations', { name: 'Foyer' }, 201, { id: 1 }],
    ['PUT patients/1/payer-organizations', { organizationIds: [1, 1, 0, 9] }, 200, { success: true }],
    ['GET patients/1/payer-organizations', undefined, 200, [{ id: 1 }]],
    ['PUT patients/9/payer-organizations', { organizationIds: [1] }, 422, refused('patient_not_found')],
    [`PUT ${methods}/5`, { history_pid: 0, new_classic: 1 }, 200, { history_pid: 0, new_classic: 1 }],
    [`POST ${methods}`, { label: ' ' }, 422, { error: 'EMPTY_LABEL' }],
    [`DELETE ${methods}/99`, undefined, 200, { deleted: false, reason: 'NOT_FOUND' }],
  ];
  // The requests must not run in parallel, since ids are given out in the order of the rows.
  for (const [call, body, status, answer] of cases) {
    // The call stands on both sides so that a failure shows which row it was. Objects may have
    // more fields than expected, but arrays must have the same length.
    expect({ call, answer: await ask(call, body) }).toMatchObject({ call, answer: [status, answer] });
  }
});

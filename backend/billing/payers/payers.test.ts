/*
 * Exercises the rules for payers, payment methods, shared organisations, bank accounts, addressees
 * and permissions through the operations that a page calls. Each test builds its own practice with
 * billingPractice() and sends named operations through `ask`, so a refusal shows up as a rejected
 * promise carrying its code. Where a state has to be set up directly, a test writes to `db`; the
 * organisation test adds a second doctor to see what crosses from one practice to the other.
 * Patients 1 and 2, payer 2 and account 101 come with the practice or the new doctor and are not
 * created by name here.
 */
import { expect, test } from 'vitest';
import { addDoctor } from '../../app/testing.ts';
import { createDoctor } from '../../doctors/doctors.ts';
import { getInvoiceAddressees } from '../print/invoice-document.ts';
import { billingPractice, fillPractice, invoiceOf } from '../testing.ts';

test('a payer has a name of his own, and the CNS keeps the names of its payers', async () => {
  const { ask } = billingPractice();
  // Names are compared in lower case, so 'aaa' collides with the existing 'AAA'.
  await expect(ask('create-payer', { short_name: 'aaa' })).rejects.toThrow('payer_name_taken');
  const foyer = await ask('create-payer', { short_name: 'Foyer', address: 'L-1' });
  expect(foyer).toMatchObject({ is_cns: 0, rappels: 1 });
  // Sending a payer's own name again is no collision, because the check skips the payer's own id.
  expect(await ask('update-payer', { id: foyer.id, short_name: 'Foyer', address: 'L-2' })).toMatchObject({
    address: 'L-2',
  });
  // Without an address in the call, the coalesce in the update keeps 'L-2'.
  expect(await ask('update-payer', { id: foyer.id, short_name: 'Foyer S.A.' })).toMatchObject({
    address: 'L-2',
  });
  // Payer 2 belongs to the CNS: the new name is dropped without an error, while the address from
  // the same call is saved.
  expect(await ask('update-payer', { id: 2, short_name: 'Autre', address: 'L-3' })).toMatchObject({
    short_name: 'AAA',
    address: 'L-3',
  });
  // The name 'X' is free and the update touches no row; the refusal comes from reading payer 99
  // back afterwards.
  await expect(ask('update-payer', { id: 99, short_name: 'X' })).rejects.toThrow('payer_not_found');
});

test('a method of the doctor’s own can be renamed, and deleted until somebody pays by it', async () => {
  const { ask } = billingPractice();
  const cash = (await ask('get-payment-methods-interface-settings', {})).find(({ name }) => name === 'cash')!;
  // The name 'cash' lacks the prefix of a doctor's own methods, so the label sent here is ignored
  // and stays null. The false for `new_pid` is stored as 0, and `new_classic`, which isn't sent,
  // stays 1.
  const changed = await ask('set-payment-methods-interface-settings', {
    id: cash.id,
    new_pid: false,
    label: 'Espèces',
  });
  expect(changed).toMatchObject({ label: null, new_pid: 0, new_classic: 1 });
  expect(await ask('delete-payment-method', { id: cash.id })).toEqual({ deleted: false, reason: 'BUILT_IN' });

  // addPaymentMethod stores a label just as it receives it, so the spaces around ' Mobile ' must
  // be gone before it is called.
  const payconiq = await ask('add-payment-method', { label: ' Mobile ' });
  const { id } = payconiq;
  expect(payconiq).toMatchObject({ label: 'Mobile', new_classic: 1 });
  // A new label leaves the name alone, which matters because paid invoices refer to the method by
  // that name.
  expect(await ask('set-payment-methods-interface-settings', { id, label: 'Téléphone' })).toMatchObject({
    label: 'Téléphone',
    name: payconiq.name,
  });
  const payment = { paidByPatient: 1000, method: payconiq.name!, bankAccountId: null };
  // This payment writes the method's name into an invoice, which is what blocks the deletion that
  // follows.
  await ask('add-invoice-as-paid-by-patient', { ...invoiceOf(['10,00']), ...payment });
  expect(await ask('delete-payment-method', { id })).toEqual({ deleted: false, reason: 'IN_USE' });
  const unused = await ask('add-payment-method', { label: 'Chèque' });
  await ask('delete-payment-method', { id: unused.id });
  expect(await ask('get-payment-methods-interface-settings', {})).not.toContainEqual(unused);
});

test('the doctors of a computer share an organisation: found once, adopted once, renamed everywhere', async () => {
  const here = billingPractice();
  const colleague = addDoctor();
  fillPractice(colleague.db, colleague.doctor);
  const theirs = await colleague.ask('add-payer-organization', {
    name: 'Ville de Käerjeng',
    city: 'Bascharage',
  });
  // The search ignores case and accents: 'kaer' finds 'Käerjeng'. The hit is foreign because so
  // far it stands only with the colleague.
  expect(await here.ask('search-payer-organizations', { q: 'kaer' })).toMatchObject([
    { uuid: theirs.uuid, isForeign: true },
  ]);

  // Passing the uuid adopts the colleague's organisation. A second call with the same uuid returns
  // the row already adopted, and its other name 'Autre' is not taken over.
  const own = await here.ask('add-payer-organization', { name: theirs.name, uuid: theirs.uuid! });
  expect(await here.ask('add-payer-organization', { name: 'Autre', uuid: theirs.uuid! })).toEqual(own);
  expect(await here.ask('search-payer-organizations', { q: 'BASCH' })).toMatchObject([{ isForeign: true }]);
  expect(await here.ask('search-payer-organizations', { q: '' })).toMatchObject([{ isForeign: false }]);
  // The copies are tied together by the uuid, so renaming one changes the colleague's too, while
  // his row keeps its own id.
  await here.ask('update-payer-organization', { id: own.id, name: 'Commune' });
  expect(await colleague.ask('search-payer-organizations', { q: 'comm' })).toMatchObject([
    { id: theirs.id, isForeign: false },
  ]);

  // The repeated id is stored once and the unknown 99 is dropped without an error.
  await here.ask('set-patient-payer-organizations', { id: 1, organizationIds: [own.id, own.id, 99] });
  expect(await here.ask('get-patient-payer-organizations', { id: 1 })).toMatchObject([{ id: own.id }]);
});

test('the accounts of a new doctor are saved as the page sends them: all that it got, with one change', async () => {
  const { doctor, db, ask } = billingPractice();
  db.run`DELETE FROM doctors`;
  createDoctor(doctor, { title: 'Dr', name: 'Anna', surname: 'Weber' });
  const accounts = await ask('get-doctor-bank-accounts', {});
  // The whole list goes back as it was read, with a single difference: account 101 gets 'LU12' and
  // the others are sent null. Reading it again must give exactly this list.
  const data = accounts.map((account) => ({ ...account, details: account.id === 101 ? 'LU12' : null }));
  await ask('save-doctor-bank-accounts', { data });
  expect(await ask('get-doctor-bank-accounts', {})).toEqual(data);
  expect(data.filter(({ is_cns }) => is_cns === 1)).toHaveLength(1);
});

test('an invoice is addressed to the guardian and the organisation that pays', async () => {
  const { db, ask } = billingPractice();
  const { invoiceId: id } = await ask('add-facture-classique', invoiceOf(['10,00']));
  // Patient 1 has neither a guardian nor an organisation yet. The left joins must still return the
  // invoice, with null in those columns.
  expect(await ask('get-invoice', { id })).toMatchObject({
    patient_birth_date: '1985-03-15',
    patient_no_matricule: 0,
    guardian_patient_id: null,
    payer_org_id: null,
  });
  const { id: organization } = await ask('add-payer-organization', { name: 'Ville' });
  await ask('set-patient-payer-organizations', { id: 1, organizationIds: [organization] });
  // The relation is written from the guardian's side: patient 2 has patient 1 as his ward. It must
  // count the same as a 'guardian' row written from patient 1's side.
  db.run`INSERT INTO patient_relations (patient_id, related_patient_id, relation_type) VALUES (2, 1, 'ward')`;
  // The invoice itself hasn't changed; guardian and organisation are looked up whenever it is
  // read.
  expect(await ask('get-invoice', { id })).toMatchObject({
    guardian_surname: 'Thill',
    payer_org_name: 'Ville',
  });
  // Patient 1 is asked for twice but comes back once. Patient 2 takes part in the relation as the
  // guardian, so he has none himself.
  expect(getInvoiceAddressees(db, [1, 2, 1])).toEqual([
    { patientId: 1, guardianId: 2, payerOrganizationId: organization },
    { patientId: 2, guardianId: null, payerOrganizationId: null },
  ]);
});

test('who may not delete invoices or change their day is refused, but may restore them', async () => {
  const { ask, userWithout } = billingPractice();
  const { invoiceId: id } = await ask('add-facture-classique', invoiceOf(['10,00']));
  const asHelp = await userWithout('invoice.delete', 'invoice.edit_created_at');
  await expect(asHelp('change-invoice-created-at', { id, newTime: '2026-01-01' })).rejects.toThrow(
    'permission_denied',
  );
  await expect(asHelp('mark-invoices-as-deleted', { ids: [id] })).rejects.toThrow('permission_denied');
  // The deletion was refused, so this invoice was never marked as deleted; restoring it still
  // counts one row.
  expect(await asHelp('remove-deleted-at-from-invoices', { ids: [id] })).toEqual({ changes: 1 });
  expect((await ask('get-invoice', { id })).invoice_created_at).not.toBe('2026-01-01');
});

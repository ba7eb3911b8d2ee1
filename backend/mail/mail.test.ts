/*
 * Exercises the mail calls as a signed-in user makes them, from the demo mailbox and its drafts to
 * the documents of a patient's record that can be attached. Most tests open a practice first and
 * then go through an `ask` function, so that one call's answer supplies the refs and ids for the
 * next. Two go a different way: a repeated draft save is dispatched directly to set its key, and
 * the check on the expected doctor goes over HTTP to a running test server.
 */
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { dispatch } from '../app/dispatch.ts';
import { addDoctor } from '../app/testing.ts';
import { invoiceOf } from '../billing/testing.ts';
import { demoDoctors } from '../core/data/demo-practice.ts';
import { startTestServer } from '../server/testing.ts';
import { createUser } from '../users/users.ts';
import { mailPractice } from './testing.ts';

test('the demo’s mailbox works without a server', async () => {
  await mailPractice();
  const ask = await addDoctor(demoDoctors[0]).userWithout();
  const { accounts, hiddenPracticeEmails } = await ask('mail-accounts');
  expect([accounts.length, hiddenPracticeEmails.length]).toEqual([1, 1]);
  const accountId = accounts[0]!.id;
  const list = async (folder: string) => (await ask('mail-messages', { accountId, folder })).items;
  // The list is newest first, and the seed dates its messages 1, 4 and 13 hours back, so the
  // forged one comes third.
  const [first, , forged] = await list('INBOX');
  expect((await ask('mail-message', { ref: forged!.ref })).message).toMatchObject({
    senderVerified: false,
    attachments: [{ kind: 'blocked' }],
  });
  const carried = [{ ref: first!.ref, partId: '1' }];
  // The send names the draft that it came from. The next line expects that draft to be gone, and
  // the file carried over from the inbox to count as an attachment of the sent message.
  await ask('mail-send', { accountId, to: 'a@example.org', carried, draft: (await list('Drafts'))[0]!.ref });
  expect([await list('Drafts'), (await list('Sent'))[0]]).toMatchObject([[], { hasAttachments: true }]);
  await expect(ask('mail-move', { refs: [first!.ref], toFolder: 'Sent' })).rejects.toThrow('mail_invalid');
});

test('a draft keeps the files that its writer attached, whatever they are', async () => {
  await mailPractice();
  const { doctor, userWithout } = addDoctor(demoDoctors[0]);
  const ask = await userWithout();
  const accountId = (await ask('mail-accounts')).accounts[0]!.id;
  const files = [{ name: 'page.html', data: btoa('<p>Bonjour</p>') }];
  const { ref: first } = await ask('mail-draft-save', { accountId, files });
  const carried = [{ ref: first!, partId: '1' }];
  // The same file is refused when the save doesn't name the draft that holds it, and accepted
  // below when it does. Without that link, an HTML page is treated like any file carried over from
  // a message.
  await expect(ask('mail-draft-save', { accountId, carried })).rejects.toThrow('mail_blocked');
  const { ref } = await ask('mail-draft-save', { accountId, carried, draft: first });
  const { message } = await ask('mail-message', { ref: ref! });
  expect(message.attachments).toMatchObject([{ name: 'page.html' }]);

  // Its answer was lost, and the draft whose file it carries is gone by now.
  const caller = { window: 'w', address: null, doctor, password: 'administrator', key: 'one-key' };
  // Both dispatches use the key "one-key", so the second must give the stored answer. A save that
  // ran again would at least return another ref, as each new message gets a random id.
  const save = () =>
    dispatch('mail-draft-save', { accountId, carried: [{ ref, partId: '1' }], draft: ref }, caller);
  const stored = await save();
  expect(await save()).toEqual(stored);
});

test('an address leads to its patient and to the family', async () => {
  const { ask, db } = await mailPractice();
  // Patient 2 has patient 1 as guardian and contact 1 as child. The address of patient 1 must
  // therefore lead to both patients, to the second one only through the family.
  db.script(`INSERT INTO patient_contacts (id, name, email) VALUES (1, 'Anne Thill', 'anne@example.org');
    INSERT INTO patient_relations (patient_id, related_patient_id, related_contact_id, relation_type)
    VALUES (2, 1, NULL, 'guardian'), (2, NULL, 1, 'child')`);
  // The address is asked in capitals and answered under its lowercase form.
  expect((await ask('mail-match', { addresses: ['ELISE@example.org'] })).matches).toMatchObject({
    'elise@example.org': [
      { patientId: 1, via: 'patient', birthDate: '1985-03-15' },
      { patientId: 2, via: 'family' },
    ],
  });
  // The query matches the patient's name, but the address suggested is that of the related
  // contact.
  expect((await ask('mail-recipients', { query: 'jos' })).suggestions).toEqual([
    {
      ...{ email: 'anne@example.org', name: 'Anne Thill', of: ['Thill Jos'], kind: 'family' },
      patients: [{ name: 'Thill Jos', birthDate: '1962-11-07' }],
    },
  ]);
});

test('each kind of document of a record can be attached', async () => {
  const { ask } = await mailPractice();
  const patientId = 1;
  await ask('add-facture-classique', invoiceOf(['50,00']));
  await ask('add-estimation', {
    patientId,
    codesCNS: [{ ...blankCodeLine('1'), code: 'DC1', tarif: '50,00' }],
  });
  // A first line of 81 characters is expected as 79 and an ellipsis, which makes a title of 80.
  const medicationBlocks = [{ line1: 'P'.repeat(81) }, { line1: 'Ibuprofène' }];
  await ask('add-medications-list', { patientId, medicationBlocks, attached_text: 'Avec de l’eau' });
  // The title comes from the first line that has any text: the blank line and the tags are
  // dropped, the tab becomes a space, and "Trois jours" stays out.
  await ask('add-text', { patientId, text: ' \n<p>Repos</p>\tstrict \nTrois jours' });
  // Markup alone leaves no words for a title, so the general "Lettre" is expected.
  await ask('add-text', { patientId, text: '<br>', is_letter: true });
  const [test] = await ask('get-cns-codes-official-analyses');
  await ask('add-analyses', { patientId, analysesBlocks: [{ cnsCodeId: test!.id }] });
  await ask('add-certificate-presence-by-patient-id', { patientId });
  const { types } = await ask('mail-record-documents', { patientId });
  expect(types.map(({ kind, documents }) => [kind, ...documents.map(({ title }) => title)])).toEqual([
    ['invoices', expect.stringMatching(/^Facture N° /)],
    ['devis', 'Devis N° 1'],
    ['medications', `${'P'.repeat(79)}…`],
    ['analyses', test!.label],
    ['prescriptions', 'Repos strict'],
    ['letters', 'Lettre'],
    ['certPresence', 'Attestation de présence'],
  ]);
  // Being listed doesn't prove that a document can be produced, so the first of each kind is
  // opened as well.
  for (const { kind, documents } of types) {
    const file = await ask('mail-record-document-file', { patientId, kind, documentId: documents[0]!.id });
    expect(await text(file.open().body), kind).toMatch(/Muller/i);
  }
});

test('a letter to two colleagues can be attached with the address of either, or with none for the patient', async () => {
  const { ask } = await mailPractice();
  const doctors = ['Rue Haute', 'Rue Basse'].map((st, at) => ({ id: at + 1, s: `Collègue ${at}`, st }));
  await ask('add-text', {
    patientId: 1,
    text: `Chers collègues, ${'je vous adresse '.repeat(9)}`,
    is_letter: true,
    letter_recipients: { patient_copies: 1, doctors },
  });
  const { types } = await ask('mail-record-documents', { patientId: 1 });
  const letters = types[0]!.documents;
  const endings = ['Collègue 0', 'Collègue 1', 'Patient'];
  // One stored letter gives three entries, one for each colleague and one for the patient, in the
  // order of `endings`.
  for (const [at, { id: documentId, addressee }] of letters.entries()) {
    const mark = { patientId: 1, kind: 'letters', documentId, addressee };
    const { document } = await ask('prepare-dossier-document-email', mark);
    expect(document?.fileName).toMatch(new RegExp(`^Chers collègues.*… – ${endings[at]}.pdf$`));
    const page = await text((await ask('mail-record-document-file', mark)).open().body);
    // Expects [true, false] for the first colleague, [false, true] for the second and [false,
    // false] for the patient's copy, so no copy shows the address of another addressee.
    expect(doctors.map(({ st }) => page.includes(st))).toEqual([at === 0, at === 1]);
  }
});

test('a sick leave can be attached whole, or as the copy that keeps the diagnosis from the employer', async () => {
  const { ask } = await mailPractice();
  const patientId = 1;
  await ask('add-certificate-travail-by-patient-id', { patientId, icd10Code: 'F32.1' });
  const { types } = await ask('mail-record-documents', { patientId });
  const [whole, employers] = types[0]!.documents;
  expect([whole, employers].map((copy) => copy?.title)).toEqual([
    'Certificat d’incapacité de travail – Volets 1 à 3, avec le diagnostic',
    'Certificat d’incapacité de travail – Volet 2, pour l’employeur',
  ]);
  const pageOf = async (addressee?: number) => {
    // Both copies are asked for under the id of the whole certificate, and only the addressee
    // tells them apart. Without one, the whole certificate comes back.
    const mark = { patientId, kind: 'certTravail', documentId: whole!.id, addressee };
    const file = await ask('mail-record-document-file', mark);
    const page = await text(file.open().body);
    return ['F32.1', 'Volet 1', 'Volet 2 à', 'Volet 3 à'].filter((part) => page.includes(part));
  };
  expect(await pageOf()).toEqual(['F32.1', 'Volet 1', 'Volet 2 à', 'Volet 3 à']);
  // Neither the diagnosis code nor the other two parts may appear in the employer's copy.
  expect(await pageOf(employers!.addressee)).toEqual(['Volet 2 à']);
});

test('the practice server refuses a mail request that expects another doctor', async () => {
  const { doctors, stop } = await startTestServer();
  const [here, colleague] = doctors;
  await createUser(here, 'chef');
  const askFor = async (doctor: string) => {
    // Token, password and port stay the same in both requests. Only the expected doctor differs,
    // so the 403 must come from that header.
    const headers = { authorization: here.token, 'x-user-password': 'chef', 'x-mail-doctor': doctor };
    return (await fetch(`http://127.0.0.1:${here.port}/api/mail/accounts`, { method: 'POST', headers }))
      .status;
  };
  const statuses = [await askFor(here.doctor), await askFor(colleague.doctor)];
  // Stopped before the assertion, so that a failing one doesn't leave the server running.
  await stop();
  expect(statuses).toEqual([200, 403]);
});

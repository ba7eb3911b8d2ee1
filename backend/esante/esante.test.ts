import { spawnSync } from 'node:child_process';
import { X509Certificate } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { dispatch } from '../app/dispatch.ts';
import { esantePractice, PIN } from './testing.ts';

const byMatricule = (matricule: string) => ({ matricule, lastname: '', firstname: '', birthDate: '' });
/**
 * Compares the code and the given details only; other fields of the error don't matter.
 */
const refusal = (code: string, detail = {}) => expect.objectContaining({ code, ...detail });

test('the card signs in, and its PIN is asked again after every failure', async () => {
  const { ask, standIn, folder } = await esantePractice();
  const find = () => ask('find-shared-patients', byMatricule('1962110754321'));
  await expect(find()).rejects.toEqual(refusal('esante_pin_needed'));
  // Entering a wrong PIN succeeds, because the card first sees it at the next search.
  await ask('enter-esante-pin', { pin: '000000' });
  await expect(find()).rejects.toEqual(refusal('esante_pin_wrong'));
  // The refused PIN is forgotten, so a repeated search can't use up another of the card's tries.
  await expect(find()).rejects.toEqual(refusal('esante_pin_needed'));
  await ask('enter-esante-pin', { pin: PIN });
  expect(await find()).toMatchObject([
    { lastname: 'Thill', dspId: expect.stringContaining('^^^&1.3.182.2.4.2&ISO') },
  ]);
  const signIns = () => standIn.requests.filter(({ url }) => url.pathname.includes('UserSAML')).length;
  // The searches that failed sent no sign-in, and the next search below reuses this one, so the
  // count stays at 1.
  expect(signIns()).toBe(1);
  await find();
  expect(signIns()).toBe(1);

  const { body } = standIn.requests.find(({ url }) => url.pathname.includes('UserSAML'))!;
  const certificate = /<wsse:BinarySecurityToken[^>]*>([^<]+)</.exec(`${body}`)![1]!;
  writeFileSync(join(folder, 'c.pem'), new X509Certificate(Buffer.from(certificate, 'base64')).toString());
  // Tells xmlsec1 which Id attributes the signature's references point to; without them it can't
  // find the signed elements.
  const ids = '--id-attr:Id Body --id-attr:Id Timestamp --id-attr:Id BinarySecurityToken';
  const options = `--verify --pubkey-cert-pem c.pem ${ids} -`.split(' ');
  const verify = (input: string) => spawnSync('xmlsec1', options, { cwd: folder, input }).status;
  // The message as sent verifies with status 0. One changed digit in the doctor's health id must
  // give 1, which shows that the id lies within the signed part.
  expect([verify(`${body}`), verify(`${body}`.replace('9900000001', '9900000002'))]).toEqual([0, 1]);
});

const patientOf = async (ask: Awaited<ReturnType<typeof esantePractice>>['ask']) => {
  await ask('enter-esante-pin', { pin: PIN });
  const [patient] = await ask('find-shared-patients', byMatricule('1962110754321'));
  return patient!;
};
const cda = (sectionText: string) => ({
  level: '3' as const,
  sectionTitle: 'Synthèse',
  sectionText,
  entries: [
    {
      code: '8480-6',
      codeSystem: '2.16.840.1.113883.6.1',
      displayName: 'Systolique',
      value: '128',
      unit: 'mm[Hg]',
      valueType: 'PQ' as const,
    },
  ],
});

test('a document whose answer was lost is stored once, and a changed one replaces it', async () => {
  const { ask, standIn, record } = await esantePractice();
  const patient = await patientOf(ask);
  const send = async (subject: string, text: string) => {
    // Entered before every send, because the lost answer of the previous one has dropped the PIN.
    await ask('enter-esante-pin', { pin: PIN });
    await ask('send-shared-cda', { patient, subject, metadata: { documentTitle: 'Lettre' }, cda: cda(text) });
  };
  // Every letter is sent twice with the same subject and text, the first time with its answer cut.
  // 200 sends must leave 100 documents.
  for (let upload = 0; upload < 100; upload++) {
    standIn.next('cut', 'POST /dsp-xdsrep');
    await expect(send(`letter ${upload}`, `Lettre ${upload}`)).rejects.toEqual(
      refusal('service_outcome_unknown'),
    );
    await send(`letter ${upload}`, `Lettre ${upload}`);
  }
  expect(record.documents).toHaveLength(100);

  standIn.next('cut', 'POST /dsp-xdsrep');
  await expect(send('summary', 'Avant')).rejects.toThrow();
  await send('summary', 'Après');
  const listed = await ask('find-shared-documents', { dspId: patient.dspId });
  // "Avant" was stored although its answer was lost, so 100 letters and two versions make 102
  // documents. The list leaves out the replaced version and shows 101.
  expect([record.documents.length, listed.length]).toEqual([102, 101]);
  const read = await ask('read-shared-document', {
    dspId: patient.dspId,
    documentUniqueId: listed.at(-1)!.documentUniqueId,
  });
  expect(Buffer.from(read.base64, 'base64').toString()).toContain('<paragraph>Après</paragraph>');
});

test('a failure under status 200 is a failure, and names nobody', async () => {
  const { ask, record } = await esantePractice();
  const patient = await patientOf(ask);
  record.errors.push('XDSRegistryBusy');
  const sending = ask('send-shared-cda', {
    patient,
    subject: 's',
    metadata: { documentTitle: 'L' },
    cda: cda('x'),
  });
  await expect(sending).rejects.toEqual(
    refusal('esante_failed', { detail: expect.objectContaining({ code: 'XDSRegistryBusy' }) }),
  );
  // The same promise is awaited again, which gives the same error, now to search its whole detail
  // for the name.
  expect(JSON.stringify((await sending.catch((error) => error)).detail)).not.toContain('PINTO');
});

test.each([
  [
    'the platform’s person is somebody else',
    { firstName: 'Marie', birthDate: '19850102' },
    'esante_patient_differs',
  ],
  ['only a person can tell', { firstName: '.' }, 'esante_patient_unsure'],
])('a summary stays here when %s', async (_, stranger, code) => {
  const { ask, record, db } = await esantePractice();
  // Changes the person on the platform only, so that the comparison with the patient kept here
  // fails or stays undecided.
  Object.assign(record.patients[0]!, stranger);
  await ask('save-adult-patient-summary', { patientId: 1, data: { allergy1Agent: 'Pénicilline' } });
  await ask('enter-esante-pin', { pin: PIN });
  await expect(ask('send-adult-patient-summary', { patientId: 1 })).rejects.toEqual(refusal(code));
  // This operation answers with success false where the other one rejects. Its error is a text
  // from failureText, such as PATIENT_DIFFERS_IN_ESANTE, not the refusal's code.
  const posted = await ask('post-adult-patient-summary', { patientId: 1, data: {}, pinCode: PIN });
  expect(posted).toMatchObject({ success: false, error: expect.stringMatching(/^PATIENT_/) });
  expect(record.documents).toHaveLength(0);
  // No date of sending may be set, or the summary would count as sent.
  expect(db.value`SELECT sent_to_esante_at FROM adult_patient_summary`).toBeNull();
});

// In the first row no card bears every word of the doctor's name, so all cards are offered. In the
// second, "Anna Marie Weber" contains every word of "Anna Weber", so two different holders fit and
// neither is chosen.
test.each([
  ['Schmit', 'the doctor has married', { firstName: 'Tom', surname: 'Beispill', pin: '999999' }],
  ['Weber', 'a namesake’s is there too', { firstName: 'Anna Marie', surname: 'Weber', pin: '999999' }],
])('no card gets a PIN until the doctor says which is hers: Anna %s, since %s', async (surname, _, other) => {
  const { ask } = await esantePractice([other, { firstName: 'Anna', surname, pin: PIN }]);
  await ask('enter-esante-pin', { pin: PIN });
  const find = () => ask('find-shared-patients', byMatricule('1962110754321'));
  const question = await find().catch((error) => error);
  expect(question).toMatchObject({ code: 'esante_card_unknown' });
  const { card } = question.detail.cards.find(
    ({ holder }: { holder: string }) => holder === `Anna ${surname}`,
  );
  await ask('keep-esante-card', { card });
  // The PIN is not entered again: the question about the card came before any card was given it,
  // and has not used it up.
  expect(await find()).toHaveLength(1);
});

test('a PDF comes back as it was sent, with blanks at its end', async () => {
  const { ask, doctor, record } = await esantePractice();
  const { match: _, ...patient } = await patientOf(ask);
  // The two-byte é, the line ends and the closing blanks would each change if the file were
  // decoded as text or trimmed on its way.
  const pdf = Buffer.from('%PDF-1.4 é \r\n\r\n  ');
  const caller = { window: 'test', address: null, doctor, password: null };
  const input = { patient, metadata: { documentTitle: 'Lettre' }, subject: 'pdf' };
  await dispatch('send-shared-pdf', input, { ...caller, transfer: { upload: Readable.from([pdf]) } });
  const { dspId } = patient;
  const { uniqueId: documentUniqueId, entryUuid } = record.documents[0]!;
  const read = await ask('read-shared-document', { dspId, documentUniqueId });
  expect([read.mimeType, Buffer.from(read.base64, 'base64')]).toEqual(['application/pdf', pdf]);

  const replacing = { ...input, documentEntryUuid: entryUuid, subject: 'other' };
  await dispatch('send-shared-pdf', replacing, { ...caller, transfer: { upload: Readable.from([pdf]) } });
  // Sending with the first document's entry UUID replaces it: the old one is found only under
  // Deprecated, and the plain search below finds just the new one.
  expect(await ask('find-shared-documents', { dspId, status: 'Deprecated' })).toMatchObject([
    { documentUniqueId },
  ]);
  expect(await ask('find-shared-documents', { dspId })).toHaveLength(1);
});

test('a search by name shows everybody, and a closed record opens with the patient’s own password', async () => {
  const { ask, record } = await esantePractice();
  const [jos] = record.patients;
  record.patients.push({ ...jos!, matricule: '1962110798765', firstName: 'Jean', password: 'secret' });
  await ask('enter-esante-pin', { pin: PIN });
  const people = await ask('find-shared-patients', {
    ...{ matricule: '', lastname: 'Thill', firstname: 'J', birthDate: '19621107' },
  });
  // The first name "J" is only a beginning, and both people who fit it are returned, in the
  // record's order.
  expect(people.map(({ firstname }) => firstname)).toEqual(['Jos', 'Jean']);
  const { dspId } = people[1]!;
  await expect(ask('find-shared-documents', { dspId })).rejects.toEqual(refusal('esante_access_forbidden'));
  // The forbidden access has dropped the PIN too, so it is needed again beside the patient's
  // password.
  await ask('enter-esante-pin', { pin: PIN });
  await ask('enter-presence-password', { dspId, password: 'secret' });
  // An empty list is the success here: the record is open and holds no documents, where it was
  // refused before.
  expect(await ask('find-shared-documents', { dspId })).toEqual([]);
  expect(await ask('check-shared-record-access', { dspId })).toMatchObject({ ehr: { read: 'true' } });
});

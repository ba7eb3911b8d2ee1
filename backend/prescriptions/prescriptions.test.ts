import { expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { serverCertificate } from '../../stand-ins/cns/certificates.ts';
import { testStandIn } from '../../stand-ins/testing.ts';
import { monographs, prescriptionCheck } from '../../stand-ins/vidal.ts';
import { testPractice } from '../app/testing.ts';
import { insert } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testPkcs12 } from '../doctors/testing.ts';

/**
 * The card matters to the check further down, which expects the birth date 1893-12-01, the first
 * eight digits of the matricule, and the gender FEMALE. Further input such as drafts or an
 * attached text goes in through the second argument of prescribe.
 */
function withPatient() {
  const here = testPractice();
  const card = { matricule: '1893120105732', title: 'Madame', name: 'Ana', surname: 'Muller', address: '' };
  const patientId = insert(here.db, 'patients', card);
  const prescribe = (medicationBlocks: { line1: string; line2?: string }[], more = {}) =>
    here.ask('add-medications-list', { patientId, medicationBlocks, ...more });
  const rows = () => here.ask('get-medications-list-by-patient-id', { patientId });
  const texts = () => here.ask('get-texts-by-patient-id', { patientId });
  return { ...here, patientId, prescribe, rows, texts };
}

test('a prescription is stored, edited and deleted together with its attached text', async () => {
  const { ask, prescribe, rows, texts } = withPatient();
  // The block with a blank first line is dropped, so two rows come back for three blocks. The
  // attached text is split into trimmed lines, and its empty line is kept: 'a\n b \n\nc' becomes
  // a, b, an empty line and c.
  const saved = await prescribe([{ line1: 'A' }, { line1: '  ' }, { line1: 'B', line2: 'le soir' }], {
    attached_text: 'a\n b \n\nc',
    remarques: 'kept',
  });
  expect(saved).toEqual({ id: 1, uploaded_at: null, backend_prescription_id: null });
  expect(await rows()).toMatchObject([{ full_name: 'A', instructions: '' }, { full_name: 'B' }]);

  // Only the blocks are named here. The remarks and the link to the attached text must survive in
  // the metadata, whereas valid_until is written as null when it is left out.
  await ask('update-medications-list', { id: 1, medicationBlocks: [{ line1: 'C' }] });
  const [row, ...others] = await rows();
  expect([row!.full_name, others]).toEqual(['C', []]);
  expect(JSON.parse(row!.meta!)).toEqual({ valid_until: null, remarques: 'kept', attached_text_id: 1 });
  expect((await texts())[1]).toMatchObject({
    list: ['a', 'b', '', 'c'],
    is_letter: null,
    meta: expect.stringContaining('"attached_to_medication_id":1'),
  });

  // Deleting the list takes its attached text along. The next id is still 2, so the number of a
  // deleted prescription isn't given out again.
  await ask('delete-medications-list', { id: 1 });
  expect([await rows(), await texts()]).toEqual([[], {}]);
  await expect(ask('update-medications-list', { id: 1, medicationBlocks: [] })).rejects.toThrow(
    'prescription_missing',
  );
  expect(await ask('get-medications-list-next-id')).toBe(2);
});

test('a prescription takes its drafts along, but not what a colleague has added to them', async () => {
  const { ask, patientId, prescribe } = withPatient();
  const draft = (prescription_type_id: number, text: string) =>
    ask('update-auto-saving', { patientId, prescription_type_id, text });
  await draft(1, 'Repos');
  await draft(2, '[{"line1":"A"},{"line1":"B"}]');
  // The second draft is issued as it stood with A alone, although B is stored by now. That is the
  // state in which a colleague has added a line since the print step opened.
  const drafts = { 1: 'Repos', 2: '[{"line1":"A"}]' };
  // 'never' is no valid time, so the call fails and both drafts must still be there.
  await expect(prescribe([{ line1: 'A' }], { drafts, valid_until: 'never' })).rejects.toThrow();
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toHaveLength(2);
  // The first draft was issued whole and disappears. Of the second only A was issued, so B stays
  // behind as the single remaining draft.
  await prescribe([{ line1: 'A' }], { drafts });
  expect(await ask('get-auto-savings-by-patient-id', { patientId })).toMatchObject([
    { text: '[{"line1":"B"}]' },
  ]);
});

test('what is being printed at two workstations is stored once, and may be prescribed again later', async () => {
  const { ask, patientId, prescribe, rows } = withPatient();
  const text = '[{"line1":"A"}]';
  // Both workstations hold the same draft text, and that text is what marks the draft as issued.
  // The second attempt is therefore refused, until the draft has been written again.
  const write = () => ask('update-auto-saving', { patientId, prescription_type_id: 2, text, base: '' });
  await write();
  await prescribe([{ line1: 'A' }], { drafts: { 2: text } });
  await expect(prescribe([{ line1: 'A' }], { drafts: { 2: text } })).rejects.toThrow('prescription_issued');
  await write();
  await prescribe([{ line1: 'A' }], { drafts: { 2: text } });
  expect(await rows()).toHaveLength(2);
});

test('a write that fails half-way leaves nothing behind', async () => {
  const { ask, db, prescribe, rows, texts } = withPatient();
  await prescribe([{ line1: 'A' }]);
  // The store inserts the list row before its lines, so an abort at the first line strikes when
  // part of the write is already done. Only a rollback of the whole transaction can pass this
  // test.
  db.script(
    `CREATE TRIGGER full BEFORE INSERT ON medication_details BEGIN SELECT raise(ABORT, 'disk full'); END`,
  );
  await expect(prescribe([{ line1: 'B' }], { attached_text: 'text' })).rejects.toThrow();
  await expect(
    ask('update-medications-list', { id: 1, medicationBlocks: [{ line1: 'B' }] }),
  ).rejects.toThrow();
  expect([await rows(), await texts()]).toMatchObject([[{ full_name: 'A' }], {}]);
  // Counts the tables directly, so that rows which the list operations would leave out are seen
  // too: no text and one list make 1.
  expect(db.value`SELECT (SELECT count(*) FROM texts) + count(*) FROM medications_list`).toBe(1);
});

test('an edit keeps what it does not name, but neither the patient app’s copy nor an unknown date that was changed', async () => {
  const { ask, db, patientId, texts } = withPatient();
  // The row is planted directly, with an unknown date and a copy already uploaded.
  const meta = '{"date_unknown":true,"letter_recipients":{"patient_copies":2}}';
  const id = insert(db, 'texts', {
    patient_id: patientId,
    created_at: '2020-01-01 00:00:00',
    meta,
    uploaded_at: '2020-01-02',
  });
  // Only the hour changes, and the day is what counts, so date_unknown stays. The upload mark goes
  // with any edit, since the uploaded copy no longer matches.
  await ask('update-text', { id, text: 'a', created_at: '2020-01-01 09:00:00' });
  expect((await texts())[id]).toMatchObject({
    uploaded_at: null,
    meta: expect.stringContaining('date_unknown'),
  });
  // A different day means that the date is now known, so the mark goes. The recipients stay,
  // because the edit doesn't name them.
  await ask('update-text', { id, text: 'a', created_at: '2021-05-05 09:00:00' });
  expect(JSON.parse((await texts())[id]!.meta!)).toEqual({
    valid_until: null,
    letter_recipients: { patient_copies: 2 },
  });
});

test('the suggestion is the pin, else the most frequent instructions, else the latest', async () => {
  const { ask, prescribe, rows } = withPatient();
  // Leaves x and y with two uses each and z with one. The tie goes to y, which was used later,
  // while z is the latest of all but too rare to win.
  for (const line2 of ['x', 'x', 'y', 'y', 'z']) await prescribe([{ line1: 'A', line2 }]);
  const id = (await rows())[0]!.medication_id!;
  const suggestion = () => ask('get-suggested-instruction', { id });
  expect(await suggestion()).toEqual({ instructions: 'y', pinned: false });
  // An empty pin is still a pin: it must win over y and not be taken for a missing one.
  await ask('set-default-instruction', { id, instructions: '' });
  expect(await suggestion()).toEqual({ instructions: '', pinned: true });
  await ask('clear-default-instruction', { id });
  // List 4 is the second one with y. Without it y has one use left against two for x, so x becomes
  // the suggestion.
  await ask('delete-medications-list', { id: 4 });
  expect(await suggestion()).toEqual({ instructions: 'x', pinned: false });
});

test('a lab template keeps its lines however they are named, and an unknown one is refused', async () => {
  const { ask } = withPatient();
  const id = await ask('add-prescription-template-analyses', { name: 'Bilan', blocks: [{ cnsCodeId: 7 }] });
  // One line is named as the composer has it and the other as the list returns it; both must end
  // up as code ids.
  await ask('update-prescription-template-analyses', {
    id,
    name: 'Bilan',
    blocks: [{ cnsCodeId: 7 }, { code_id: 8 }],
  });
  // Without blocks only the name changes, and the two lines stay.
  await ask('update-prescription-template-analyses', { id, name: 'Annuel' });
  await expect(ask('update-prescription-template-analyses', { id, name: 'x', blocks: [{}] })).rejects.toThrow(
    'invalid_input',
  );
  // The block is valid here, so the refusal comes from the unknown id alone.
  await expect(
    ask('update-prescription-template-analyses', { id: 99, name: 'x', blocks: [{ code_id: 8 }] }),
  ).rejects.toThrow('prescription_template_missing');
  expect(await ask('get-prescription-template-analyses')).toMatchObject([
    { code_id: 7, analyse_list_name: 'Annuel' },
    { code_id: 8 },
  ]);
});

test('the check presents the doctor’s certificate, names what it cannot check, and never passes a failure as a report', async () => {
  const { ask, db, patientId } = withPatient();
  const { ca, ...identity } = serverCertificate();
  const service = await testStandIn('VUZO_VIDAL', prescriptionCheck, {
    ...identity,
    requestCert: true,
    rejectUnauthorized: false,
  });
  vi.stubEnv('VUZO_VIDAL_CA', ca);
  // Medicine 101 leads to product 11, while 103 leads to an entry whose vmp_id is 0 and can't be
  // checked.
  db.script(`INSERT INTO medications_esante_registry (id, name, vmp_id) VALUES (1, 'A', 11), (2, 'B', 22), (3, 'C', 0);
    INSERT INTO medications (id, esante_id) VALUES (101, 1), (103, 3)`);
  // The third drug also names entry 2, which has product 22, yet it is expected among those not
  // checked: its medicationId decides.
  const drugs = [{ medicationId: 101 }, { medicationId: 101 }, { medicationId: 103, esanteId: 2 }];
  const check = (more = {}) =>
    ask('check-prescription-with-vidal', {
      patientId,
      drugs,
      chronicDrugs: [{ esanteId: 1 }, { esanteId: 2 }],
      weeksOfAmenorrhea: 12,
      ...more,
    });
  expect(await check()).toEqual({ code: 'VIDAL_SAAS_P12_REQUIRED' });

  // Base64 takes the place of the desktop's encryption, so that the certificate settings can be
  // stored and read back in a test.
  setDesktop({ secure: { encrypt: btoa, decrypt: atob } } as unknown as Desktop);
  const file = testPkcs12().file.toString('base64');
  await ask('econnector-saas-p12-settings-set', {
    p12AuthBase64: file,
    p12AuthPassword: 'secret',
    p12SignBase64: file,
    p12SignPassword: 'secret',
  });
  expect(await check()).toEqual({
    html: expect.stringContaining('3 ligne(s) reçue(s), dont 1 en double'),
    notChecked: [drugs[2]],
  });
  expect(String(service.requests[0]!.body)).toContain(
    '1893-12-01T00:00:00</dateOfBirth><gender>FEMALE</gender><weeksOfAmenorrhea>12<',
  );
  expect(await check({ weeksOfAmenorrhea: 50 })).toHaveProperty('html');
  // With the uncheckable drug alone there is nothing to send, and the answer is a code instead of
  // an empty report.
  expect(await check({ drugs: [drugs[2]], chronicDrugs: [] })).toHaveProperty(
    'code',
    'VIDAL_NOTHING_TO_CHECK',
  );
  service.next('refuse');
  await expect(check()).rejects.toThrow('service_');
  // A check stores nothing there, so a lost one is asked again.
  service.next('cut');
  expect(await check()).toHaveProperty('html');

  await testStandIn('VUZO_VIDAL_MONOGRAPHS', monographs);
  expect((await ask('get-vidal-monograph', { vmpId: 11 })).html).toContain('Produit 11');
});

test('a page of the medicines service keeps the address it gives its relative ones', async () => {
  const { ask } = withPatient();
  const pages = ['', '<base href="/look/"><img>', '<base target="_self"><img>'];
  const { address } = await testStandIn('VUZO_VIDAL_MONOGRAPHS', ({ url }) => ({
    body: pages[Number(url.pathname.slice(1))],
  }));
  const baseOf = async (vmpId: number) =>
    /<base href="([^"]+)"/.exec((await ask('get-vidal-monograph', { vmpId })).html)?.[1];
  expect(await baseOf(1)).toBe(new URL('/look/', address).href);
  expect(await baseOf(2)).toBe(new URL('/2', address).href);
});

/*
 * Calls the operations by name on a test practice, and looks into the database where the answers
 * don't show enough. The first two tests follow a lab request through its changes and through
 * writes that fail halfway. The other two render pages before and after a template is edited, to
 * show which pages depend on which template.
 */
import { expect, test } from 'vitest';
import { renderRecord } from '#shared/documents/pages/render.ts';
import { printable } from '#shared/documents/print.ts';
import { renderLetter } from '#shared/letters/letter.ts';
import { renderTextPrescription } from '#shared/prescriptions/pages.ts';
import { headOf } from '#shared/prescriptions/prescription.ts';
import { normalizeLetterDoctorRecipient } from '#shared/records/letter-recipients.ts';
import { testPractice } from '../app/testing.ts';
import { formStore } from '../documents/documents.ts';

function withPatient() {
  const here = testPractice();
  const { id } = here.db
    .run`INSERT INTO patients (title, address, surname, name, matricule) VALUES ('', '', 'Muller', 'Léa', '1985031512345')`;
  return { ...here, patientId: id };
}

test('a lab request is stored, replaced and deleted with its tests', async () => {
  const { ask, patientId } = withPatient();
  const [one, two, three] = (await ask('get-cns-codes-official-analyses')).map(({ id }) => ({
    cnsCodeId: id,
  }));
  const list = () => ask('get-analyses-list-by-patient-id', { patientId });
  // Asked before anything is stored, so that the id in the answer to the insert can be predicted.
  const id = await ask('get-analyses-list-next-id');

  // The second test comes before the first to show that the order of entry counts, not that of the
  // codes. The null between them must leave no line.
  const analysesBlocks = [two!, { cnsCodeId: null }, one!];
  expect(await ask('add-analyses', { patientId, analysesBlocks, remarques: 'À jeun' })).toEqual({
    id,
    uploaded_at: null,
    backend_prescription_id: null,
  });
  expect((await list()).map(({ code }) => code)).toEqual(['LAB02', 'LAB01']);

  // Unlike null, an id that matches no test is stored: its line comes back with a null `code_id`
  // and an empty code. The remark isn't sent again, and must survive.
  await ask('update-analyses', { id, analysesBlocks: [three!, { cnsCodeId: 9999 }] });
  expect(await list()).toMatchObject([
    { code: 'LAB03', analyse_list_meta: expect.stringContaining('À jeun') },
    { code_id: null, code: '' },
  ]);

  await ask('delete-analyses-list', { id });
  expect(await list()).toEqual([]);
  await expect(ask('update-analyses', { id, analysesBlocks })).rejects.toThrow('prescription_missing');
});

test('a request whose tests can’t be written leaves nothing behind', async () => {
  const { ask, db, patientId } = withPatient();
  const { id } = await ask('add-analyses', { patientId, analysesBlocks: [{ cnsCodeId: 1 }] });
  // Only the line for test 3 fails, after the request's row and perhaps the line for test 2 are
  // written. In SQLite, FAIL keeps what the statement has already changed and leaves the
  // transaction open, so just a rollback of the whole can remove it.
  db.script(
    `CREATE TRIGGER full BEFORE INSERT ON analyse_details WHEN new.cns_code_id = 3 BEGIN SELECT RAISE(FAIL, 'disk full'); END`,
  );
  const analysesBlocks = [{ cnsCodeId: 2 }, { cnsCodeId: 3 }];

  await expect(ask('add-analyses', { patientId, analysesBlocks })).rejects.toThrow('disk full');
  await expect(ask('update-analyses', { id, analysesBlocks, incident_number: 'U1' })).rejects.toThrow(
    'disk full',
  );
  // The failed insert left no second request, and the failed update changed neither the incident
  // number nor the single line for test 1.
  expect(db.all`SELECT id, incident_number FROM analyses_list`).toEqual([{ id, incident_number: null }]);
  expect(db.all`SELECT cns_code_id FROM analyse_details`).toEqual([{ cns_code_id: 1 }]);
});

test('an edited prescription template serves lab requests that are written as text', async () => {
  const { ask, patientId } = withPatient();
  const { id } = await ask('add-text', {
    patientId,
    text: 'Ferritine',
    is_analys: true,
    remarques: 'À jeun',
  });
  // Fetches the document context anew on each call, since a context from before the edit would
  // still hold the old template.
  const printed = async () => {
    const [entry] = Object.values(await ask('get-texts-by-patient-id', { patientId }));
    return printable(renderTextPrescription(entry!, await ask('get-document-context', { patientId })));
  };
  expect(await printed()).not.toContain('Cabinet du Parc');
  await ask('save-template', { name: 'ordonnance-medicale', html: '<body>Cabinet du Parc {data}</body>' });
  expect(await printed()).toMatch(/Cabinet du Parc .*Ferritine\s+À jeun/);
  expect(id).toBeGreaterThan(0);
});

test('an edited letter template serves letters and attendance certificates until it is restored', async () => {
  const { ask, db, patientId } = withPatient();
  const colleague = normalizeLetterDoctorRecipient({ id: -1, lines: ['Dr Kieffer', 'Wiltz'] });
  const head = headOf({
    created_at: '2026-03-04 10:00:00',
    incident_date: null,
    incident_number: null,
    meta: null,
  });
  // The text holds markup, an ampersand and a placeholder at once: the first two must be printed
  // as escaped characters, while the placeholder becomes the patient's name, Léa.
  const letter = async () =>
    printable(
      renderLetter('<b> & {patientName}', head, await ask('get-document-context', { patientId }), [
        colleague,
      ]),
    );
  await ask('add-certificate-presence-by-patient-id', { patientId });
  // Rendered before the edit, as the text that the restored template must reproduce exactly.
  const shipped = await letter();

  await ask('save-template', { name: 'lettre', html: '<body>Cabinet du Parc, {date} {text}</body>' });
  expect(await letter()).toMatch(
    /Cabinet du Parc, 04\/03\/2026 .*Dr Kieffer<br>Wiltz.*&#60;b&#62; &#38; Léa/,
  );
  // The certificate is read straight from its store and rendered with a fresh context. It must
  // show the edited `lettre` template, although it isn't a letter.
  const [row] = formStore('certPresence').list(db, [patientId]);
  const attendance = await renderRecord(
    'certPresence',
    row!,
    await ask('get-document-context', { patientId }),
  );
  expect(printable(attendance)).toMatch(/Cabinet du Parc.*CERTIFICAT DE PRÉSENCE/);

  expect(await ask('restore-templates')).toEqual({ restored: ['lettre'] });
  expect(await letter()).toBe(shipped);
  // Restoring adds to the history instead of clearing it: one save and one restore end with three
  // entries.
  expect(await ask('get-template-history', { name: 'lettre' })).toHaveLength(3);
  await expect(ask('save-template', { name: 'unknown', html: 'x' })).rejects.toThrow('not_found');
});

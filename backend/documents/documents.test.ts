/*
 * Calls the document operations by name and checks their answers together with the rows they leave
 * behind. `withPatient` opens a test practice with one patient, and `ask` then sends the calls as
 * its doctor. Where a test needs a row in a particular state, such as a sending under way or
 * broken JSON, it writes that row straight to the database and goes on through the operations. The
 * first two tests loop over the kinds, so a new kind is covered once it is in `documentKinds` and
 * `sampleBodies`.
 */
import { expect, onTestFinished, test } from 'vitest';
import { type DocumentKind, documentKinds, typesOf } from '#shared/documents/kinds/kinds.ts';
import { renderRecord } from '#shared/documents/pages/render.ts';
import { layoutOf, rowOf } from '#shared/documents/pages/row-of.ts';
import { printable } from '#shared/documents/print.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { type TestDoctor, testPractice } from '../app/testing.ts';
import { insert, listTableColumns } from '../core/database.ts';
import { onChange } from '../core/events.ts';
import { sampleBodies } from './demo/samples.ts';
import { pageContext } from './page-context.ts';
import { formStore, printedPatient } from './store.ts';

const kinds = Object.keys(documentKinds) as DocumentKind[];
const matricule = '1893120105732';
/**
 * `card` is spread last and uses column names, so its fields replace the defaults: `{ surname:
 * 'Weber' }` changes the surname and keeps the rest.
 */
const addCard = ({ db }: Pick<TestDoctor, 'db'>, card: object = {}) =>
  insert(db, 'patients', { matricule, title: '', name: 'Jean', surname: 'Muller', address: '', ...card });

function withPatient(card?: object) {
  const here = testPractice();
  return { ...here, patientId: addCard(here, card) };
}

test('the kinds and their layouts match the schema', () => {
  const { db } = testPractice();
  for (const { table, storage, isSentToCns = false } of Object.values<RecordKind>(recordKinds)) {
    const columns = listTableColumns(db, table);
    // The table name stands in both arrays so that a failure shows which table is wrong. A kind
    // that does not set `isSentToCns` must not have the `cns_send_state` column.
    expect([table, columns.includes('data_json'), columns.includes('cns_send_state')]).toEqual([
      table,
      storage === 'json',
      isSentToCns,
    ]);
  }
  // Columns that match are left out on both sides of the comparison; `\w+_at` covers `created_at`,
  // `sent_at` and `revoked_at`.
  const common = /^(id|patient_id|\w+_at|cns_\w+|identifiant_externe_document|replaced_by_id)$/;
  for (const kind of kinds) {
    const own = listTableColumns(db, recordKinds[kind].table).filter((column) => !common.test(column));
    // A kind without a type column adds nothing: `['data_json', []].flat()` is `['data_json']`.
    const json = ['data_json', typesOf(kind)?.column ?? []].flat();
    const written = layoutOf(kind) ? Object.keys(rowOf(kind, { accidentNumber: '' })) : json;
    // The imaging table has columns of older versions, which nothing reads.
    const older =
      kind === 'imagerie'
        ? ['doc_id', 'insuffisance_renale_dfg', 'autres', 'examens_anterieurs_pertinents']
        : [];
    // The equality works both ways: a column that no form writes fails, and so does a form field
    // without a column. Both lists are sorted because the order of columns does not matter.
    expect([...written.filter((column) => !common.test(column)), ...older].sort()).toEqual(own.sort());
  }
});

// The surname holds a tag and the first name a placeholder, to show that a patient's data is
// printed as text and is not filled in like the template around it.
test('every kind stores the row that its form previews, and prints it with no placeholder left', async () => {
  const { ask, db, patientId } = withPatient({ surname: 'Kovač <i>', name: '{date}' });
  for (const kind of kinds) {
    // A quarter to midnight is chosen on purpose: a time zone conversion that added one hour would
    // print 3 March, and the date check at the end of the loop would fail.
    const body = { ...sampleBodies('2026-03-02')[kind], createdAt: '2026-03-02 23:45:00' };
    const { lastInsertRowId: id } = await ask(`add-${recordKinds[kind].stem}-by-patient-id`, {
      patientId,
      ...body,
    });
    const row = formStore(kind).get(db, id)!;
    expect(row).toMatchObject(rowOf(kind, body, printedPatient(db, patientId)));

    const page = printable(await renderRecord(kind, row, pageContext(db, patientId)));
    // The style block goes with its content. Each tag becomes a space, so that digits in
    // neighbouring cells stay apart and can match the date pattern below.
    const text = page.replace(/<style>.*<\/style>/s, '').replace(/<[^>]+>/g, ' ');
    // The one placeholder allowed is the patient's own `{date}`, and it must be there: a template
    // that filled in values a second time would fail. The other words are what JavaScript leaves
    // when a missing or wrong value is joined into a text. `kind` names the failing document.
    expect(new Set(text.match(/\{\w+\}|undefined|\bnull\b|NaN|false|\[object/g)), kind).toEqual(
      new Set(['{date}']),
    );
    // The tag must arrive as character references, since a real `<i>` would have been removed with
    // the other tags above. Case is ignored, so a page may print the surname in capitals.
    expect(text, kind).toMatch(/Kovač &#60;i&#62;/i);
    if (kind !== 'demandesRitalinInitiale') expect(text, kind).toMatch(/02[ /]+03[ /]+2026/);
  }
});

test('an update clears what it leaves out but keeps the date, and each write announces its patient', async () => {
  const { ask, patientId, doctor } = withPatient();
  const changes: unknown[] = [];
  // `onChange` returns the function that ends the subscription, and it runs when the test
  // finishes, so the listener does not outlive it.
  onTestFinished(onChange((change) => changes.push(change)) as () => void);
  const createdAt = '2026-03-02 09:00:00';
  const body = { patientId, createdAt, case: true, caseNumber: 2, icd10Code: 'I10' };
  const { lastInsertRowId: id } = await ask('add-certificate-travail-by-patient-id', body);
  expect(await ask('get-certificate-travail', { id })).toMatchObject({ cas: 1, cas_number: 2 });
  // 30 February has the shape of a date but does not exist, so the input is refused before
  // anything is written.
  await expect(ask('update-certificate-travail', { id, incidentDate: '2026-02-30' })).rejects.toThrow(
    'invalid_input',
  );
  await ask('update-certificate-travail', { id, hospitalization: true });
  // The update named only `hospitalization`, so `case` falls back to 0, the number to null and the
  // code to an empty text. `created_at` is the exception and stays.
  expect(await ask('get-certificate-travail-by-patient-id', { patientId })).toMatchObject([
    { created_at: createdAt, hospitalization: 1, cas: 0, cas_number: null, icd10_code: '' },
  ]);
  expect(await ask('delete-certificate-travail', { id })).toEqual({ changes: 1 });
  expect(await ask('update-certificate-travail', { id })).toEqual({ changes: 0 });
  expect(await ask('get-certificate-travail', { id })).toBeNull();
  // The three announcements are the add, the successful update and the delete. The refused update
  // and the one on the deleted row announce nothing.
  expect(changes).toEqual(Array(3).fill({ kind: 'record', doctor, scope: { patientId } }));
});

test('a prescription gets the id that was announced, and an imaging update keeps an accident that it leaves out', async () => {
  const { ask, db, patientId } = withPatient();
  const { lastInsertRowId: first } = await ask('add-orthophonie-by-patient-id', { patientId });
  // With the newest row gone, the ids left in the table no longer show which one was given out
  // last. The announced id must still be the one that the next insert gets.
  db.run`DELETE FROM ordonnance_orthophonie WHERE id = ${first}`;
  const next = await ask('get-orthophonie-next-id', {});
  expect(await ask('add-orthophonie-by-patient-id', { patientId })).toMatchObject({
    orthoponieId: { lastInsertRowId: next },
  });
  expect((await ask('get-orthophonie', { id: next }))?.created_at).toBeTruthy();

  const accident = { accidentNumber: 'U1', accidentDate: '2026-03-01' };
  const { lastInsertRowId: id } = await ask('add-imagerie-medicale-by-patient-id', {
    patientId,
    ...accident,
  });
  // Another program has stored a key of its own.
  db.run`UPDATE imagerie_medicale SET information = '{"GRS":0,"PACE":1}' WHERE id = ${id}`;
  // `isPregnant` lands in the JSON column as `GRS`, so `{"GRS":0,"PACE":1}` must become a text
  // that starts with `{"GRS":1,"PACE":1,`. The body has no accident fields, so the number stays
  // `U1`.
  await ask('update-imagerie-medicale', { id, isPregnant: 1 });
  expect(await ask('get-imagerie-medicale', { id })).toMatchObject({
    accident_number: 'U1',
    information: expect.stringMatching(/^{"GRS":1,"PACE":1,/),
  });
  // An empty number is not the same as a missing one: it clears the accident, and the date goes
  // with it.
  await ask('update-imagerie-medicale', { id, accidentNumber: '' });
  expect(await ask('get-imagerie-medicale', { id })).toMatchObject({
    accident_number: null,
    accident_date: null,
  });
});

const sent = { sent_at: '2026-03-02 09:00:00', identifiant_externe_document: 'doc' };

// Each case pairs the stored columns with what the operations must answer. Only the accepted row
// counts as sent, and only the revoked one can be deleted; the status is reported while the
// sending is unsettled and is null after that.
test.each([
  [{ cns_send_state: 'sending' }, { status: 'sending', isSent: false, deleted: 0 }],
  [{ cns_send_state: 'unknown' }, { status: 'unknown', isSent: false, deleted: 0 }],
  [
    { ...sent, cns_send_state: 'accepted' },
    { status: null, isSent: true, deleted: 0 },
  ],
  [
    { ...sent, revoked_at: '2026-03-03 09:00:00' },
    { status: null, isSent: false, deleted: 1 },
  ],
])('a certificate with %j is frozen', async (columns, { status, isSent, deleted }) => {
  const { ask, db, patientId } = withPatient();
  const id = insert(db, 'certificates_maternite', { patient_id: patientId, ...columns });
  const before = await ask('get-certificate-maternite', { id });
  expect(before).toMatchObject({ cns_send_status: status });
  expect(await ask('update-certificate-maternite', { id, estimatedDueDate: '2026-09-01' })).toEqual({
    changes: 0,
  });
  // The whole row is compared, so a refused update may not change even one column.
  expect(await ask('get-certificate-maternite', { id })).toEqual(before);
  expect(await ask('get-sent-certificates-maternite', { patientId })).toHaveLength(Number(isSent));
  expect(await ask('delete-certificate-maternite', { id })).toEqual({ changes: deleted });
});

test('a certificate that is being sent takes no other identifier', async () => {
  const { ask, db, patientId } = withPatient();
  const id = insert(db, 'certificates_travail', { patient_id: patientId, cns_send_state: 'sending' });
  // The refusal shows as a count of 0, not as an error, so a caller has to look at `changes`.
  const body = { id, identifiantExterneDocument: 'other' };
  expect(await ask('update-certificate-travail-identifiant-externe', body)).toEqual({ changes: 0 });
});

test('a sent certificate keeps its identifier, and is revoked once', async () => {
  const { ask, patientId } = withPatient();
  const body = { patientId, sentAt: sent.sent_at, identifiantExterneDocument: 'doc' };
  const { lastInsertRowId: id } = await ask('add-certificate-travail-by-patient-id', body);
  // This answer is not checked here; the last expectation shows that `doc` is still stored.
  await ask('update-certificate-travail-identifiant-externe', { id, identifiantExterneDocument: 'other' });
  await ask('revoke-certificate-travail', { id, replacedById: 7 });
  // The second call gives no `replacedById`, and the 7 from the first one must survive it.
  expect(await ask('revoke-certificate-travail', { id })).toEqual({ changes: 0 });
  expect(await ask('get-certificate-travail', { id })).toMatchObject({
    ...sent,
    replaced_by_id: 7,
    revoked_at: expect.any(String),
  });
});

// Neither body names a `patientType`. In the first, the parent's last name makes the patient the
// minor, so the card's `Muller` replaces `Ignored`, and `parentNoMatricule` drops the parent's
// number but keeps the birth date. In the second, only the minor is named, so the patient is the
// parent; the empty number sets `minor_no_matricule`, and the parent's birth date is dropped.
test.each([
  [
    {
      parentPatientLastName: 'Weber',
      parentPatientMatricule: '1960010112345',
      parentNoMatricule: true,
      parentBirthDate: '1960-01-01',
      minorPatientLastName: 'Ignored',
    },
    {
      patient_type: 'minor',
      parent_patient_matricule: null,
      parent_birth_date: '1960-01-01',
      minor_patient_last_name: 'Muller',
      minor_patient_matricule: null,
      minor_no_matricule: 1,
      minor_birth_date: '2020-05-06',
    },
  ],
  [
    {
      minorPatientLastName: 'Weber',
      minorPatientMatricule: '',
      minorBirthDate: '2021-01-01',
      parentBirthDate: '1960-01-01',
    },
    {
      patient_type: 'parent',
      minor_no_matricule: 1,
      minor_birth_date: '2021-01-01',
      parent_no_matricule: 0,
      parent_birth_date: null,
    },
  ],
])('a family leave derives its two persons from %j', async (body, row) => {
  const { ask, patientId } = withPatient({ no_matricule: 1, birth_date: '2020-05-06' });
  await ask('add-certificate-familiales-by-patient-id', { patientId, ...body });
  expect(await ask('get-certificate-familiales-by-patient-id', { patientId })).toMatchObject([row]);
});

test('unreadable JSON is no empty form, prints nothing, and leaves the other documents listed', async () => {
  const { ask, db, patientId } = withPatient();
  // The first text is a JSON string that holds JSON once more, and it can still be read. The
  // second breaks off in the middle and cannot.
  for (const data_json of [JSON.stringify('{"nationalite":"belge"}'), '{"nation'])
    insert(db, 'certificates_schengen', { patient_id: patientId, data_json });
  const rows = formStore('certSchengen').list(db, [patientId]);
  // The row inserted last is listed first, so `rows[0]` is the unreadable one. Its `data` is
  // undefined and not an empty object, which would look like a form left blank.
  expect(rows).toMatchObject([{ data: undefined }, { data: { nationalite: 'belge' } }]);
  const printed = renderRecord('certSchengen', rows[0]!, pageContext(db, patientId));
  await expect(printed).rejects.toThrow('cannot be read');
  // Saving an empty form here would overwrite a text that may still be worth recovering, so the
  // update changes nothing.
  expect(await ask('update-certificate-schengen', { id: rows[0]!.id, data: {} })).toEqual({ changes: 0 });
});

test('documents are listed by the patient’s number, to those who may read records', async () => {
  const { ask, patientId, userWithout } = withPatient();
  await ask('add-certificate-travail-by-patient-id', { patientId });
  expect(await ask('get-certificate-travail-by-matricule', { matricule })).toHaveLength(1);
  // `patients.profile` is the permission that every operation in `kindOperations` needs.
  const secretary = await userWithout('patients.profile');
  await expect(secretary('get-certificate-travail-by-matricule', { matricule })).rejects.toThrow(
    'permission_denied',
  );
});

test('a protocol request keeps its protocol unless told another, and a care plan its type and date', async () => {
  const { ask, patientId } = withPatient();
  const createdAt = '2020-01-02 09:00:00';
  // The type is required on an add and optional on an update, so this call fails while the update
  // without `protocole` below succeeds.
  await expect(ask('add-demande-protocole-cns-by-patient-id', { patientId })).rejects.toThrow(
    'invalid_input',
  );
  await expect(ask('add-pai-form-by-patient-id', { patientId })).rejects.toThrow('invalid_input');

  const { lastInsertRowId: id } = await ask('add-demande-protocole-cns-by-patient-id', {
    patientId,
    protocole: 'repatha',
  });
  await ask('update-demande-protocole-cns', { id, data: { demande: 'initiale' } });
  expect(await ask('get-demande-protocole-cns', { id })).toMatchObject({ protocole: 'repatha' });
  await ask('update-demande-protocole-cns', { id, protocole: 'ontozry' });
  expect(await ask('get-demande-protocole-cns', { id })).toMatchObject({ protocole: 'ontozry' });

  const plan = {
    id: (await ask('add-pai-form-by-patient-id', { patientId, formType: 'asthme' })).lastInsertRowId,
  };
  const { created_at } = (await ask('get-pai-form', plan))!;
  expect(created_at).toBeTruthy();
  // The date and the type are both sent and both ignored; only `data` is replaced. A protocol
  // request, by contrast, has just taken its new protocol.
  await ask('update-pai-form', { ...plan, createdAt, formType: 'general', data: { maladie: 'A' } });
  expect(await ask('get-pai-form', plan)).toMatchObject({
    created_at,
    form_type: 'asthme',
    data: { maladie: 'A' },
  });
});

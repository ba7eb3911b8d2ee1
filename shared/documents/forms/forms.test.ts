/*
 * Checks the forms of the document kinds from typed state to stored row and back. Most tests call
 * `open`, which lays changes over an empty state and passes the result through `writeBody` and
 * `rowOf`, so that `readState` can be tried on a row without a database. Others hand `readState` a
 * literal row, to pin how older, partial or broken data is read. The rest ask the opened form for
 * its problems, its derived values, the facts that a copy took over, or what an automatic fill
 * changes. The tests share one fixed `context` and no state that changes.
 */
import { expect, test } from 'vitest';
import { fillSlot } from '../../ai/fill.ts';
import { missingNursingActFields } from '../kinds/acts/form.ts';
import { type DocumentKind, documentKinds, typesOf } from '../kinds/kinds.ts';
import { layoutOf, rowOf } from '../pages/row-of.ts';
import { formFieldSchema } from './field-schema.ts';
import { activeState, emptyState, problemsOf, takenOver } from './field-values.ts';
import { endBeforeStart } from './fields.ts';
import { filled } from './filled.fixture.ts';
import type { FormState } from './form-def.ts';
import { readState, writeBody } from './form-state.ts';
import { formOfType, loadForm } from './load-form.ts';

/**
 * The month counts from 0, so this is 4 March 2026, local time. Ten minutes to midnight is chosen
 * so that half an hour later falls on the next day: the copy test below expects 23:50 to 00:20.
 */
const context = { now: new Date(2026, 2, 4, 23, 50) };
const kinds = Object.keys(documentKinds) as DocumentKind[];

/**
 * Gives the form, the full typed state and the row it would be stored as. `changes` win over the
 * empty values. No `moment` is passed to `writeBody`, so the time of day in the row comes from the
 * real clock and not from `context`; tests shouldn't compare it.
 */
async function open(kind: DocumentKind, changes: FormState = {}) {
  const form = await loadForm(kind);
  const state = { ...emptyState(form.fields, context), ...changes };
  return { form, state, row: rowOf(kind, writeBody(form, state)) as Record<string, unknown> };
}

// Runs once for each key of `documentKinds`, so a new kind is covered as soon as it is registered
// there.
test.each(kinds)('%s: what is typed comes back from the stored row, and fills every column', async (kind) => {
  const { form, state, row } = await open(kind, filled((await loadForm(kind)).fields));
  // Both sides go through `activeState`, because `writeBody` stores just the active part: values
  // under an unticked box would differ without being a loss.
  expect(activeState(form, readState(form, row, context))).toEqual(activeState(form, state));
  // These have columns that exclude each other.
  if (['certFamiliales', 'certForeigner', 'kine'].includes(kind)) return;
  // For an `answer` column a stored false is a real answer, so there only null counts as empty.
  // Any other column must hold something truthy.
  const isFilled = (column: string) =>
    layoutOf(kind)!.columns[column] === 'answer' ? row[column] !== null : row[column];
  // Comparing the list of names with an empty one makes a failure show which columns stayed empty.
  // A kind without a layout has no columns and passes.
  expect(Object.keys(layoutOf(kind)?.columns ?? {}).filter((column) => !isFilled(column))).toEqual([]);
});

test('what was typed under a box that is no longer ticked is not stored', async () => {
  // Neither box is ticked here: `other` and the consultation hour are typed, but what would reveal
  // them is still off.
  const school = await open('certScolaire', { other: 'Piscine', consultationFromHour: '10:00' });
  expect(school.row).toMatchObject({
    other: '',
    from_date: null,
    consultation_date: null,
    consultation_from_hour: null,
  });
  const work = await open('certTravail', { accidentNumber: 'u 123456789', numeroCas: '2' });
  expect(work.row).toMatchObject({ incident_number: '', cas_number: null });
  // The same typed text is stored once the box is ticked, now without its space and in upper case:
  // `u 123456789` becomes `U123456789`.
  expect(writeBody(work.form, { ...work.state, isAccident: true })).toMatchObject({
    incidentNumber: 'U123456789',
  });
});

test('an edit keeps the stored time of day, and a copy takes the day and the hours of now', async () => {
  const form = await loadForm('certPresence');
  const row = {
    created_at: '2025-01-02 23:59:00',
    consultation_from_hour: '08:00',
    accompanied_by_name: 'Anne',
  };
  // Only the day is changed, as a user would do it. The time 23:59:00 is no part of the state, so
  // it has to come from the third argument of `writeBody`; left out, the edit would get the
  // present time.
  const edited = { ...readState(form, row, context), createdAt: '2025-01-03' };
  expect(writeBody(form, edited, row.created_at)).toMatchObject({
    createdAt: '2025-01-03 23:59:00',
    consultationFromHour: '08:00',
  });
  // With `isCopy` set, the day and both hours are taken from `context.now` although the row has
  // its own, while the name of the accompanying person is carried over.
  expect(readState(form, row, context, true)).toEqual({
    createdAt: '2026-03-04',
    consultationFromHour: '23:50',
    consultationToHour: '00:20',
    accompaniedByName: 'Anne',
  });
});

// Some of these are cut off in the middle, others parse but have the wrong shape, such as a list
// where an object belongs. Both must throw: a form opened empty could be saved over the stored
// data.
test.each<[DocumentKind, object]>([
  ['certSchengen', {}],
  ['imagerie', { information: '{"GRS":1,"AP' }],
  ['imagerie', { information: '[1]' }],
  ['compression', { body_parts: '{"lin' }],
  ['soinsInfirmiers', { actes: '{}' }],
  ['aidesVisuelles', { data: '{' }],
])('%s with the unreadable JSON of %j does not open as an empty form', async (kind, columns) => {
  const form = await loadForm(kind);
  // The call sits in a function so that `toThrow` can catch the error; called directly, it would
  // end the test before the check.
  expect(() => readState(form, { created_at: null, ...columns }, context)).toThrow();
});

/**
 * A row in an older shape, with flags for each body part instead of `lines`. The misspelt `type`
 * is part of the case: it has to be read as `circulaire`.
 */
const olderSleeve = {
  body_parts: '{"sup":{"AMT":1,"gauche":1},"inf":{"collant":1,"gauche":1}}',
  type: 'cirulaire',
};

// Rows with gaps or older shapes, and what the form must make of them. A missing number of `ZB10`
// sessions becomes 8, but a stored 0 stays 0. A null disclaimer is read as true in one kind and
// false in another. Body parts that fit no known model keep their stored name in the text, so
// nothing vanishes unseen. Of the three diagnosis codes, `j459` and `J45.9` become one and `123`
// is dropped.
test.each<[DocumentKind, Record<string, unknown>, object]>([
  [
    'imagerie',
    { information: '{"IRN":0,"DFG":"45","GRS":true}' },
    { renalInsufficiency: true, isPregnant: false },
  ],
  [
    'kine',
    { traitement: 'ZB10', type_traitement: 9 },
    { nombre: '8', seances: '2', typeTraitement: 'common-pathology' },
  ],
  ['kine', { traitement: 'ZB10', number: 0, zk11_body_parts: '[]' }, { nombre: '0', partiesDuCorps: '' }],
  ['psychotherapie', { disclaimer: null }, { disclaimer: true }],
  ['rapportR1', { disclaimer: null }, { disclaimer: false }],
  ['psycho', { actes: '[{"code":"Y1","frequence":"1 à 2"}]' }, { actes: [{ frequence: '1 à 2' }] }],
  ['soinsInfirmiers', { actes: '[{"duree":"2-3"}]' }, { actes: [{ duree: '2-3' }] }],
  ['compression', { body_parts: '{"lines":[{"dureeHeures":"36"}]}' }, { lines: [{ dureeHeures: '36' }] }],
  [
    'compression',
    olderSleeve,
    { lines: [{ model: 'manchon', side: 'gauche', tricotage: 'circulaire', codeLibelle: 'avec mitaine' }] },
  ],
  [
    'compression',
    { body_parts: '{"inf":{"AD":1,"droite":1},"sup":{"MTG":1},"cou":1}' },
    {
      lines: [
        { model: '', side: 'droite', codeLibelle: 'Membre inférieur – enregistré comme « AD »' },
        { model: 'mitaineGant', side: '' },
        { model: '', codeLibelle: 'enregistré comme « cou »' },
      ],
    },
  ],
  [
    'demandesTransfertEtranger',
    {
      data: { diagnosticIcd10: ['j459', '123', 'J45.9'], traitements: { consultation: { duree: '12a45' } } },
    },
    { diagnosticIcd10: ['J45.9'], 'traitements.consultation.duree': '124' },
  ],
])('%s reads %j', async (kind, row, state) => {
  // `toMatchObject` ignores fields that the case doesn't name, but a list must have the same
  // length, so the compression cases also prove that no further line appears.
  expect(readState(await loadForm(kind), row, context)).toMatchObject(state);
});

// Stripping everything but digits would turn `8 à 10` into 810 and `20/30` into 2030, so such a
// text must be kept as typed and marked.
test.each<[DocumentKind, FormState, field: string]>([
  ['kine', { nombre: '8 à 10' }, 'nombre'],
  ['soinsInfirmiers', { actes: [{ nombre: '1 à 2' }] }, 'actes.0.nombre'],
  ['compression', { lines: [{ degre: '20/30' }] }, 'lines.0.degre'],
  ['compression', { lines: [{ dureeHeures: 'env. 10' }] }, 'lines.0.dureeHeures'],
])('%s marks a number typed as %j, and joins no digits', async (kind, changes, field) => {
  const { form, state, row } = await open(kind, changes);
  // Problems that carry a summary but no message are left out, since the message is what marks the
  // field itself. Nested fields are named by path, with the row's index from 0, as in
  // `actes.0.nombre`.
  expect(problemsOf(form, state).flatMap(({ field, message }) => (message ? field : []))).toContain(field);
  // This one is stored as a number, so only the form holds such a text.
  if (kind !== 'kine') expect(readState(form, row, context)).toMatchObject(changes);
});

// The same day for start and end is allowed, and an empty end or a start that isn't a date, such
// as `rentrée`, gives nothing to compare.
test.each<[DocumentKind, FormState, tooEarly: string[]]>([
  ['kine', { createdAt: '2026-03-04', dateExpiration: '2026-03-03' }, ['dateExpiration']],
  ['kine', { createdAt: '2026-03-04', dateExpiration: '2026-03-04' }, []],
  ['kine', { createdAt: '2026-03-04', dateExpiration: '' }, []],
  ['pai', { validiteDebut: '2026-09-01', validiteFin: '2025-07-15' }, ['validiteFin']],
  ['pai', { validiteDebut: 'rentrée', validiteFin: '2025-07-15' }, []],
  ['certTravail', { dateDebutIncap: '2026-03-04', dateFinIncap: '2026-03-01' }, ['dateFinIncap']],
  // The child may be there already.
  ['certMaternite', { date: '2026-03-04', estimatedDueDate: '2026-03-01' }, []],
])('%s with %j marks an end before the start', async (kind, changes, tooEarly) => {
  const { form, state } = await open(kind, changes);
  // A form filled this sparsely may have other problems too, so only those with this very text are
  // counted.
  const early = problemsOf(form, state).filter(({ message }) => message?.text === endBeforeStart);
  expect(early.map(({ field }) => field)).toEqual(tooEarly);
});

// An error that was already stored may stay when the edit has nothing to do with it, so that an
// old document can still be corrected elsewhere. Moving the start date withdraws that, even though
// the end date, where the error shows, is untouched. So does ticking `casParticulier`, with both
// dates unchanged.
test.each<[DocumentKind, stored: FormState, changes: FormState, mayStay: boolean]>([
  ['kine', { createdAt: '2026-03-04', dateExpiration: '2026-03-03' }, { nombre: '8' }, true],
  ['kine', { createdAt: '2026-03-04', dateExpiration: '2026-03-03' }, { createdAt: '2026-03-05' }, false],
  ['pai', { validiteDebut: '2026-09-01', validiteFin: '2025-07-15' }, { maladie: 'Asthme' }, true],
  [
    'certTravail',
    { dateDebutIncap: '2026-03-04', dateFinIncap: '2026-03-01' },
    { casParticulier: true },
    false,
  ],
])('%s that was stored with %j is edited with %j', async (kind, changes, edit, mayStay) => {
  const { form, state: stored } = await open(kind, changes);
  // The third argument is the state as stored; it is what `problemsOf` needs to tell an old error
  // from one that concerns this edit.
  const early = problemsOf(form, { ...stored, ...edit }, stored).filter(
    ({ message }) => message?.text === endBeforeStart,
  );
  // The error is reported in either case, exactly once; only `mayStay` differs.
  expect(early).toMatchObject([{ mayStay }]);
});

test('a wrong digit in the parent’s number is named, and refuses nothing', async () => {
  const { form, state } = await open('certFamiliales', { parentPatientMatricule: '1985 07 14 12345' });
  const field = form.fields.find(({ name }) => name === 'parentPatientMatricule')!;
  // The note is a hint beside the field. The next check makes sure that it isn't also a problem,
  // which could hold up saving.
  expect(field.note!(state)?.text.french).toBe('Un chiffre ne va pas avec les autres');
  expect(problemsOf(form, state).map((problem) => problem.field)).not.toContain(field.name);
});

// `readState` passes the proposed expiry on for a copy and replaces it with null for an edit.
// Otherwise opening an old report without an expiry would quietly give it one.
test('a copy takes the proposed expiry, and an edit keeps having none', async () => {
  const form = await loadForm('rapportR1');
  const proposing = { ...context, expiry: '2026-09-04 00:00:00' };
  expect(readState(form, { date_expiration: '2025-01-01' }, proposing, true).dateExpiration).toBe(
    '2026-09-04',
  );
  expect(readState(form, { date_expiration: null }, proposing).dateExpiration).toBe('');
});

// Each case lists the fields that should be flagged after copying, in the order of the form. Facts
// that don't age with the day are typed too, such as `examen` or `diabete`, and must stay out of
// the list.
test.each<[DocumentKind, FormState, string[]]>([
  [
    'certTravail',
    {
      dateDebutIncap: '2025-03-03',
      dateFinIncap: '2025-03-07',
      isAccident: true,
      accidentDate: '2025-03-02',
    },
    ['dateDebutIncap', 'dateFinIncap'],
  ],
  [
    'certScolaire',
    { isIncapSchool: true, fromDate: '2025-03-03', toDate: '2025-03-07' },
    ['fromDate', 'toDate'],
  ],
  ['certScolaire', { isConsultationActive: true, consultationDate: '2025-03-03' }, ['consultationDate']],
  [
    'certFamiliales',
    { startDateOfIncapacity: '2025-03-03', endDateOfIncapacity: '2025-03-07' },
    ['startDateOfIncapacity', 'endDateOfIncapacity'],
  ],
  ['certMaternite', { estimatedDueDate: '2025-08-03' }, ['estimatedDueDate']],
  [
    'imagerie',
    { examen: 'Scanner', isPregnant: true, renalInsufficiency: true, renalDFG: '58' },
    ['isPregnant', 'renalDFG'],
  ],
  [
    'certDriving',
    { poids: '82', diabete: true, affectionCognitiveMms: '29', examenClinique: 'Normal', aptitude: 'inapte' },
    ['poids', 'affectionCognitiveMms', 'examenClinique'],
  ],
  ['certForeigner', { antecedents: 'Asthme', pressionArterielle: '12/8' }, ['pressionArterielle']],
  ['demandesCytoGyneco', { grossesse: true, conisation: true }, ['grossesse']],
  [
    'demandesGenetique',
    { hematoDepistage: true, hematoDepistageGrossesse: true },
    ['hematoDepistageGrossesse'],
  ],
  ['demandesAssuranceDependance', { poids: '82' }, ['poids']],
  ['demandesAdapto', { malvoyantD: '4', demence: 'oui', demenceMms: '19' }, ['malvoyantD', 'demenceMms']],
  ['rapportR1', { dateExpiration: '2025-09-03' }, []],
])('a copied %s says which of its facts are of a former day', async (kind, typed, names) => {
  const { form, row } = await open(kind, typed);
  const empty = emptyState(form.fields, context);
  const copied = readState(form, row, context, true);
  // Nothing has been edited yet, so `state` and `copied` are the same object and each of the old
  // facts is still reported.
  expect(takenOver(form.fields, { state: copied, copied, empty })).toEqual(names);
  const [first] = names;
  // Changing a flagged field settles it, whatever the new value: the date is simply different from
  // the copied one, also in a field such as `poids`. With no names, the state stays as copied.
  const state = { ...copied, ...(first && { [first]: '2026-03-04' }) };
  expect(takenOver(form.fields, { state, copied, empty })).toEqual(names.slice(1));
});

// An act needs either a plain number or a complete frequency with its duration. With `nombre`
// given, a begun frequency still asks for its interval, but not for a duration. A medicine asks
// for a dose with an injection, not with a dressing.
test.each<[FormState, string[]]>([
  [{}, ['nombre']],
  [{ nombre: '3' }, []],
  [{ nombre: '3', frequence: '2' }, ['frequenceIntervalle']],
  [{ frequence: '2', frequenceIntervalle: '1' }, ['duree', 'dureeIntervalle']],
  [{ nombre: '3', label: 'Pansement', medicament: 'Povidone' }, []],
  [{ nombre: '3', label: 'Injection sous-cutanée', medicament: 'Insuline' }, ['dosage']],
])('a nursing act with %j lacks %j', (act, missing) => {
  expect(missingNursingActFields(act)).toEqual(missing);
});

/**
 * A blank medicine row, so that each case states only what matters to it.
 */
const medication = (values: FormState) => ({
  nomCommercial: '',
  substance: '',
  dureePrescription: '',
  ...values,
});

// The limit counts both ends: 1 to 30 March is 30 days and passes, the 31st is one too many. A
// prescription of 31 days is refused likewise. A substance doesn't replace the trade name.
test.each<[FormState, string[]]>([
  [{}, []],
  [{ voyageFin: '2026-03-09' }, ['voyageDebut']],
  [{ voyageDebut: '2026-03-10', voyageFin: '2026-03-09' }, ['voyageFin']],
  [{ validiteDebut: '2026-03-01', validiteFin: '2026-03-30' }, []],
  [{ validiteDebut: '2026-03-01', validiteFin: '2026-03-31' }, ['validiteFin']],
  [{ medicaments: [medication({})] }, ['medicaments.0.nomCommercial']],
  [
    {
      medicaments: [
        medication({ nomCommercial: 'A', dureePrescription: '31' }),
        medication({ substance: 'b' }),
      ],
    },
    ['medicaments.0.dureePrescription', 'medicaments.1.nomCommercial'],
  ],
])('the Schengen form finds in %j: %j', async (changes, fields) => {
  // One named medicine is there by default, so that cases about dates don't also report a missing
  // one. A case with its own `medicaments` replaces it.
  const { form, state } = await open('certSchengen', {
    medicaments: [medication({ nomCommercial: 'A' })],
    ...changes,
  });
  expect(form.problems!(state).map(({ field }) => field)).toEqual(fields);
});

test('the Schengen validity follows the journey, up to its limit, until it is set by hand', async () => {
  const { form, state } = await open('certSchengen', { voyageDebut: '2026-03-01' });
  // `derive` takes the new state and the one before it. The journey lasts until 1 May, but the
  // validity ends on 30 March, the thirtieth day.
  const validity = form.derive!({ ...state, voyageFin: '2026-05-01' }, state);
  expect(validity).toEqual({ validiteDebut: '2026-03-01', validiteFin: '2026-03-30' });
  // The end of validity is now 15 March, which the journey wouldn't have given. A later change of
  // `voyageFin` must then derive nothing, or it would overwrite the user's choice.
  const byHand = { ...state, ...validity, voyageFin: '2026-05-01', validiteFin: '2026-03-15' };
  expect(form.derive!({ ...byHand, voyageFin: '2026-03-20' }, byHand)).toEqual({});
});

test('each field of each form can be filled alone, with what reveals it, unless several ways lead there', async () => {
  const hidden: string[] = [];
  for (const kind of kinds) {
    // A kind without types runs once with an empty type, for which `formOfType` hands back the
    // form as it is.
    for (const type of typesOf(kind)?.keys ?? ['']) {
      const form = formOfType(await loadForm(kind), type);
      const schema = formFieldSchema(form);
      const empty = emptyState(form.fields, context);
      // Throws if the form's fields don't fit what the fill accepts, which fails the test.
      if (schema.fields.length) fillSlot.parse({ kind: 'form', name: kind, fields: schema.fields });
      for (const { key, type, values = [] } of schema.fields) {
        const before = schema.toRecord(empty)[key];
        // Each sample must differ from the empty form's value, or a fill that did nothing would
        // look like a success. Hence the flipped box and the first option that isn't already set.
        const samples = {
          date: '2026-01-03',
          boolean: !before,
          enum: values.find((each) => each !== before),
        };
        const value = { ...samples, text: 'Zoé', number: 1 }[type];
        // The empty state is passed both as the present and as the initial one, so no field counts
        // as set by the user.
        const { changes } = schema.fill({ [key]: value }, empty, empty);
        const filled = { ...empty, ...changes };
        // Derived values are laid on top as in use, so a field that `derive` resets straight after
        // the fill is caught as well.
        const after = schema.toRecord({ ...filled, ...form.derive?.(filled, empty) });
        if (after[key] !== value) hidden.push(`${kind} ${key}`);
      }
    }
  }
  // The full list of exceptions, in the order of the loops. A new field that can't be reached by
  // itself turns up here and has to be either made reachable or added knowingly.
  expect(hidden).toEqual([
    'certScolaire from_date',
    'certScolaire to_date',
    'certScolaire sortie_autorisee',
    'declarationsSoinsPalliatifs lieuNom',
    'declarationsSoinsPalliatifs lieuAdresse',
  ]);
});

test('a fill keeps what the user has set, and says what it had to leave out', async () => {
  const { form, state: empty } = await open('certDriving');
  const schema = formFieldSchema(form);
  const typed = { ...empty, profession: 'Chauffeur', poids: '80' };
  const said = {
    profession: 'Maçon',
    poids: '80',
    diabete_traitement: 'Metformine',
    restriction_aucune: false,
  };
  // `profession` differs from what the user typed, so it is kept and counted; `poids` is the same
  // and counts as neither. The treatment also ticks `diabete`, without which it would be hidden.
  expect(schema.fill(said, typed, empty)).toEqual({
    changes: { diabete: true, diabeteTraitement: 'Metformine', restrictionAucune: false },
    kept: 1,
    hidden: [],
  });
  const school = await open('certScolaire');
  const filled = formFieldSchema(school.form).fill({ from_date: '2026-03-01' }, school.state, school.state);
  // Nothing tells which box the date belongs to, so no change is made and the field's label is
  // handed back to be shown.
  expect(filled).toMatchObject({ changes: {}, hidden: [{ french: expect.any(String) }] });
});

/*
 * Runs the forms of real kinds through the edit path. The first tests read a row into a state,
 * change it and write it over the row, and expect what the form has no field for to be still
 * there. The next ones let two people edit from one start: `followStored` comes first, because
 * `mergeStates` works on the start and state that it returns. The last two cover a dictation into
 * a stored document and the date of a form that is taken up later.
 */
import { expect, test } from 'vitest';
import { type DocumentKind, documentKinds, typesOf } from '../kinds/kinds.ts';
import { type RowOf, rowOf, type StoredRow } from '../pages/row-of.ts';
import { formFieldSchema } from './field-schema.ts';
import { emptyState, unansweredState } from './field-values.ts';
import { filled } from './filled.fixture.ts';
import type { FormState } from './form-def.ts';
import { dateAnew, followStored, mergeStates, writeEdit } from './form-edit.ts';
import { readState, writeBody } from './form-state.ts';
import { formOfType, loadForm } from './load-form.ts';

/**
 * 4 March 2026, as months count from 0, and ten minutes before midnight in local time. In a zone
 * behind UTC, a day taken from UTC would already be the 5th.
 */
const context = { now: new Date(2026, 2, 4, 23, 50) };

/** Writes an edit of a row as its form does, and returns the row that is stored then. */
async function edit(kind: DocumentKind, row: object, changes: FormState, type?: string) {
  const form = formOfType(await loadForm(kind), type);
  // The default comes first, so a row may bring its own `created_at`. `writeEdit` passes it on for
  // both bodies that it compares.
  const stored = { created_at: '2026-03-02 10:00:00', ...row } as StoredRow<DocumentKind>;
  const opened = readState(form, { ...stored }, context);
  // `opened` is both the base of the changes and what they are compared with, so a field that
  // isn't in `changes` counts as untouched.
  return rowOf(kind, writeEdit(form, { ...opened, ...changes }, stored, opened)) as RowOf<DocumentKind>;
}

test.each(Object.keys(documentKinds) as DocumentKind[])(
  '%s: an edit that changes nothing stores what was stored',
  async (kind) => {
    // A kind with several types is tested with its first one. For the others this is undefined.
    const type = typesOf(kind)?.keys[0];
    const form = formOfType(await loadForm(kind), type);
    // Starts from a filled form, since an empty one would hardly show a value that gets lost on
    // the way.
    const row = rowOf(kind, writeBody(form, filled(form.fields)));
    expect(await edit(kind, row, {}, type)).toEqual(row);
  },
);

const drug = (nomCommercial: string, more = {}) => ({ nomCommercial, remarques: '', ...more });

// Each case gives the stored JSON, the changes by field name, and what must be in the JSON
// afterwards. In the second one `conisation` goes from true to false and is written, while
// `leucorrhees` is unchanged but still turns from 1 into true, because `withUnknown` prefers a
// ticked box as true.
test.each<[string, DocumentKind, string | undefined, stored: object, FormState, data: object]>([
  [
    'a field and a value that the form lacks',
    'pai',
    'asthme',
    { dose: '2 bouffées', paiType: 'autre', telephone: '' },
    { telephone: '621' },
    { dose: '2 bouffées', paiType: 'autre', telephone: '621' },
  ],
  [
    'a ticked box that is stored as 1, and is no longer ticked',
    'demandesCytoGyneco',
    undefined,
    { conisation: 1, leucorrhees: 1, autre: { a: 1 } },
    { conisation: false },
    { conisation: false, leucorrhees: true, autre: { a: 1 } },
  ],
  [
    'listed codes that the form lacks, beside an emptied text',
    'demandesGenetique',
    undefined,
    { coches: ['hlaB27', 'nouveau', 'reproPreFiv'], textes: { reproPreFiv: 'Paul', nouveau: 'Anne' } },
    { hlaB51: true, reproPreFivTexte: '' },
    { coches: ['hlaB51', 'hlaB27', 'nouveau', 'reproPreFiv'], textes: { nouveau: 'Anne' } },
  ],
  [
    'an item that was left as it was',
    'certSchengen',
    undefined,
    { medicaments: [drug('A', { lot: 7 }), drug('B')] },
    { medicaments: [drug('A'), drug('C')] },
    { medicaments: [{ nomCommercial: 'A', lot: 7 }, { nomCommercial: 'C' }] },
  ],
])('an edit keeps %s', async (_, kind, type, stored, changes, data) => {
  const row = await edit(kind, { data: stored }, changes, type);
  expect((row as { data: object }).data).toMatchObject(data);
  // `toMatchObject` ignores additional keys, so it wouldn't notice an emptied text that is still
  // stored. `withUnknown` deletes a key that the body had before the change and lacks now.
  expect(row).not.toHaveProperty('data.textes.reproPreFiv');
});

// The items are JSON text in a column of their own, so this takes the path of `writeEdit` for
// kinds with a layout, not the one for `data`.
test('an edit keeps what a garment holds beside the form', async () => {
  const line = { model: 'tronc', tricotage: 'circulaire', nombre: '1', couleur: 'beige' };
  const row = await edit(
    'compression',
    { body_parts: JSON.stringify({ lines: [line] }) },
    { remarques: 'x' },
  );
  expect(JSON.parse((row as RowOf<'compression'>).body_parts).lines).toMatchObject([line]);
});

const journey = { voyageDebut: '2026-03-10', voyageFin: '2026-03-12' };

test.each<
  [
    string,
    DocumentKind,
    start: FormState,
    theirs: FormState,
    mine: FormState,
    { shown: FormState; asked?: string[] },
  ]
>([
  [
    'different fields',
    'imagerie',
    {},
    { isPregnant: true },
    { examen: 'IRM' },
    { shown: { isPregnant: true, examen: 'IRM' } },
  ],
  [
    'one text',
    'imagerie',
    { examen: 'a' },
    { examen: 'b' },
    { examen: 'c' },
    { shown: { examen: 'c' }, asked: ['examen'] },
  ],
  [
    'the two days of a period',
    'certTravail',
    { dateDebutIncap: '2026-03-02', dateFinIncap: '2026-03-06' },
    { dateFinIncap: '2026-12-24' },
    { dateDebutIncap: '2026-03-03' },
    {
      shown: { dateDebutIncap: '2026-03-03', dateFinIncap: '2026-03-06' },
      asked: ['dateDebutIncap dateFinIncap'],
    },
  ],
  [
    'the parent of a sick child',
    'certFamiliales',
    { parentPatientFirstName: 'Jean', parentPatientLastName: 'Weber' },
    { parentPatientFirstName: 'Anne' },
    { parentPatientMatricule: '1962110754321' },
    {
      shown: { parentPatientFirstName: 'Jean', parentPatientMatricule: '1962110754321' },
      asked: [expect.stringContaining('parentPatientFirstName')],
    },
  ],
  [
    'boxes that exclude each other',
    'demandesCytoGyneco',
    {},
    { vaccinationHpvOui: true },
    { vaccinationHpvNon: true },
    {
      shown: { vaccinationHpvOui: false, vaccinationHpvNon: true },
      asked: ['vaccinationHpvNon vaccinationHpvOui'],
    },
  ],
  [
    'a journey that the validity follows',
    'certSchengen',
    {},
    { ...journey, validiteDebut: '2026-03-10', validiteFin: '2026-03-12' },
    { nationalite: 'L' },
    { shown: { ...journey, nationalite: 'L', validiteFin: '2026-03-12' } },
  ],
])('two people edit %s', async (_, kind, before, theirs, mine, { shown, asked = [] }) => {
  const form = await loadForm(kind);
  const start = { ...emptyState(form.fields, context), ...before };
  const versions = { start, theirs: { ...start, ...theirs }, mine: { ...start, ...mine } };
  const followed = followStored(form, versions);
  expect(followed.state).toMatchObject(shown);
  // The merge starts from `followed.start`, where the values taken over are already the base, so
  // they don't count as my changes.
  const { merged, conflicts } = mergeStates(form, {
    ...versions,
    start: followed.start,
    mine: followed.state,
  });
  // Saving must not alter what the form already shows: the merge keeps my value in a conflict,
  // just as following does.
  expect(merged).toEqual(followed.state);
  // A case without `asked` must end without any conflict.
  expect(conflicts.map(({ field }) => field)).toEqual(asked);
});

test('in an edit, a dictation fills only what is empty', async () => {
  const form = await loadForm('certTravail');
  const row = { start_date_of_work_incapacity: '2026-01-02', end_date_of_work_incapacity: '2026-01-15' };
  // The dictation names columns, the changes name fields. `unansweredState` says what counts as
  // empty, without the initial values that `emptyState` would put in.
  const filled = formFieldSchema(form).fill(
    { end_date_of_work_incapacity: '2026-03-04', hospitalization: true },
    readState(form, row, context),
    unansweredState(form.fields),
  );
  // The stored end, 15 January, stays and is counted in `kept`. The unticked box counts as empty
  // and is filled.
  expect(filled).toMatchObject({ changes: { hospitalisation: true }, kept: 1 });
});

test('a form that is taken up on another day bears its date, but keeps a chosen one', async () => {
  const form = await loadForm('certTravail');
  const state = emptyState(form.fields, context);
  const dateOf = (state: FormState) => dateAnew(form, state, '2026-03-04', '2026-03-06').date;
  // The untouched date equals the day the form was begun, 4 March, and moves to the 6th. The 2nd
  // differs from that day, so it is taken as chosen and stays.
  expect([dateOf(state), dateOf({ ...state, date: '2026-03-02' })]).toEqual(['2026-03-06', '2026-03-02']);
});

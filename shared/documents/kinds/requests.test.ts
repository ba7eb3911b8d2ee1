/*
 * Takes the requests through their forms and pages, from typed values to a state, a body, a row
 * and printed words. `open` covers the way from changes to the row, and `wordsOf` the way from a
 * body to the text of the sheets. Both use the fixture patient and doctor. `open` also gets a
 * fixed day and fixed measures, so proposals do not depend on the clock.
 */
import { expect, test } from 'vitest';
import { activeState, emptyState } from '../forms/field-values.ts';
import type { FormState } from '../forms/form-def.ts';
import { readState, writeBody } from '../forms/form-state.ts';
import { formOfType, loadForm } from '../forms/load-form.ts';
import { doctor, patient } from '../pages/people.fixture.ts';
import { loadPage, renderRecord } from '../pages/render.ts';
import { rowOf } from '../pages/row-of.ts';
import type { DocumentKind } from './kinds.ts';
import { parseSamplingTime } from './sample-fields.ts';

const measures = { tai: { value: 172, day: '2025-01-07' }, poi: { value: 68.46, day: '2026-02-28' } };
/**
 * Months count from 0, so this is 4 March 2026, the day expected as `2026-03-04` in the copied
 * care plan.
 */
const context = { now: new Date(2026, 2, 4), patient, doctor, measures };

/**
 * The changes are laid over the empty state, so whatever `context` proposes stays in place unless
 * a test overrides it.
 */
async function open(kind: DocumentKind, changes: FormState = {}, type?: string) {
  const form = formOfType(await loadForm(kind), type);
  const state = { ...emptyState(form.fields, context), ...changes };
  return { form, state, row: rowOf(kind, writeBody(form, state)) };
}

async function wordsOf(kind: DocumentKind, body: object, card = {}) {
  const { sheets } = await renderRecord(kind, rowOf(kind, body), {
    doctor,
    patient: { ...patient, ...card },
  });
  // A run of tags and white space becomes one space, so text on either side of a tag is set apart.
  // A matricule with each digit in its own element reads "1 9 8 5", and the expected words are
  // written that way.
  return sheets.join().replace(/(<[^>]+>|\s)+/g, ' ');
}

test.each([
  ['8h', ['08', '']],
  ['8 h 30', ['08', '30']],
  ['830', ['08', '30']],
  ['08:30:00', ['08', '30']],
  ['8h30min', ['08', '30']],
  ['24:00', null],
  ['7:75', null],
  ['vers 8 h', null],
])('the sampling time %j reads as %j', (typed, time) => {
  expect(parseSamplingTime(typed)).toEqual(time);
});

test('a name or a stamp that the page would cut is reported', async () => {
  const { identityTooLong } = await loadPage('demandesRepriseProgressive');
  const long = 'Wolfeschlegel '.repeat(40);
  const reported = (people: object) =>
    identityTooLong!({ patient, doctor, ...people }).map(({ french }) => french);
  expect(reported({})).toEqual([]);
  expect(reported({ patient: { ...patient, name: long } })).toEqual(['nom du patient']);
  // The surname is printed both in the name and in the stamp, so one long value gives two reports.
  expect(reported({ doctor: { ...doctor, surname: long } })).toEqual(['nom du médecin', 'cachet du médecin']);
});

// The expected words are one unbroken stretch of the print, so neighbours matter: "Matricule
// Caisse" shows that no digit stands between the two. Likewise the text '61' must vanish when its
// box `neuroDemence` is not ticked.
test.each<[DocumentKind, object, string]>([
  ['demandes', { datePrelevement: '3.4.25' }, '03/04/2025'],
  ['demandes', { datePrelevement: 'lundi soir' }, 'lundi soir'],
  ['demandes', { modifTaille: true }, 'inconnue Changement de taille'],
  ['demandesAdapto', { data: {} }, 'Matricule 1 9 8 5 0 3 1 5 1 2 3 4 5 Caisse'],
  ['demandesCytoGyneco', { data: { caisseCns: false } }, 'Matricule Caisse'],
  [
    'demandesGenetique',
    { data: { coches: ['neuroDemence'], textes: { neuroDemence: '61' } } },
    'X Syndrome Démentiel âge de début 61',
  ],
  [
    'demandesGenetique',
    { data: { textes: { neuroDemence: '61' } } },
    'Syndrome Démentiel âge de début Syndrome',
  ],
  [
    'demandesProtocolesCns',
    { protocole: 'leqvio', data: { demande: 'prolongation', valeurs: { indication1: true } } },
    'mixte en association',
  ],
  ['demandesAssuranceDependance', { data: { montant: '45,5' } }, '45,50 €'],
  ['demandesAssuranceDependance', { data: {} }, 'Demande de prestations'],
  ['demandesCarteStationnement', { data: { aptitudeConduite: 'oui' } }, 'Apte à conduire oui non'],
  [
    'pai',
    { formType: 'general', data: { medicaments: [{ medicament: 'A', datePeremption: '2027-03-05' }] } },
    'A 05/03/2027',
  ],
])('%s prints %j as "%s"', async (kind, body, words) => {
  expect(await wordsOf(kind, body)).toContain(words);
});

test('without an answer, the insurance decides whether a patient is printed as not affiliated', async () => {
  const isTicked = async (body: object, insurance: string) =>
    (await wordsOf('demandes', body, { insurance })).includes('X Non affilié');
  // RCAM is neither CNS nor CMFEP, so the box is ticked by itself. In the last case the stored
  // `false` wins over the insurance.
  expect([
    await isTicked({}, 'RCAM'),
    await isTicked({}, 'CMFEP'),
    await isTicked({ nonAffilie: false }, 'RCAM'),
  ]).toEqual([true, false, false]);
});

test('a genetics request stores its ticks as a list, and says which texts are too long', async () => {
  const { row } = await open('demandesGenetique', {
    datePrelevement: '2026-03-02',
    gastroWilson: true,
    gastroWilsonCupremieTexte: '9',
    neuroDemenceTexte: 'hidden',
    neuroNeuropathieReponse: 'non',
    autresAnalyse: 'mot '.repeat(900),
  });
  // The date goes in as an ISO day and is stored as day/month/year. The answer "non" is stored as
  // a tick of its own, `neuroSymetriqueNon`.
  expect(row).toMatchObject({
    data: { datePrelevement: '02/03/2026', coches: ['neuroSymetriqueNon', 'gastroWilson'] },
  });
  // `toHaveProperty` compares the whole value, whereas `toMatchObject` lets extra keys pass. So
  // this also shows that the text 'hidden', whose box is not ticked, is left out.
  expect(row).toHaveProperty('data.textes', { gastroWilsonCupremie: '9' });
  expect((await loadPage('demandesGenetique')).tooLong?.(row as never)).toEqual(['autresAnalyse']);
});

test('a number with more digits than its boxes is reported', async () => {
  // These are 4 + 2 + 2 + 5 + 1 = 14 digits for the 13 boxes of the page. The type is added to the
  // row below because the page is chosen by it.
  const { row } = await open('pai', { numIdentNational: '1985 03 15 12345 6' });
  expect((await loadPage('pai')).tooLong?.({ ...row, form_type: 'general' } as never)).toEqual([
    'numIdentNational',
  ]);
});

test('a treatment abroad says what it still lacks', async () => {
  const { form, state } = await open('demandesTransfertEtranger', {
    prestataire: 'Clinique',
    'traitements.cureThermale.selected': true,
  });
  expect(form.problems!(activeState(form, state)).map(({ field }) => field)).toEqual([
    'diagnosticIcd10',
    'traitements.cureThermale.duree',
    'attestation',
  ]);
});

// For `repatha` the kind of request comes first, and nothing else is reported until it is chosen.
// An initial request then needs an indication: the gap is reported at `indicationA1`, though
// ticking `indicationC2` also fills it. A prolongation needs none.
test.each<[string, FormState, string[]]>([
  ['repatha', {}, ['demande']],
  ['repatha', { demande: 'initiale' }, ['indicationA1']],
  ['repatha', { demande: 'initiale', indicationC2: true }, []],
  ['repatha', { demande: 'prolongation' }, []],
  ['oxymetre-de-pouls', {}, ['pathologiePulmonaire']],
  ['ontozry', {}, []],
])('the protocol %s with %j lacks %j', async (type, changes, fields) => {
  const { form, state } = await open('demandesProtocolesCns', changes, type);
  expect(form.problems!(activeState(form, state)).map(({ field }) => field)).toEqual(fields);
});

test('an unknown protocol has no form and does not print', async () => {
  // Opening a type that is gone gives a form without fields, while printing it has to fail instead
  // of yielding a sheet.
  expect((await open('demandesProtocolesCns', {}, 'gone')).form.fields).toEqual([]);
  await expect(wordsOf('demandesProtocolesCns', { protocole: 'gone' })).rejects.toThrow('inconnue : gone');
});

test('the latest measures are proposed in a new request, never in a stored one', async () => {
  const { form, state } = await open('demandesProtocolesCns', {}, 'ritalin-prolongation');
  expect(state).toMatchObject({ taille: '172', poids: '68,5' });
  // Measures missing from stored data read as empty, in an edit as in a copy, so today's weight
  // never passes for the one of an older request.
  for (const isCopy of [false, true])
    expect(readState(form, { data: {} }, context, isCopy)).toMatchObject({ taille: '', poids: '' });
});

test('the copy of a care plan takes the identity and the date afresh, no validity and no expiry, and an edit takes all', async () => {
  const { form } = await open('pai');
  const medicaments = [{ medicament: 'Salbutamol', datePeremption: '30/06/2025' }];
  const validity = { validiteDebut: '15/09/2024', validiteFin: '15/07/2025' };
  const row = { data: { maladie: 'Asthme', signatureDate: '01/09/2024', ...validity, medicaments } };
  // In an edit, a name missing from the record stays empty although one could be proposed. Stored
  // days come back in ISO form.
  expect(readState(form, row, context)).toMatchObject({
    eleveNom: '',
    signatureDate: '2024-09-01',
    validiteFin: '2025-07-15',
    medicaments: [{ medicament: 'Salbutamol', datePeremption: '2025-06-30' }],
  });
  // In a copy, fresh fields take their proposal, or become empty if they have none, even inside
  // the rows of a list. The illness is not fresh and is kept.
  expect(readState(form, row, context, true)).toMatchObject({
    eleveNom: 'Muller',
    maladie: 'Asthme',
    signatureDate: '2026-03-04',
    validiteDebut: '',
    validiteFin: '',
    medicaments: [{ medicament: 'Salbutamol', datePeremption: '' }],
  });
});

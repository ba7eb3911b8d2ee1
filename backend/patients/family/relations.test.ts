/*
 * Tests relations between cards, the proposals drawn from them, and contacts, each on a fresh test
 * practice. The tests save through the same functions as the app and mostly read back by name,
 * often from the other person's side, since one stored row has to serve both.
 */
import { expect, test } from 'vitest';
import type { RelationType } from '#shared/patients/relations.ts';
import { testPractice } from '../../app/testing.ts';
import { writeCard } from '../cards/card.ts';
import { jean } from '../testing.ts';
import { addPatientContactRelation, createPatientContact, searchPatientContacts } from './contacts.ts';
import { previewPatientRelations } from './family-preview.ts';
import { addPatientRelation, getPatientRelations, setPatientRelations } from './relations.ts';

/**
 * The index ends the matricule, so each card gets its own. `seenFrom` is keyed by name, so the
 * names must differ. The cards are typed as five whatever the count: take out only as many as were
 * named.
 */
function family(...names: string[]) {
  const here = testPractice();
  const cards = names.map((name, index) =>
    writeCard(here.db, null, { ...jean, name, matricule: `198507141234${index}` }),
  );
  const seenFrom = (card: number) =>
    Object.fromEntries(
      getPatientRelations(here.db, card).map(({ name, relationType }) => [name, relationType]),
    );
  return { here, cards: cards as [number, number, number, number, number], seenFrom };
}
/**
 * Reads from the card being saved: `to(luc, 'child')` on Anna's card makes Luc her child.
 */
const to = (relatedPatientId: number, relationType: RelationType) => ({ relatedPatientId, relationType });

test('a relation reads from both sides, and a removed relative waits for his return', () => {
  const {
    here,
    cards: [anna, luc, eva],
    seenFrom,
  } = family('Anna', 'Luc', 'Eva');
  // Luc is listed twice and keeps his first type, and Anna can't be her own sibling.
  setPatientRelations(here, anna, {
    relations: [to(luc, 'child'), to(luc, 'other'), to(anna, 'sibling'), to(eva, 'ward')],
  });
  expect(seenFrom(anna)).toEqual({ Luc: 'child', Eva: 'ward' });
  expect(seenFrom(luc)).toEqual({ Anna: 'parent' });
  // The pair is already stored from Anna's side, so the mirrored relation adds nothing.
  expect(addPatientRelation(here, luc, anna, 'parent')).toEqual({ created: false });

  here.db.run`UPDATE patients SET deleted_at = datetime('now') WHERE id = ${luc}`;
  expect(seenFrom(anna)).toEqual({ Eva: 'ward' });
  // Luc's card is deleted at this point, so the empty list removes Eva alone. His row stays and
  // shows again once his card is back.
  setPatientRelations(here, anna, { relations: [] });
  here.db.run`UPDATE patients SET deleted_at = NULL`;
  expect(seenFrom(anna)).toEqual({ Luc: 'child' });
});

test('a form saves its own changes and leaves those of another workstation', () => {
  const {
    here,
    cards: [anna, luc, eva, rui, ana],
    seenFrom,
  } = family('Anna', 'Luc', 'Eva', 'Rui', 'Ana');
  const base = [to(luc, 'child'), to(eva, 'sibling'), to(rui, 'cousin')];
  setPatientRelations(here, anna, { relations: base });
  // The 42 marks Rui's row: it would be lost if saving deleted the row and wrote it anew.
  here.db.run`UPDATE patient_relations SET related_backend_patient_id = 42 WHERE related_patient_id = ${rui}`;
  // Meanwhile, elsewhere: a new relative, and another tie to Rui's neighbour in the list.
  setPatientRelations(here, anna, { relations: [...base, to(ana, 'parent')] });
  // Compared with `base`, Luc changed, Eva is gone and Rui is the same. Ana is in neither list, so
  // she was added elsewhere and stays.
  setPatientRelations(here, anna, { relations: [to(luc, 'ward'), to(rui, 'cousin')], base });
  expect(seenFrom(anna)).toEqual({ Luc: 'ward', Rui: 'cousin', Ana: 'parent' });
  expect(here.db.value`SELECT related_backend_patient_id FROM patient_relations
    WHERE related_patient_id = ${rui}`).toBe(42);
});

test('a second child is proposed as a sibling of the first, and written when accepted', () => {
  const {
    here,
    cards: [anna, luc, eva, rui],
    seenFrom,
  } = family('Anna', 'Luc', 'Eva', 'Rui');
  setPatientRelations(here, anna, { relations: [to(luc, 'child'), to(rui, 'parent')] });
  const relations = [to(luc, 'child'), to(rui, 'parent'), to(eva, 'child')];
  const proposed = previewPatientRelations(here.db, anna, relations);
  // Luc has the lower id, but Eva comes first in their pair because she has just been entered. In
  // the other two pairs the order of the ids stands.
  expect(proposed.map((one) => [one.patient.name, one.relationType, one.related.name])).toEqual([
    ['Eva', 'sibling', 'Luc'],
    ['Luc', 'grandparent', 'Rui'],
    ['Eva', 'grandparent', 'Rui'],
  ]);
  // Only the sibling is accepted, so one relation is added and Eva doesn't get Rui as a
  // grandparent.
  const accepted = proposed.slice(0, 1);
  expect(setPatientRelations(here, anna, { relations, accepted })).toEqual({ success: true, added: 1 });
  expect(seenFrom(eva)).toEqual({ Anna: 'parent', Luc: 'sibling' });

  // The brother's parents would be his as well, but the form has just taken Anna out.
  const withoutAnna = previewPatientRelations(here.db, luc, [to(eva, 'sibling')]);
  // Looks only for pairs with Anna, because others may rightly be proposed: Eva is still Anna's
  // child, so Rui still follows as her grandparent.
  expect(withoutAnna.filter(({ patient, related }) => patient.id === anna || related.id === anna)).toEqual(
    [],
  );
});

test('a contact is found by name or address, made once, and related once', () => {
  const {
    here,
    cards: [anna],
    seenFrom,
  } = family('Anna');
  const zoe = { name: 'Zoé Weber', email: 'zoe@example.lu' };
  const contact = createPatientContact(here.db, zoe)!;
  // Spaces around the name are trimmed before the lookup, so the same contact comes back with the
  // same id.
  expect(createPatientContact(here.db, { ...zoe, name: ' Zoé Weber ' })).toEqual(contact);
  expect(createPatientContact(here.db, { ...zoe, email: 'zoe' })).toBeNull();
  // Case and accents don't matter, and a part of the name or address is enough.
  for (const text of ['zoe web', 'ZOÉ', 'example.lu'])
    expect(searchPatientContacts(here.db, text)).toEqual([contact]);
  expect(searchPatientContacts(here.db, ' ')).toEqual([]);
  expect(addPatientContactRelation(here, anna, contact.id, 'other')).toEqual({ created: true });
  // A second type for the same card and contact is ignored, so the first one stays.
  expect(addPatientContactRelation(here, anna, contact.id, 'parent')).toEqual({ created: false });
  expect(seenFrom(anna)).toEqual({ 'Zoé Weber': 'other' });
});

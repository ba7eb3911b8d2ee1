/*
 * Turns a stored relation type into the label that the user reads in his language. relationName
 * asks isRelationType first, so the record below it is never read with a key it doesn't have.
 */
import type { TFunction } from 'i18next';
import { isRelationType, type RelationType } from '#shared/patients/relations.ts';
import { type Text, text } from '../../data/text.ts';

/** What somebody is to a patient. A type that only old databases know reads as it is stored. */
export const relationName = (t: TFunction, type: string): string =>
  isRelationType(type) ? t(names[type].key, names[type].french) : type;

/**
 * Typed as a Record, so a new RelationType without a text here fails to compile. It may stand
 * below relationName because that reads it when called, after the module has loaded.
 */
const names: Record<RelationType, Text> = {
  parent: text('patientRelations.types.parent', 'Parent'),
  child: text('patientRelations.types.child', 'Enfant'),
  sibling: text('patientRelations.types.sibling', 'Frère ou sœur'),
  spouse: text('patientRelations.types.spouse', 'Conjoint'),
  grandparent: text('patientRelations.types.grandparent', 'Grand-parent'),
  grandchild: text('patientRelations.types.grandchild', 'Petit-enfant'),
  uncle_aunt: text('patientRelations.types.uncle_aunt', 'Oncle ou tante'),
  nephew_niece: text('patientRelations.types.nephew_niece', 'Neveu ou nièce'),
  cousin: text('patientRelations.types.cousin', 'Cousin ou cousine'),
  guardian: text('patientRelations.types.guardian', 'Tuteur'),
  ward: text('patientRelations.types.ward', 'Pupille'),
  other: text('patientRelations.types.other', 'Autre lien'),
};

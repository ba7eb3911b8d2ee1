/*
 * A filled-in patient card for tests, with two phone numbers in one string and a 13-digit
 * matricule.
 */
import type { PatientCard } from './cards/card.ts';

export const jean: PatientCard = {
  title: 'Monsieur',
  surname: 'Müller',
  name: 'Jean',
  matricule: '1985071412345',
  phone: '+352 621 123 456 / 26 12 34',
  address: 'rue de la Gare',
  houseNumber: '12',
  postalCode: '1234',
  city: 'Luxembourg',
  country: 'Luxembourg',
  insurance: 'CNS',
};

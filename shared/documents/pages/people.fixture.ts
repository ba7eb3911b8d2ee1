/*
 * Gives tests one sample doctor and one sample patient. Expected texts repeat these values, so a
 * change here breaks them.
 */
import type { PrintedDoctor, PrintedPatient } from '../people.ts';

export const doctor: PrintedDoctor = {
  title: 'Dr',
  surname: 'Hoffmann',
  name: 'Claire',
  specialty_v2_text: 'Médecine générale',
  code_prestataire: '90123456',
  numeroRue: '12',
  rue: 'rue des Tilleuls',
  codePostal: '2510',
  localite: 'Luxembourg',
  telephone: '26 00 00 00',
};

/**
 * The phone holds one number twice, with and without its prefix.
 */
export const patient: PrintedPatient = {
  surname: 'Muller',
  name: 'Léa',
  sex: 'female',
  matricule: '1985031512345',
  no_matricule: 0,
  birth_date: '1985-03-15',
  house_number: '4',
  address: 'rue du Moulin',
  postal_code: '9010',
  city: 'Ettelbruck',
  country: 'LU',
  phone: '+352, 621 000 000; 621 000 000',
};

/*
 * Fills the gaps of an imported doctor's card from the directory entry whose folded first name and
 * surname both match.
 */
import { specialtyForText } from '#shared/doctors/specialities.ts';
import { foldName } from '#shared/patients/names.ts';
import { type DoctorCard, searchDoctorDirectory } from '../../doctors/doctors.ts';

/** The card of a doctor whom an import creates: what the export lacks comes from the national directory. */
export function newDoctorCard(card: DoctorCard): DoctorCard {
  const [name, surname] = [foldName(String(card.name ?? '')), foldName(String(card.surname ?? ''))];
  const listed = searchDoctorDirectory(`${surname} ${name}`).find(
    (entry) => foldName(entry.s) === surname && foldName(entry.n) === name,
  );
  // One filled address field keeps the whole directory address out, so that a street and a town
  // from two sources don't mix.
  const address = card.rue || card.localite || card.codePostal;
  const speciality = card.specialty_text || listed?.sp[0];
  const found = speciality ? specialtyForText(String(speciality)) : undefined;
  // The card is spread last, so a field it carries replaces the default title and whatever was
  // derived above.
  return {
    title: 'Dr',
    ...(listed &&
      !address && {
        numeroRue: listed.h_num,
        rue: listed.st,
        codePostal: listed.p,
        localite: listed.c,
        codePays: 'LU',
      }),
    ...(speciality && { specialty_text: speciality }),
    ...(found && { specialty: Number(found.value) }),
    ...card,
  };
}

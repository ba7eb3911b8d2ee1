import { countryNameFr, findCountry, formatPostalCode } from '../countries.ts';

type Text = string | null | undefined;

/** What printed pages read of the doctor's row. */
export interface PrintedDoctor {
  title?: Text;
  surname?: Text;
  name?: Text;
  specialty_v2?: Text | number;
  specialty_v2_text?: Text;
  code_prestataire?: Text;
  letters_key?: Text;
  numeroRue?: Text;
  rue?: Text;
  codePays?: Text;
  codePostal?: Text;
  localite?: Text;
  telephone?: Text;
  fax?: Text;
  email?: Text;
  /** Free texts of the invoice settings. */
  details?: Text;
  address?: Text;
  bank_details?: Text;
}

/** Somebody a letter goes to: a person, or an organisation that has only a `name`. */
export interface Addressee {
  title?: Text;
  surname?: Text;
  maiden_name?: Text;
  name?: Text;
  house_number?: Text;
  address?: Text;
  postal_code?: Text;
  city?: Text;
  country?: Text;
}

/** What printed pages read of the patient's card. */
export interface PrintedPatient extends Addressee {
  matricule?: Text | number;
  no_matricule?: number | boolean | null;
  birth_date?: Text;
  insurance?: Text;
  sex?: Text;
  profession?: Text;
  phone?: Text;
  additional_phone?: Text;
  email?: Text;
}

/** The parts that are there, with one separator between them. */
export function joined(separator: string, ...parts: (Text | number)[]): string {
  return parts
    .map((part) => String(part ?? '').trim())
    .filter(Boolean)
    .join(separator);
}

/** A person's name, as every screen and list writes it: the family names, then the first names. */
export function fullName(person: Addressee & { maidenName?: Text }): string {
  return joined(' ', person.surname, person.maiden_name ?? person.maidenName, person.name);
}

/** The same for a row of a list that names its patient. */
export const patientNameOf = (row: {
  patient_surname?: Text;
  patient_maiden_name?: Text;
  patient_name?: Text;
}): string => joined(' ', row.patient_surname, row.patient_maiden_name, row.patient_name);

/** Name, street and city, as on an envelope. */
export function addressLines(to: Addressee): string[] {
  const postalCode = to.postal_code?.trim();
  return [
    fullName(to),
    joined(', ', to.house_number, to.address),
    joined(' ', postalCode && formatPostalCode(to.country, postalCode), to.city),
  ];
}

/** The address on a letter: with the title, the family names in capitals, and the country. */
export function formalAddressLines(to: Addressee): string[] {
  const name = joined(' ', to.surname?.toUpperCase(), to.maiden_name?.toUpperCase(), to.name);
  const country = findCountry(to.country)?.nameFr ?? to.country;
  return [to.title, name, ...addressLines(to).slice(1), country].flatMap((line) => line?.trim() || []);
}

export function doctorName(doctor: PrintedDoctor): string {
  return joined(' ', doctor.title, doctor.surname, doctor.name);
}

/** Street and city of the practice. */
export function practiceLines(doctor: PrintedDoctor): string[] {
  const postalCode = doctor.codePostal && formatPostalCode('LU', doctor.codePostal);
  return [joined(', ', doctor.numeroRue, doctor.rue), joined(' ', postalCode, doctor.localite)];
}

/** "123456-78": a provider code of eight digits in the form of the CNS. */
export function formatProviderCode(code: Text): string {
  return (code ?? '').replace(/(\d{6})(\d{2})/, '$1-$2');
}

/** The name and the one-line address of a doctor, or of a person with the same fields. */
export function recipientNameAndAddress(person: PrintedDoctor): { nomPrenom: string; adresse: string } {
  const tidy = (text: Text) => (text ?? '').replace(/\s+/g, ' ').trim();
  const country = tidy(person.codePays).toUpperCase() || 'LU';
  const postalCode = tidy(person.codePostal);
  const address = joined(
    ', ',
    tidy(person.numeroRue),
    tidy(person.rue),
    joined(
      ' ',
      /^\d+$/.test(postalCode) ? formatPostalCode(country, postalCode) : postalCode,
      tidy(person.localite),
    ),
  );
  return {
    nomPrenom: joined(' ', tidy(person.surname).toUpperCase(), tidy(person.name)),
    adresse: address
      ? joined(', ', address, country === 'LU' ? '' : (countryNameFr(country) ?? country))
      : joined(', ', ...(person.address ?? '').split(/\r?\n/)),
  };
}

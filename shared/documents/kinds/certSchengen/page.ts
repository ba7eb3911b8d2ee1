/*
 * Prints the Schengen certificate for carrying a patient's medication and reports which texts are
 * too long for it. Both exported functions read the stored data through `dataOf` and `textsOf`,
 * and both take their widths from the same rooms, so the length check and the paper agree.
 * `render` builds the parts about doctor, patient and journey once, then repeats them on a sheet
 * for each medication that has been filled in. `tooLong` goes over the whole stored list instead,
 * so that its positions match the stored data.
 */
import { findCountry, formatPostalCode } from '../../../countries.ts';
import { daysBetween } from '../../../dates.ts';
import { sexOfTitle } from '../../../patients/card.ts';
import { fit } from '../../fit.ts';
import { type Html, html, type Printable } from '../../html.ts';
import type { JsonRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  formSheet,
  formTitle,
  isTooLong,
  type Room,
  section,
  signing,
  stacked,
} from '../../pages/plain-form.ts';
import { dataOf, dateOrToday, dateText, dayOf, familyName, textsOf } from '../../pages/values.ts';
import { joined, type PrintedDoctor, type PrintedPatient } from '../../people.ts';

/**
 * Widths in millimetres. Two halves take 145.48 and three thirds 144.84 of the whole 159.62, and
 * what remains becomes the gaps in a row. `map` returns an array of unknown length, so the cast
 * tells TypeScript that there are three.
 */
const [third, half, whole] = [48.28, 72.74, 159.62].map((width) => ({ width, smallest: 7 })) as [
  Room,
  Room,
  Room,
];

/**
 * `tooLong` measures these against `half`, so `render` has to print them at that width as well.
 */
const patientFields = ['documentIdentite', 'lieuNaissance', 'nationalite'] as const;
/**
 * Read as texts but not measured: they reach the paper only after being formatted as dates.
 */
const dateFields = ['createdAt', 'voyageDebut', 'voyageFin', 'validiteDebut', 'validiteFin'] as const;
/**
 * The keys are the names in the stored medication. This one table gives the type, the list of
 * texts to read, the length limits and the printed widths. A new key is read and measured at once,
 * but appears on paper only when `prescription` prints it too.
 */
const medicationRooms = {
  nomCommercial: half,
  presentation: half,
  substance: half,
  concentration: half,
  modeEmploi: half,
  quantiteTotale: half,
  dureePrescription: half,
  remarques: whole,
};
/**
 * `Object.keys` is typed as `string[]`, hence the cast. The order of the table is also the order
 * in which `tooLong` reports a medication's fields.
 */
const medicationFields = Object.keys(medicationRooms) as (keyof typeof medicationRooms)[];
type Medication = Record<keyof typeof medicationRooms, string>;

function medicationsOf({ medicaments }: Record<string, unknown>): Medication[] {
  // Anything but an array counts as no medication. A null item becomes an empty medication instead
  // of being dropped, so the later ones keep their positions.
  return (Array.isArray(medicaments) ? medicaments : []).map((item) => textsOf(item ?? {}, medicationFields));
}

/** A medication's field is named as "medicaments.0.modeEmploi". */
export function tooLong(row: JsonRow): string[] {
  const data = dataOf(row);
  const texts = textsOf(data, patientFields);
  // The position counts from 0 in the stored list, blank medications included. With an empty first
  // medication and too long remarks in the second, the name is "medicaments.1.remarques", although
  // `render` prints a single sheet.
  return [
    ...patientFields.filter((name) => isTooLong(texts[name], half)),
    ...medicationsOf(data).flatMap((medication, at) =>
      medicationFields
        .filter((name) => isTooLong(medication[name], medicationRooms[name]))
        .map((name) => `medicaments.${at}.${name}`),
    ),
  ];
}

/** The Schengen certificate for carrying narcotics: one sheet for each medication. */
export function render(row: JsonRow, context: PageContext): Html[] {
  const data = dataOf(row);
  const texts = textsOf(data, [...patientFields, ...dateFields]);
  const { patient, doctor } = context;
  // The row's own creation date goes first; the one inside the data serves only when the column is
  // null or undefined.
  const date = dateOrToday(row.created_at ?? texts.createdAt);
  const journey = periodOf(texts.voyageDebut, texts.voyageFin);
  // Doesn't depend on the medication, so all sheets of one certificate carry the same doctor,
  // patient and dates.
  const common = [
    formTitle(
      'Certificat Schengen',
      'Transport de stupéfiants/psychotropes dans le cadre d’un traitement médical',
    ),
    fields(
      stacked('Pays', 'Luxembourg', third),
      stacked('Lieu', doctor.localite, third),
      stacked('Date', date, third),
    ),
    section('A. Médecin prescripteur'),
    fields(
      stacked('Nom', doctor.surname, third),
      stacked('Prénom', doctor.name, third),
      stacked('Téléphone', doctor.telephone, third),
    ),
    fields(stacked('Adresse', practiceAddress(doctor), whole)),
    signing('', context),
    section('B. Patient'),
    fields(
      patientName(patient),
      stacked('N° du passeport ou de la pièce d’identité', texts.documentIdentite, half),
    ),
    fields(
      stacked('Lieu de naissance', texts.lieuNaissance, half),
      stacked('Date de naissance', dateText(patient.birth_date), half),
    ),
    fields(stacked('Nationalité', texts.nationalite, half), stacked('Sexe', sexOf(patient), half)),
    fields(stacked('Adresse', patientPostalAddress(patient), whole)),
    fields(
      stacked('Durée du voyage', journey && `${daysText(journey.days)} (${journey.text})`, half),
      stacked('Validité du certificat', periodOf(texts.validiteDebut, texts.validiteFin)?.text, half),
    ),
  ];
  // Joining all eight texts gives an empty string only when each of them is empty, so one filled
  // field is enough for a sheet.
  const filled = medicationsOf(data).filter((medication) => joined('', ...Object.values(medication)));
  // Without a filled medication an empty one takes its place: the result has at least one sheet,
  // with section C left blank.
  return (filled.length ? filled : [textsOf({}, medicationFields)]).map((medication) =>
    formSheet(
      html`<div style="width:159.62mm;margin:auto">${common}${prescription(medication)}${authority}</div>`,
    ),
  );
}

/**
 * Must stay above `authority`, which calls it while the module loads; a `const` can't be used
 * before its line has run.
 */
const fields = (...content: Printable[]) =>
  html`<div style="display:flex;justify-content:space-between;margin:1.5mm 0">${content}</div>`;

/**
 * The duration is the one text changed before printing, so it goes to `stacked` directly. The
 * others go through `field`, which takes text and width by the same key.
 */
function prescription(medication: Medication): Printable {
  const typed = medication.dureePrescription.trim();
  // A bare number of one to three digits other than zero gets its unit: "10" prints "10 jours" and
  // "1" prints "1 jour". "0" and "2 semaines" stay as typed.
  const duration = /^\d{1,3}$/.test(typed) && Number(typed) ? daysText(Number(typed)) : typed;
  const field = (name: string, key: keyof Medication) => stacked(name, medication[key], medicationRooms[key]);
  return [
    section('C. Médicament prescrit'),
    fields(field('Nom commercial', 'nomCommercial'), field('Présentation', 'presentation')),
    fields(field('Substance active', 'substance'), field('Concentration', 'concentration')),
    fields(field('Mode d’emploi', 'modeEmploi'), field('Quantité totale', 'quantiteTotale')),
    fields(stacked('Durée de la prescription', duration, half)),
    fields(field('Remarques', 'remarques')),
  ];
}

/**
 * Holds nothing from the row, so it is built once and shared by all certificates. Its two blanks
 * are empty and four lines high.
 */
const authority = [
  section('D. Réservé à l’autorité compétente'),
  fields(
    stacked('Désignation et adresse', '', { ...half, lines: 4 }),
    stacked('Cachet et signature', '', { ...half, lines: 4 }),
  ),
];

/** A surname that is too long for its own blank shares one with the first name, without the maiden name if need be. */
function patientName(patient: PrintedPatient): Html {
  // With `smallest` equal to `size` the text may not shrink, so the answer holds for exactly that
  // size.
  const fitsAt = (text: string, width: number, size: number) =>
    fit(text, { width, size, smallest: size }).fits;
  const surname = familyName(patient);
  // The two separate blanks and their gap fill one half: 29.16 + 0.6 + 42.98 = 72.74. Changing one
  // of these widths means adjusting another.
  if (fitsAt(surname, 29.16, 10)) {
    return html`<div style="display:flex;gap:.6mm">${stacked('Nom', surname, { width: 29.16 })}${stacked('Prénom', patient.name, { width: 42.98, smallest: 7 })}</div>`;
  }
  const full = joined(' ', surname, patient.name);
  // The shared blank is tried with the full family name at size 6. If even that doesn't fit, the
  // plain surname in capitals replaces it.
  const name = fitsAt(full, half.width, 6) ? full : joined(' ', patient.surname?.toUpperCase(), patient.name);
  return stacked('Nom et prénom', name, { width: half.width });
}

function periodOf(start: string, end: string): { days: number; text: string } | undefined {
  // Both the first and the last day count: the 1st to the 10th is 9 days apart and gives 10, and a
  // journey within one day gives 1.
  const days = daysBetween(dayOf(start), dayOf(end)) + 1;
  // An end before the start gives 0 or less, and the callers then leave their blank empty.
  return days > 0 ? { days, text: `du ${dateText(start)} au ${dateText(end)}` } : undefined;
}

const daysText = (days: number) => `${days} ${days > 1 ? 'jours' : 'jour'}`;

function sexOf({ sex, title }: PrintedPatient): string {
  // The whole text has to match, whatever its case: "F" and "feminin" give "Féminin", while an
  // unknown word gives an empty string.
  const nameOf = (text: string) =>
    /^(m|male|masculin)$/i.test(text) ? 'Masculin' : /^(f|female|f[eé]minin)$/i.test(text) ? 'Féminin' : '';
  // The title decides only when the stored sex is empty or not recognised.
  return nameOf(sex?.trim() ?? '') || nameOf(sexOfTitle(title));
}

function townOf(
  country: string | null | undefined,
  postalCode?: string | null,
  town?: string | null,
): string {
  const code = postalCode?.trim();
  // A code that already has a country prefix, such as "L-1234", is kept, so it doesn't get a
  // second one. A bare code goes through `formatPostalCode`.
  return joined(' ', code && !/^[a-z]{1,3}-/i.test(code) ? formatPostalCode(country, code) : code, town);
}

/**
 * The single `address` text is used only when both house number and street are empty. `||` lets an
 * empty country code fall back to Luxembourg as a missing one does.
 */
const practiceAddress = (doctor: PrintedDoctor) =>
  joined(
    ', ',
    joined(', ', doctor.numeroRue, doctor.rue) || doctor.address,
    townOf(doctor.codePays || 'LU', doctor.codePostal, doctor.localite),
  );

function patientPostalAddress({ house_number, address, postal_code, city, country }: PrintedPatient): string {
  const found = findCountry(country);
  // The country is named only for an address outside Luxembourg. One that `findCountry` doesn't
  // know is printed as stored.
  const abroad = found?.code === 'LU' ? '' : (found?.nameFr ?? country);
  return joined(', ', house_number, address, townOf(country, postal_code, city), abroad);
}

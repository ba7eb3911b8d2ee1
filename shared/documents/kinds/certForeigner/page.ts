/*
 * Prints the medical check of a foreigner as two sheets, both built from the same row and context.
 * `render` collects the parts of each sheet and wraps them with `formSheet`. The free text of the
 * row goes mostly through `text`, which looks up the space for a column in `rooms`, and `tooLong`
 * checks the row against that same table. A change of space therefore reaches the print and the
 * check together.
 */
import { formatMatricule } from '../../../patients/matricule.ts';
import { type Html, html, type Printable } from '../../html.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  caption,
  check,
  columnsTooLong,
  entry,
  formRow,
  formSheet,
  formTitle,
  noOrYes,
  section,
  signing,
  stacked,
} from '../../pages/plain-form.ts';
import { dateOrToday, dateText, dayOf, formalName } from '../../pages/values.ts';
import { addressLines, joined } from '../../people.ts';
import { layout } from './layout.ts';

type Row = LayoutRow<typeof layout>;

const wide = { width: 135 };
const area = (lines: number) => ({ width: 135, lines });
/**
 * The keys are column names, and `text` accepts no others, so a new free-text column has to be
 * given its space here before it can be printed that way. `area(4)` stands for a width of 135 and
 * four lines, while `wide` sets no number of lines. Choices and flags are missing here because
 * they print as boxes.
 */
const rooms = {
  patient_country_origin: wide,
  patient_stay_purpose: wide,
  signature_place: { width: 50 },
  antecedents: area(4),
  traitements: area(4),
  taille: wide,
  poids: wide,
  pression_arterielle: wide,
  auscultation_cardio_pulmonaire: area(2),
  examen_general: area(3),
  dermato: area(2),
  glycemie_capillaire: wide,
  bandelette_urinaire: wide,
  statut_vaccinal_details: area(2),
  examens_biologiques_details: area(3),
};

/**
 * Names the texts of a row that exceed their space. It must go on using the `rooms` that the page
 * prints with, or a text could pass here and still not fit on paper.
 */
export const tooLong = (row: Row): string[] => columnsTooLong(layout, row, rooms);

/** The medical check of a foreigner: the certificate, then the findings. */
export const render = (row: Row, context: PageContext): Html[] =>
  [certificate(row, context), findings(row, context)].map(formSheet);

/**
 * The column serves twice, as the key of the value and as the key of its space, so the two cannot
 * drift apart.
 */
const text = (row: Row, name: string, column: keyof typeof rooms) =>
  formRow(entry(name, row[column], rooms[column]));

/** The form keeps its label for a patient without matricule, whose birth date is written as a matricule begins. */
const matriculeRow = ({ patient }: PageContext) =>
  formRow(
    entry(
      'Matricule',
      patient.no_matricule
        ? dayOf(patient.birth_date).replaceAll('-', ' ')
        : formatMatricule(patient.matricule),
      wide,
    ),
  );

/**
 * Builds the first sheet. The doctor and the patient come from the context, while the answers come
 * from the row.
 */
function certificate(row: Row, context: PageContext): Printable {
  const { patient, doctor } = context;
  // A row without a type of doctor ticks the general practitioner, the same choice the form starts
  // with. A value outside the three known ones ticks no box.
  const doctorType = row.doctor_type || 'generaliste';
  // Street and town are joined with spaces first and with a comma afterwards, so that the comma
  // stands only between the two halves.
  const practice = joined(
    ', ',
    joined(' ', doctor.numeroRue, doctor.rue),
    joined(' ', doctor.codePostal, doctor.localite),
  );
  // The boxes complete the sentence begun by 'Je soussigné(e) certifie que la personne examinée',
  // and `what` ends it, so each caption has to begin with 'de' or 'd’'. The two flags are passed
  // on separately, so a row with neither set leaves both boxes empty.
  const statement = (what: string, isExempt: number, isNot: number) =>
    formRow(check(isExempt, 'est exempte'), check(isNot, 'n’est pas exempte'), caption(what));
  // The order of this array is the order on paper. The address row leaves out the first address
  // line, as the names have rows of their own above it. A sex other than `male` or `female` leaves
  // both boxes empty. An empty place of signature gives way to the doctor’s locality.
  return [
    formTitle('Certificat de contrôle médical des étrangers', 'Page 1/2'),
    section('Médecin'),
    formRow(entry('Nom', joined(' ', doctor.name, doctor.surname), wide)),
    formRow(entry('Adresse', practice, wide)),
    formRow(
      check(doctorType === 'generaliste', 'Médecin généraliste'),
      check(doctorType === 'interne', 'Spécialiste en médecine interne'),
      check(doctorType === 'pediatre', 'Pédiatre'),
    ),
    section('Personne examinée'),
    formRow(entry('Nom', joined(' ', patient.surname?.toUpperCase(), patient.maiden_name), wide)),
    formRow(entry('Prénoms', patient.name, wide)),
    matriculeRow(context),
    formRow(entry('Adresse', joined(', ', ...addressLines(patient).slice(1)), wide)),
    formRow(
      caption('Sexe :'),
      html`<span style="width:135mm">${check(patient.sex === 'male', 'Masculin')}${check(patient.sex === 'female', 'Féminin')}</span>`,
    ),
    text(row, 'Pays d’origine', 'patient_country_origin'),
    text(row, 'Objet du séjour', 'patient_stay_purpose'),
    section('Constatations'),
    html`<p>Je soussigné(e) certifie que la personne examinée</p>`,
    statement('de maladie soumise à quarantaine', row.quarantine_exempt, row.quarantine_not_exempt),
    statement('de toxicomanie', row.toxicomania_exempt, row.toxicomania_not_exempt),
    statement(
      'd’affection incompatible avec l’objet du séjour',
      row.stay_purpose_health_exempt,
      row.stay_purpose_health_not_exempt,
    ),
    statement('de trouble psychologique ou mental', row.psycho_mental_exempt, row.psycho_mental_not_exempt),
    section('Conclusion'),
    formRow(check(row.meets_conditions, 'Elle remplit les conditions médicales du séjour.')),
    formRow(check(row.does_not_meet_conditions, 'Elle ne remplit pas les conditions médicales du séjour.')),
    signing(
      [
        stacked('Fait à', row.signature_place || doctor.localite, rooms.signature_place),
        html`<p>Le ${dateOrToday(row.signature_date)}</p>`,
      ],
      context,
    ),
  ];
}

/**
 * Builds the second sheet, which repeats the name and the matricule so that it can be matched to
 * the first. It is dated by `created_at`, whereas the certificate is dated by `signature_date`.
 */
function findings(row: Row, context: PageContext): Printable {
  // An empty status prints as up to date, in line with the initial value of the form.
  const vaccination = row.statut_vaccinal || 'en_regle';
  return [
    formTitle('Fiche d’examen médical', 'Page 2/2'),
    formRow(entry('Nom et prénoms', formalName(context.patient), wide)),
    matriculeRow(context),
    section('Anamnèse'),
    text(row, 'Antécédents', 'antecedents'),
    text(row, 'Traitements', 'traitements'),
    section('Examen clinique'),
    text(row, 'Taille', 'taille'),
    text(row, 'Poids', 'poids'),
    text(row, 'Pression artérielle', 'pression_arterielle'),
    text(row, 'Auscultation cardio-pulmonaire', 'auscultation_cardio_pulmonaire'),
    text(row, 'Examen général', 'examen_general'),
    text(row, 'Examen de la peau', 'dermato'),
    text(row, 'Glycémie capillaire', 'glycemie_capillaire'),
    text(row, 'Bandelette urinaire', 'bandelette_urinaire'),
    section('Vaccinations et biologie'),
    formRow(
      caption('Statut vaccinal'),
      check(vaccination === 'en_regle', 'En règle'),
      check(vaccination === 'a_faire', 'À faire'),
      check(vaccination === 'en_cours', 'En cours'),
    ),
    text(row, 'Précisions', 'statut_vaccinal_details'),
    formRow(noOrYes('Examens biologiques', row.examens_biologiques)),
    text(row, 'Précisions', 'examens_biologiques_details'),
    signing(`Le ${dateText(row.created_at)}`, context),
  ];
}

/*
 * Defines the input form for the medical check of a foreigner and converts five of its choices
 * between the single value held on screen and the two flags held in a row. `pairs` names the two
 * columns of each such choice, and `pairFields` joins them, once at load, to the option values of
 * the field with the same name. `read` and `write` both run over that joined list, so they cover
 * the same choices. Columns and options are matched by position alone, so the order of the options
 * in a paired field must follow the order of its columns in `pairs`.
 */
import { text } from '../../../screen-text.ts';
import {
  area,
  choice,
  clinicalExam,
  conclusion,
  day,
  details,
  flag,
  height,
  history,
  issued,
  line,
  today,
  weight,
} from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import { fieldOf } from '../../pages/columns.ts';
import { layout } from './layout.ts';

/**
 * The four findings share these options. `exempt` must stay first, because the first column in
 * each of their pairs is the `_exempt` one; swapping the two lines would store the opposite
 * answer.
 */
const exemption = [
  { value: 'exempt', label: text('certificateForeignerMedicalModal.exempt', 'Exempt') },
  { value: 'not_exempt', label: text('certificateForeignerMedicalModal.notExempt', 'Non exempt') },
];
/**
 * Returns only the settings that the findings have in common, so a caller can pass them as they
 * are or spread them beside its own, as `quarantine` does with its heading. For 'Free of drug
 * addiction' the meaning becomes 'Free of drug addiction: exempt (exempt) or not (not_exempt)',
 * which names the stored values and so must change with `exemption`.
 */
const finding = (meaning: string): Partial<Field> => ({
  options: exemption,
  initial: 'exempt',
  meaning: `${meaning}: exempt (exempt) or not (not_exempt)`,
});

/** Each of these choices is stored as two flags: the column of its first option, and that of its second. */
const pairs = {
  quarantine: ['quarantine_exempt', 'quarantine_not_exempt'],
  toxicomania: ['toxicomania_exempt', 'toxicomania_not_exempt'],
  stayPurposeHealth: ['stay_purpose_health_exempt', 'stay_purpose_health_not_exempt'],
  psychoMental: ['psycho_mental_exempt', 'psycho_mental_not_exempt'],
  conclusion: ['meets_conditions', 'does_not_meet_conditions'],
} as const;

/**
 * The names of the paired choices must equal the keys of `pairs`. A field renamed here alone still
 * compiles, but it drops out of `pairFields` and is then neither read from its flags nor written
 * to them. The initial values of `doctorType` and `statutVaccinal` are also the ones the printed
 * page falls back to when the row holds none.
 */
const fields = [
  issued(),
  choice('doctorType', text('certificateForeignerMedicalModal.doctorType', 'Médecin'), {
    initial: 'generaliste',
    options: [
      { value: 'generaliste', label: text('certificateForeignerMedicalModal.generaliste', 'Généraliste') },
      { value: 'interne', label: text('certificateForeignerMedicalModal.interne', 'Interniste') },
      { value: 'pediatre', label: text('certificateForeignerMedicalModal.pediatre', 'Pédiatre') },
    ],
  }),
  line('patientCountryOrigin', text('certificateForeignerMedicalModal.countryOrigin', 'Pays d’origine'), {
    isHalf: true,
    meaning: 'The patient’s country of origin',
  }),
  line('patientStayPurpose', text('certificateForeignerMedicalModal.stayPurpose', 'But du séjour'), {
    meaning: 'Purpose of the stay in Luxembourg',
  }),

  choice('quarantine', text('certificateForeignerMedicalModal.quarantine', 'Maladies quarantenaires'), {
    heading: text('certificateForeignerMedicalModal.findings', 'Constatations'),
    ...finding('Free of the diseases that require quarantine'),
  }),
  choice(
    'toxicomania',
    text('certificateForeignerMedicalModal.toxicomania', 'Toxicomanie'),
    finding('Free of drug addiction'),
  ),
  choice(
    'stayPurposeHealth',
    text('certificateForeignerMedicalModal.stayPurposeHealth', 'Affections contraires au but du séjour'),
    finding('Free of conditions that endanger the purpose of the stay'),
  ),
  choice(
    'psychoMental',
    text('certificateForeignerMedicalModal.psychoMental', 'Troubles psychiques ou mentaux'),
    finding('Free of psychological or mental disorders'),
  ),
  choice('conclusion', conclusion, {
    initial: 'meets',
    meaning: 'Conclusion: meets the conditions (meets) or does not (does_not_meet)',
    options: [
      { value: 'meets', label: text('certificateForeignerMedicalModal.meets', 'Remplit les conditions') },
      {
        value: 'does_not_meet',
        label: text('certificateForeignerMedicalModal.doesNotMeet', 'Ne remplit pas les conditions'),
      },
    ],
  }),
  line('signaturePlace', text('certificateForeignerMedicalModal.signaturePlace', 'Signé à'), {
    // `||` rather than `??`, so that an empty locality also gives way to Luxembourg, as does a
    // context without a doctor.
    initial: ({ doctor }) => doctor?.localite || 'Luxembourg',
    isHalf: true,
  }),
  day('signatureDate', text('certificateForeignerMedicalModal.signatureDate', 'Le'), {
    means: 'lastOrSoon',
    initial: today,
    isFresh: true,
  }),

  area('antecedents', history, { heading: clinicalExam, meaning: 'Medical history' }),
  area('traitements', text('certificateForeignerMedicalModal.traitements', 'Traitements en cours'), {
    meaning: 'Current treatments',
  }),
  line('taille', height, { isHalf: true, isPassing: true, meaning: 'Height, cm' }),
  line('poids', weight, { isPassing: true, meaning: 'Weight, kg' }),
  line('pressionArterielle', text('certificateForeignerMedicalModal.pression', 'Pression artérielle'), {
    isPassing: true,
    meaning: 'Blood pressure',
  }),
  area(
    'auscultationCardioPulmonaire',
    text('certificateForeignerMedicalModal.auscultation', 'Auscultation cardio-pulmonaire'),
    { isPassing: true, meaning: 'Heart and lung auscultation' },
  ),
  area('examenGeneral', text('certificateForeignerMedicalModal.examenGeneral', 'Examen général'), {
    isPassing: true,
    meaning: 'General examination',
  }),
  line('dermato', text('certificateForeignerMedicalModal.dermato', 'Examen de la peau'), {
    isPassing: true,
    meaning: 'Skin examination',
  }),
  line('glycemieCapillaire', text('certificateForeignerMedicalModal.glycemie', 'Glycémie capillaire'), {
    isHalf: true,
    isPassing: true,
    meaning: 'Capillary blood glucose',
  }),
  line('bandeletteUrinaire', text('certificateForeignerMedicalModal.bandelette', 'Bandelette urinaire'), {
    isPassing: true,
    meaning: 'Urine dipstick',
  }),
  choice('statutVaccinal', text('certificateForeignerMedicalModal.statutVaccinal', 'Vaccinations'), {
    initial: 'en_regle',
    meaning: 'Vaccinations up to date (en_regle), to do (a_faire) or under way (en_cours)',
    options: [
      { value: 'en_regle', label: text('certificateForeignerMedicalModal.enRegle', 'En règle') },
      { value: 'a_faire', label: text('certificateForeignerMedicalModal.aFaire', 'À faire') },
      { value: 'en_cours', label: text('certificateForeignerMedicalModal.enCours', 'En cours') },
    ],
  }),
  line('statutVaccinalDetails', details, { meaning: 'Vaccination details' }),
  flag('examensBiologiques', text('certificateForeignerMedicalModal.biologie', 'Examens biologiques faits'), {
    isPassing: true,
    meaning: 'Laboratory tests were done',
  }),
  area(
    'examensBiologiquesDetails',
    text('certificateForeignerMedicalModal.biologieDetails', 'Examens et résultats'),
    { isPassing: true, meaning: 'Which laboratory tests and results' },
  ),
];

/**
 * Returning an empty array makes `flatMap` leave out the fields that are not in `pairs`, and the
 * default for `options` covers the fields that have none. For `quarantine` the entry holds the
 * columns `quarantine_exempt` and `quarantine_not_exempt` beside the values `exempt` and
 * `not_exempt`, index by index. The cast holds because `name in pairs` was tested just before.
 */
const pairFields = fields.flatMap(({ name, options = [] }) =>
  name in pairs
    ? { name, columns: pairs[name as keyof typeof pairs], values: options.map(({ value }) => value) }
    : [],
);

/**
 * `read` searches the values from the end and compares each flag with the number 1. Flags 1 and 0
 * give `exempt`, 0 and 1 give `not_exempt`, 1 and 1 also give `not_exempt`, and 0 and 0 give an
 * empty string.
 */
export const form: FormDef = {
  fields,
  // The second box wins, and a row with neither stays unanswered.
  read: (row) =>
    Object.fromEntries(
      pairFields.map(({ name, columns, values }) => [
        name,
        values.findLast((_, at) => row[columns[at]!] === 1) ?? '',
      ]),
    ),
  // Sets both flags of each pair, so a changed answer also clears the flag of the former one:
  // `does_not_meet` gives false for `meets_conditions` and true for `does_not_meet_conditions`. An
  // empty answer matches neither value and gives false twice, which keeps an unanswered choice
  // unanswered. A state that lacks a paired field would clear its flags in the same way, so pass
  // the whole state.
  write: (state) =>
    Object.fromEntries(
      pairFields.flatMap(({ name, columns, values }) =>
        columns.map((column, at) => [fieldOf(layout, column), state[name] === values[at]]),
      ),
    ),
};

/*
 * Describes the request for a pathology examination of a skin sample. Fixation, technique and
 * clinical information are asked in every case, while the melanocytic and inflammatory questions
 * open only when their tick is set. `read` and `write` are counterparts: they translate between
 * columns that hold yes, no or nothing and choices that hold words. `problems` adds checks that
 * concern more than one field, above all that at least one technique is ticked.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, flag, line } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { clearable, unanswered, when, yesNo } from '../../forms/request-fields.ts';
import {
  clinicalInformation,
  fixations,
  isNonCnsInsured,
  pathologyFields,
  samplingTimeProblems,
} from '../sample-fields.ts';

/**
 * Kept as a list of its own because `problems` goes through its names: a tick added here counts as
 * a technique at once. For the same reason, nothing but techniques belongs in it. The first tick
 * carries the heading, so it has to stay first.
 */
const techniques = [
  flag('procPunchBiopsie', text('demandeAnapathDermatoModal.procPunchBiopsie', 'Punch-biopsie'), {
    heading: text('demandeAnapathDermatoModal.technique', 'Technique'),
    isHalf: true,
    meaning: 'Punch biopsy',
  }),
  flag('procPunchExerese', text('demandeAnapathDermatoModal.procPunchExerese', 'Punch-exérèse'), {
    meaning: 'Punch excision',
  }),
  flag('procShave', verbatim('Shave'), { isHalf: true, meaning: 'Shave' }),
  flag('procBiopsie', text('demandeAnapathGeneralModal.biopsie', 'Biopsie'), { meaning: 'Biopsy' }),
  flag(
    'procExereseChirurgicale',
    text('demandeAnapathDermatoModal.procExereseChirurgicale', 'Exérèse chirurgicale'),
    { meaning: 'Surgical excision' },
  ),
  flag('procIf', verbatim('IF'), { isHalf: true, meaning: 'IF' }),
  flag('procMe', verbatim('ME'), { meaning: 'ME' }),
];

/**
 * Shown only while `melanocytaireActive` is ticked. The ticks are independent, so the form itself
 * doesn't stop two ages of the lesion from being ticked together. `suspicionMelanome` is the
 * exception among them: it is a yes or no question, and `read` and `write` below have to convert
 * it.
 */
const melanocytic = [
  line('melanocytaireTaille', text('demandeAnapathDermatoModal.melanocytaireTaille', 'Taille de la lésion'), {
    meaning: 'Size of the lesion',
  }),
  yesNo('suspicionMelanome', text('demandeAnapathDermatoModal.suspicionMelanome', 'Suspicion de mélanome'), {
    meaning: 'Melanoma suspected',
  }),
  flag(
    'ancienneteCongenitale',
    text('demandeAnapathDermatoModal.ancienneteCongenitale', 'Lésion congénitale'),
    { meaning: 'Congenital lesion' },
  ),
  flag('ancienneteRecente', text('demandeAnapathDermatoModal.ancienneteRecente', 'Lésion récente'), {
    meaning: 'Recent lesion',
  }),
  flag('ancienneteInconnue', text('demandeAnapathDermatoModal.ancienneteInconnue', 'Ancienneté inconnue'), {
    meaning: 'Age of the lesion unknown',
  }),
  flag('modifTaille', text('demandeAnapathDermatoModal.modifTaille', 'Changement de taille'), {
    meaning: 'Change of size',
  }),
  flag('modifCouleur', text('demandeAnapathDermatoModal.modifCouleur', 'Changement de couleur'), {
    meaning: 'Change of colour',
  }),
  flag('modifUlceration', text('demandeAnapathDermatoModal.modifUlceration', 'Ulcération'), {
    meaning: 'Ulceration',
  }),
  flag('ctxMelTraumatisme', text('demandeAnapathDermatoModal.ctxMelTraumatisme', 'Traumatisme'), {
    meaning: 'Trauma',
  }),
  flag(
    'ctxMelBiopsieAnterieure',
    text('demandeAnapathDermatoModal.ctxMelBiopsieAnterieure', 'Biopsie antérieure'),
    { meaning: 'Earlier biopsy' },
  ),
  flag('ctxMelUv', text('demandeAnapathDermatoModal.ctxMelUv', 'Exposition aux UV'), {
    meaning: 'UV exposure',
  }),
  flag('ctxMelGrossesse', text('demandeAnapathDermatoModal.ctxMelGrossesse', 'Grossesse'), {
    isPassing: true,
    meaning: 'Pregnancy',
  }),
  flag(
    'ctxMelNaevusDysplasique',
    text('demandeAnapathDermatoModal.ctxMelNaevusDysplasique', 'Nævus dysplasique'),
    { meaning: 'Dysplastic naevus' },
  ),
];

/**
 * Shown only while `inflammatoireActive` is ticked. Ticks cover the usual symptoms, contexts and
 * infections, and each of these three has a free line for what the ticks don't name. All of them
 * are plain ticks and lines, so none needs a conversion in `read` or `write`.
 */
const inflammatory = [
  flag('inflUnique', text('demandeAnapathDermatoModal.inflUnique', 'Lésion unique'), {
    meaning: 'Single lesion',
  }),
  flag('inflMultiple', text('demandeAnapathDermatoModal.inflMultiple', 'Lésions multiples'), {
    meaning: 'Multiple lesions',
  }),
  line('inflDistribution', text('demandeAnapathDermatoModal.inflDistribution', 'Distribution'), {
    meaning: 'Distribution of the lesions',
  }),
  flag('symPrurit', text('demandeAnapathDermatoModal.symPrurit', 'Prurit'), {
    isHalf: true,
    meaning: 'Itching',
  }),
  flag('symFievre', text('demandeAnapathDermatoModal.symFievre', 'Fièvre'), { meaning: 'Fever' }),
  line('symAutre', text('demandeAnapathDermatoModal.symAutre', 'Autre symptôme'), {
    meaning: 'Other symptom',
  }),
  flag(
    'ctxInfImmunosuppression',
    text('demandeAnapathDermatoModal.ctxInfImmunosuppression', 'Immunosuppression'),
    { meaning: 'Immunosuppression' },
  ),
  flag('ctxInfTransplant', text('demandeAnapathDermatoModal.ctxInfTransplant', 'Transplantation'), {
    meaning: 'Transplant',
  }),
  flag('ctxInfTherapieBio', text('demandeAnapathDermatoModal.ctxInfTherapieBio', 'Thérapie biologique'), {
    meaning: 'Biological therapy',
  }),
  flag('ctxInfArthrite', text('demandeAnapathDermatoModal.ctxInfArthrite', 'Arthrite'), {
    isHalf: true,
    meaning: 'Arthritis',
  }),
  flag('ctxInfSarcoidose', text('demandeAnapathDermatoModal.ctxInfSarcoidose', 'Sarcoïdose'), {
    meaning: 'Sarcoidosis',
  }),
  flag('ctxInfCrohn', verbatim('Crohn'), { isHalf: true, meaning: 'Crohn’s disease' }),
  flag('ctxInfLupus', verbatim('Lupus'), { meaning: 'Lupus' }),
  line('ctxInfAutre', text('demandeAnapathDermatoModal.ctxInfAutre', 'Autre contexte'), {
    meaning: 'Other context',
  }),
  flag('infHiv', verbatim('HIV'), { isHalf: true, meaning: 'Infection: HIV' }),
  flag('infHsv', verbatim('HSV'), { meaning: 'Infection: HSV' }),
  flag('infTbc', text('demandeAnapathDermatoModal.infTbc', 'Tuberculose'), {
    isHalf: true,
    meaning: 'Tuberculosis',
  }),
  flag('infSyphilis', verbatim('Syphilis'), { meaning: 'Infection: syphilis' }),
  flag('infBorreliose', text('demandeAnapathDermatoModal.infBorreliose', 'Borréliose'), {
    meaning: 'Borreliosis',
  }),
  line('infAutre', text('demandeAnapathDermatoModal.infAutre', 'Autre infection'), {
    meaning: 'Other infection',
  }),
];

/**
 * Serves as the label of the field and as the wording handed to its check in `problems`, so the
 * two can't drift apart.
 */
const fixation = text('demandeAnapathDermatoModal.prelevement', 'Fixation');

/** Maps a column that holds yes, no or nothing to the value of its choice. */
const choiceOf = (stored: unknown, yes: string, no: string) =>
  stored === null || stored === undefined || stored === '' ? '' : Number(stored) === 1 ? yes : no;

/**
 * The two ticks that open a group stand directly before it and carry its heading, so the heading
 * stays visible while the group is closed.
 */
export const form: FormDef = {
  fields: [
    ...pathologyFields,
    clearable('prelevement', fixation, { isRequired: true, options: fixations }),
    ...techniques,
    area('renseignementsCliniques', clinicalInformation, {
      isRequired: true,
      meaning: 'Clinical information',
    }),
    flag(
      'melanocytaireActive',
      text('demandeAnapathDermatoModal.melanocytaireActive', 'La lésion est mélanocytaire'),
      {
        heading: text('demandeAnapathDermatoModal.melanocytaire', 'Lésion mélanocytaire'),
        meaning: 'The lesion is melanocytic',
      },
    ),
    ...when((state) => state.melanocytaireActive, melanocytic),
    flag(
      'inflammatoireActive',
      text('demandeAnapathDermatoModal.inflammatoireActive', 'La lésion est inflammatoire'),
      {
        heading: text('demandeAnapathDermatoModal.inflammatoire', 'Lésion inflammatoire'),
        meaning: 'The lesion is inflammatory',
      },
    ),
    ...when((state) => state.inflammatoireActive, inflammatory),
  ],
  // `nonAffilie` is worked out from the patient only while the column is null; a stored yes or no
  // is kept, because spreading `false` adds nothing. The two choices go through `choiceOf`: 1
  // becomes "fixe", 0 becomes "non_fixe", and null becomes an empty answer. The empty case is
  // tested first, since `Number(null)` is 0 and would otherwise read as a no.
  read: (row, _, { patient }) => ({
    ...(row.non_affilie === null && { nonAffilie: isNonCnsInsured(patient) }),
    prelevement: choiceOf(row.prelevement_fixe, 'fixe', 'non_fixe'),
    suspicionMelanome: choiceOf(row.suspicion_melanome, 'oui', 'non'),
  }),
  // Reverses `read`: "fixe" gives true, "non_fixe" gives false, and an empty answer gives null.
  // Without the null, a question left open would come back as a no the next time the row is read.
  // The words must match those in `read`.
  write: ({ prelevement, suspicionMelanome }) => ({
    prelevementFixe: prelevement ? prelevement === 'fixe' : null,
    suspicionMelanome: suspicionMelanome ? suspicionMelanome === 'oui' : null,
  }),
  // One ticked technique is enough, whichever it is. If none is ticked, the first one stands for
  // the whole group and is handed to `unanswered` with the group's heading, so the group is
  // treated as a single question. With only `procShave` ticked, `some` finds it and this part adds
  // nothing.
  problems: (state) => [
    ...samplingTimeProblems(state),
    ...unanswered(state, ['prelevement'], fixation),
    ...(techniques.some(({ name }) => state[name])
      ? []
      : unanswered(state, ['procPunchBiopsie'], text('demandeAnapathDermatoModal.technique', 'Technique'))),
  ],
};

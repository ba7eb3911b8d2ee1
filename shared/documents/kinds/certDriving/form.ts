/*
 * Declares the driving-licence form and converts between its check boxes and two stored lists of
 * words. Most answers are fields with a value of their own, but the specialist opinions and the
 * licence categories each share one text column. read splits such a column into one flag per word
 * and write joins the ticked flags again, both through the same maps. derive runs on a change of
 * state and keeps "Aucune" and the other restrictions apart.
 */
import { text } from '../../../screen-text.ts';
import {
  area,
  choice,
  clinicalExam,
  conclusion,
  details,
  flag,
  height,
  history,
  issued,
  line,
  profession,
  weight,
} from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';

/**
 * Options for a question that depends on another one. The name must be exactly that of the parent
 * field: an unknown name reads as undefined, and the field would never be shown. This helper has
 * to stand above the form, which calls it while the module loads, whereas ticked and wordsOf may
 * stand below because only read and write call them.
 */
const under = (name: string, meaning: string) => ({
  // Returns the parent's value itself, so it is the truthiness that counts: with diabete true the
  // treatment line is shown, with false or undefined it is hidden.
  shownIf: (state: FormState) => state[name],
  isNested: true,
  meaning,
});
/**
 * One label for two fields, the treatment of diabetes and that of epilepsy, so a change of the
 * wording reaches both.
 */
const treatment = text('certificateDrivingLicenseModal.treatment', 'Traitement');

/** Check boxes that share a column, with the word that each puts there. */
const opinions = {
  avisSpecialiseOphtalmologique: 'ophtalmologique',
  avisSpecialiseNeurologique: 'neurologique',
  avisSpecialiseAutre: 'autre',
};
/**
 * The letters are what is stored, and page.ts looks for the same two letters to print the full
 * list of categories. A letter changed here has to change there as well.
 */
const categories = { categoriePermisB: 'B', categoriePermisC: 'C' };
/**
 * The boxes that can't stand beside "Aucune". A new restriction flag must be added to this list
 * too, or derive won't notice it and both could be ticked together.
 */
const restrictions = ['restrictionLunettes', 'restrictionBoiteAuto', 'restrictionAutres'];

/**
 * The order of the fields matters for reading, as a heading sits on the first field of its group
 * and dependent fields follow their parent. Where isHalf is added to the options from under, they
 * are spread into a new object, so the other fields are not affected. The initial values describe
 * the plain case: no restriction, fit to drive, category B.
 */
export const form: FormDef = {
  fields: [
    issued(),
    line('profession', profession, {
      // Starts from the profession on the patient's card, or from an empty text if there is no
      // patient or no profession. Emptying the field doesn't give an empty line on paper, because
      // page.ts falls back to the card again when the row has no profession.
      initial: ({ patient }) => patient?.profession ?? '',
      meaning: 'The patient’s profession',
    }),
    line('taille', height, { isHalf: true, isPassing: true, meaning: 'Height, cm' }),
    line('poids', weight, { isPassing: true, meaning: 'Weight, kg' }),
    line('etatGeneral', text('certificateDrivingLicenseModal.etatGeneral', 'État général'), {
      isPassing: true,
      meaning: 'General condition',
    }),

    flag('diabete', text('certificateDrivingLicenseModal.diabete', 'Diabète'), {
      heading: history,
      meaning: 'Diabetes',
    }),
    line('diabeteTraitement', treatment, under('diabete', 'Diabetes treatment')),
    flag('diabeteHypoglycemies', text('certificateDrivingLicenseModal.hypoglycemies', 'Hypoglycémies'), {
      ...under('diabete', 'Diabetes with hypoglycaemia'),
      isHalf: true,
    }),
    flag(
      'diabeteComplications',
      text('certificateDrivingLicenseModal.complications', 'Complications'),
      under('diabete', 'Diabetes with complications'),
    ),
    flag('epilepsie', text('certificateDrivingLicenseModal.epilepsie', 'Épilepsie'), { meaning: 'Epilepsy' }),
    line('epilepsieTraitement', treatment, { ...under('epilepsie', 'Epilepsy treatment'), isHalf: true }),
    line(
      'epilepsieDerniereCrise',
      text('certificateDrivingLicenseModal.derniereCrise', 'Dernière crise'),
      under('epilepsie', 'Last epileptic seizure'),
    ),
    flag(
      'epilepsiePlus5Ans',
      text('certificateDrivingLicenseModal.plus5Ans', 'Sans crise depuis plus de 5 ans'),
      under('epilepsie', 'No epileptic seizure for more than 5 years'),
    ),
    flag(
      'antecedentsCardio',
      text('certificateDrivingLicenseModal.cardio', 'Antécédents cardiovasculaires'),
      { meaning: 'Cardiovascular history' },
    ),
    flag('cardioDefibrillateur', text('certificateDrivingLicenseModal.defibrillateur', 'Défibrillateur'), {
      ...under('antecedentsCardio', 'Has a defibrillator'),
      isHalf: true,
    }),
    flag(
      'cardioPacemaker',
      text('certificateDrivingLicenseModal.pacemaker', 'Pacemaker'),
      under('antecedentsCardio', 'Has a pacemaker'),
    ),
    flag('cardioPontages', text('certificateDrivingLicenseModal.pontages', 'Pontages'), {
      ...under('antecedentsCardio', 'Had bypass surgery'),
      isHalf: true,
    }),
    flag(
      'cardioStents',
      text('certificateDrivingLicenseModal.stents', 'Stents'),
      under('antecedentsCardio', 'Has stents'),
    ),
    flag(
      'cardioAcfa',
      text('certificateDrivingLicenseModal.acfa', 'Fibrillation auriculaire (ACFA)'),
      under('antecedentsCardio', 'Atrial fibrillation'),
    ),
    area(
      'antecedentsCardioDetails',
      details,
      under('antecedentsCardio', 'Details of the cardiovascular history'),
    ),
    flag('apneesSommeil', text('certificateDrivingLicenseModal.apnees', 'Apnées du sommeil'), {
      meaning: 'Sleep apnoea',
    }),
    flag(
      'apneesCompliance',
      text('certificateDrivingLicenseModal.compliance', 'CPAP utilisée comme prescrit'),
      under('apneesSommeil', 'Uses the CPAP as prescribed'),
    ),
    flag('pratiquesAddictives', text('certificateDrivingLicenseModal.addictions', 'Pratiques addictives'), {
      meaning: 'Addictive practices',
    }),
    flag(
      'affectionsPsychiatriques',
      text('certificateDrivingLicenseModal.psychiatrie', 'Affections psychiatriques'),
      { meaning: 'Psychiatric disorders' },
    ),
    line(
      'affectionCognitiveMms',
      text('certificateDrivingLicenseModal.mms', 'Affection cognitive : score MMS'),
      { isPassing: true, meaning: 'Cognitive disorder: MMSE score' },
    ),
    area(
      'autresAntecedents',
      text('certificateDrivingLicenseModal.autresAntecedents', 'Autres antécédents'),
      { meaning: 'Other medical history' },
    ),

    line('acuiteOdSans', text('certificateDrivingLicenseModal.odSans', 'OD sans correction'), {
      heading: text('certificateDrivingLicenseModal.vision', 'Acuité visuelle'),
      isHalf: true,
      isPassing: true,
      meaning: 'Visual acuity, right eye, without correction',
    }),
    line('acuiteOdAvec', text('certificateDrivingLicenseModal.odAvec', 'OD avec correction'), {
      isPassing: true,
      meaning: 'Visual acuity, right eye, with correction',
    }),
    line('acuiteOgSans', text('certificateDrivingLicenseModal.ogSans', 'OG sans correction'), {
      isHalf: true,
      isPassing: true,
      meaning: 'Visual acuity, left eye, without correction',
    }),
    line('acuiteOgAvec', text('certificateDrivingLicenseModal.ogAvec', 'OG avec correction'), {
      isPassing: true,
      meaning: 'Visual acuity, left eye, with correction',
    }),
    line('acuiteBinoSans', text('certificateDrivingLicenseModal.binoSans', 'Binoculaire sans'), {
      isHalf: true,
      isPassing: true,
      meaning: 'Binocular visual acuity without correction',
    }),
    line('acuiteBinoAvec', text('certificateDrivingLicenseModal.binoAvec', 'Binoculaire avec'), {
      isPassing: true,
      meaning: 'Binocular visual acuity with correction',
    }),
    line('permisCdCorrectionOd', text('certificateDrivingLicenseModal.cdOd', 'C/D : correction OD'), {
      isHalf: true,
      isPassing: true,
      meaning: 'C/D licence: correction of the right eye',
    }),
    line('permisCdCorrectionOg', text('certificateDrivingLicenseModal.cdOg', 'C/D : correction OG'), {
      isPassing: true,
      meaning: 'C/D licence: correction of the left eye',
    }),
    flag(
      'alterationChampVisuel',
      text('certificateDrivingLicenseModal.champVisuel', 'Altération du champ visuel'),
      { isPassing: true, meaning: 'Visual field impairment' },
    ),
    flag('daltonisme', text('certificateDrivingLicenseModal.daltonisme', 'Daltonisme'), {
      meaning: 'Colour blindness',
    }),

    area('examenClinique', clinicalExam, {
      heading: text('certificateDrivingLicenseModal.examination', 'Examen'),
      isPassing: true,
      meaning: 'Clinical examination',
    }),
    flag(
      'avisSpecialise',
      text('certificateDrivingLicenseModal.avisSpecialise', 'Avis spécialisé nécessaire'),
      { meaning: 'A specialist opinion is required' },
    ),
    flag(
      'avisSpecialiseOphtalmologique',
      text('certificateDrivingLicenseModal.ophtalmologique', 'Ophtalmologique'),
      { ...under('avisSpecialise', 'Specialist opinion needed: ophthalmological'), isHalf: true },
    ),
    flag(
      'avisSpecialiseNeurologique',
      text('certificateDrivingLicenseModal.neurologique', 'Neurologique'),
      under('avisSpecialise', 'Specialist opinion needed: neurological'),
    ),
    flag(
      'avisSpecialiseAutre',
      text('certificateDrivingLicenseModal.autreAvis', 'Autre avis'),
      under('avisSpecialise', 'Specialist opinion needed: other'),
    ),
    line(
      'avisSpecialiseDetails',
      details,
      under('avisSpecialise', 'Details of the specialist opinion needed'),
    ),

    flag('restrictionAucune', text('certificateDrivingLicenseModal.aucune', 'Aucune'), {
      heading: text('certificateDrivingLicenseModal.restrictions', 'Restrictions'),
      initial: true,
      meaning: 'Driving restriction: none',
    }),
    flag('restrictionLunettes', text('certificateDrivingLicenseModal.lunettes', 'Lunettes ou lentilles'), {
      meaning: 'Driving restriction: glasses or lenses required',
    }),
    flag('restrictionBoiteAuto', text('certificateDrivingLicenseModal.boiteAuto', 'Boîte automatique'), {
      meaning: 'Driving restriction: automatic gearbox only',
    }),
    flag('restrictionAutres', text('certificateDrivingLicenseModal.autres', 'Autres restrictions'), {
      meaning: 'Driving restriction: other',
    }),
    line('restrictionAutresDetails', details, under('restrictionAutres', 'The other driving restrictions')),
    area('remarquesSpeciales', text('certificateDrivingLicenseModal.remarques', 'Remarques spéciales'), {
      meaning: 'Special remarks',
    }),

    choice('aptitude', text('certificateDrivingLicenseModal.aptitude', 'Aptitude'), {
      heading: conclusion,
      initial: 'apte',
      meaning: 'Fitness to drive: fit (apte), fit with restrictions (apte_reserve), unfit (inapte)',
      options: [
        { value: 'apte', label: text('certificateDrivingLicenseModal.apte', 'Apte') },
        {
          value: 'apte_reserve',
          label: text('certificateDrivingLicenseModal.apteReserve', 'Apte sous réserve'),
        },
        { value: 'inapte', label: text('certificateDrivingLicenseModal.inapte', 'Inapte') },
      ],
    }),
    line('aptitudeReference', text('certificateDrivingLicenseModal.reference', 'Référence ou durée'), {
      meaning: 'Fitness: reference or duration',
    }),
    flag('categoriePermisB', text('certificateDrivingLicenseModal.categorieB', 'Catégorie B'), {
      initial: true,
      isHalf: true,
      meaning: 'Licence category B',
    }),
    flag('categoriePermisC', text('certificateDrivingLicenseModal.categorieC', 'Catégorie C'), {
      meaning: 'Licence category C',
    }),
  ],
  // Rebuilds the boxes that have no column of their own. For example, a stored
  // 'ophtalmologique,autre' ticks the first and third opinion and gives false for the neurological
  // one. Each box of the two maps gets a value, so an unticked one is false and not undefined.
  read: (row) => ({
    ...ticked(opinions, row.avis_specialise_type),
    ...ticked(categories, row.categorie_permis),
  }),
  // The reverse of read. Both texts are given each time, and a group with nothing ticked gives an
  // empty text, so that unticking the last box clears the words stored before instead of leaving
  // them.
  write: (state) => ({
    avisSpecialiseType: wordsOf(opinions, state),
    categoriePermis: wordsOf(categories, state),
  }),
  // "Aucune" and a restriction exclude each other.
  derive(next, previous): FormState {
    // Only a box that was off before and is on now counts. Comparing with the previous state tells
    // which side was ticked last, which the new state alone can't show when both sides are on.
    const isNew = (name: string) => next[name] && !previous[name];
    // "Aucune" is looked at first, so it wins if it and a restriction are ticked in the same
    // change. The result is a set of changes that turns all three restrictions off, not a whole
    // state.
    if (isNew('restrictionAucune')) return Object.fromEntries(restrictions.map((name) => [name, false]));
    // Ticking the glasses while "Aucune" is on gives { restrictionAucune: false }; a change
    // elsewhere in the form gives an empty object. Unticking the last restriction doesn't bring
    // "Aucune" back, so it is possible that no box of the group is ticked.
    return restrictions.some(isNew) ? { restrictionAucune: false } : {};
  },
};

/**
 * Looks for each word anywhere in the stored text, so order and separators don't matter, and null
 * or undefined ticks nothing. This works only while no word of a map is part of another one in
 * that map. A category 'C1', for instance, would tick the box for 'C' as well.
 */
const ticked = (words: Record<string, string>, stored: unknown): FormState =>
  Object.fromEntries(
    Object.entries(words).map(([name, word]) => [name, String(stored ?? '').includes(word)]),
  );

/**
 * The words come out in the order of the map, not in the order of ticking: with both categories
 * on, the result is 'B,C' either way. An unticked box adds an empty list, which flatMap drops, so
 * there are no stray commas.
 */
const wordsOf = (words: Record<string, string>, state: FormState): string =>
  Object.entries(words)
    .flatMap(([name, word]) => (state[name] ? word : []))
    .join(',');

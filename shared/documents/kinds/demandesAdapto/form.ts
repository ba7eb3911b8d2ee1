/*
 * Describes the request for an ADAPTO card: a date, a description of the disability, and questions
 * in sections. The sections are kept as separate lists and are flattened only for the form,
 * because `problems` needs to know which heading a question belongs to. Some "oui" answers open a
 * nested line that asks for details.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, choice, details, flag, line } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import { requestDate, requestNoMatricule, unanswered, yesNo } from '../../forms/request-fields.ts';

/**
 * Used as the label of the field and again in `problems`, so that the check speaks of the field in
 * the words the user sees.
 */
const description = text('demandeAdaptoModal.description', 'Handicap qui justifie la carte');

/**
 * Each inner list is one section, and its first field must carry the `heading`: `problems` takes
 * it from there, and the `!` marks silence the compiler without checking anything. An empty
 * section would throw at that point, and a first field without a heading would pass on undefined.
 * When a question is put at the top of a section, the heading has to move to it. The order here is
 * also the order of the form.
 */
const sections: Field[][] = [
  [
    yesNo('appuiUnilateral', text('demandeAdaptoModal.appuiUnilateral', 'Marche avec un appui unilatéral'), {
      heading: text('demandeAdaptoModal.sectionHandicapMoteur', 'Handicap moteur'),
      meaning: 'Walks with one-sided support',
    }),
    yesNo(
      'appuiBilateral',
      text(
        'demandeAdaptoModal.appuiBilateral',
        'Marche avec un appui bilatéral (cadre, rollator, 2 béquilles)',
      ),
      { meaning: 'Walks with two-sided support: walking frame, rollator or 2 crutches' },
    ),
    line('appuiBilateralPrecision', details, {
      isRequired: true,
      isNested: true,
      // The answer is a word, so it is compared with "oui"; "non" is a non-empty string and would
      // count as true. The detail is marked as required, yet it matters only while this condition
      // holds.
      shownIf: (state) => state.appuiBilateral === 'oui',
      meaning: 'Specify the two-sided support: walking frame, rollator or 2 crutches',
    }),
    yesNo(
      'marcheImpossible',
      text('demandeAdaptoModal.marcheImpossible', 'Marche impossible (fauteuil manuel ou électrique)'),
      { meaning: 'Unable to walk: manual or electric wheelchair' },
    ),
    line('marcheImpossiblePrecision', details, {
      isRequired: true,
      isNested: true,
      // Follows the same pattern as the two-sided support above: the question gives the yes, and
      // this line says which wheelchair.
      shownIf: (state) => state.marcheImpossible === 'oui',
      meaning: 'Specify the wheelchair: manual or electric',
    }),
  ],
  [
    yesNo('deboutSansAides', text('demandeAdaptoModal.deboutSansAides', 'Se lève d’un siège sans aides'), {
      heading: text('demandeAdaptoModal.sectionMaintienPostural', 'Maintien postural'),
      meaning: 'Stands up from sitting without aids',
    }),
    yesNo('marcheSansAides', text('demandeAdaptoModal.marcheSansAides', 'Monte une marche sans aides'), {
      meaning: 'Climbs a step without aids',
    }),
    yesNo(
      'perimetreMarche',
      text('demandeAdaptoModal.perimetreMarche', 'Périmètre de marche sans aides inférieur à 50 m'),
      { meaning: 'Walking distance without aids < 50 m' },
    ),
  ],
  [
    yesNo(
      'insuffisanceRespiratoire',
      text('demandeAdaptoModal.insuffisanceRespiratoire', 'Oxygéno-dépendant (classification NYHA / BPCO)'),
      {
        heading: text('demandeAdaptoModal.sectionInsuffisanceRespiratoire', 'Insuffisance respiratoire'),
        meaning: 'Oxygen-dependent (NYHA / COPD classification)',
      },
    ),
  ],
  [
    flag('aveugleD', text('demandeAdaptoModal.aveugleD', 'Aveugle, œil droit'), {
      heading: text('demandeAdaptoModal.sectionHandicapVisuel', 'Handicap visuel'),
      isHalf: true,
      meaning: 'Blind in the right eye',
    }),
    flag('aveugleG', text('demandeAdaptoModal.aveugleG', 'Aveugle, œil gauche'), {
      meaning: 'Blind in the left eye',
    }),
    line('malvoyantD', text('demandeAdaptoModal.malvoyantD', 'Acuité à droite (/10)'), {
      isHalf: true,
      isPassing: true,
      meaning: 'Visual acuity of the right eye, out of 10',
    }),
    line('malvoyantG', text('demandeAdaptoModal.malvoyantG', 'Acuité à gauche (/10)'), {
      isPassing: true,
      meaning: 'Visual acuity of the left eye, out of 10',
    }),
  ],
  [
    yesNo(
      'communication',
      text('demandeAdaptoModal.communication', 'Communication verbale ou gestuelle possible'),
      {
        heading: text('demandeAdaptoModal.sectionHandicapNeurologique', 'Handicap neurologique'),
        meaning: 'Verbal or gestural communication possible (in the transport context)',
      },
    ),
    yesNo(
      'desorientation',
      text('demandeAdaptoModal.desorientation', 'Désorientation dans le temps ou l’espace'),
      { meaning: 'Disorientation in time or space' },
    ),
    line('desorientationPrecision', details, {
      isRequired: true,
      isNested: true,
      // Opens for the question right above it. The questions that follow in this section don't
      // depend on it.
      shownIf: (state) => state.desorientation === 'oui',
      meaning: 'Specify the disorientation',
    }),
    yesNo('troublesNeuropsy', text('demandeAdaptoModal.troublesNeuropsy', 'Troubles neuropsychologiques'), {
      meaning: 'Neuropsychological disorders',
    }),
    yesNo('agressivite', text('demandeAdaptoModal.agressivite', 'Agressivité'), {
      meaning: 'Aggressiveness',
    }),
    yesNo('autisme', text('demandeAdaptoModal.autisme', 'Autisme'), { meaning: 'Autism' }),
    yesNo('demence', text('demandeAdaptoModal.demence', 'Démence'), { meaning: 'Dementia' }),
    line('demenceMms', verbatim('MMSE (/30)'), {
      isNested: true,
      isPassing: true,
      // Unlike the other nested lines of this form, the score isn't marked as required, so a yes
      // to dementia can stand without one.
      shownIf: (state) => state.demence === 'oui',
      meaning: 'MMSE score, out of 30 (with dementia)',
    }),
  ],
  [
    yesNo('apteConduire', text('demandeAdaptoModal.apteConduire', 'Reste médicalement apte à conduire'), {
      heading: text('demandeAdaptoModal.sectionConduite', 'Conduite'),
      meaning: 'The applicant remains medically fit to drive',
    }),
  ],
  [
    yesNo('moinsSixMois', text('demandeAdaptoModal.moinsSixMois', 'Moins de 6 mois'), {
      heading: text('demandeAdaptoModal.sectionDuree', 'Durée du handicap'),
      meaning: 'Disability for less than 6 months',
    }),
    yesNo('evolutif', text('demandeAdaptoModal.evolutif', 'Évolutif'), { meaning: 'Progressive disability' }),
    yesNo('irreversible', text('demandeAdaptoModal.irreversible', 'Irréversible'), {
      meaning: 'Irreversible disability',
    }),
  ],
  [
    choice('tiercePersonne', text('demandeAdaptoModal.tiercePersonne', 'Tierce personne'), {
      heading: text('demandeAdaptoModal.sectionAssistance', 'Assistance'),
      isRequired: true,
      meaning:
        'An accompanying person is required (requise), recommended (conseillee) or not needed (nonNecessaire)',
      options: [
        { value: 'requise', label: text('demandeAdaptoModal.tiercePersonneRequise', 'requise') },
        { value: 'conseillee', label: text('demandeAdaptoModal.tiercePersonneConseillee', 'conseillée') },
        {
          value: 'nonNecessaire',
          label: text('demandeAdaptoModal.tiercePersonneNonNecessaire', 'non nécessaire'),
        },
      ],
    }),
  ],
];

/**
 * The date and the description stand outside the sections, which is why `problems` names them one
 * by one. A field added to a section appears here without further change, while one added directly
 * to this list gets no check in `problems` unless it is named there.
 */
export const form: FormDef = {
  fields: [
    requestDate,
    area('description', description, {
      isRequired: true,
      rows: [3, 10],
      meaning: 'Description of the disability justifying an ADAPTO card',
    }),
    ...sections.flat(),
  ],
  // Checks the date, then the description, then the sections in form order. From each section,
  // only the fields of type `choice` are handed over, together with the section's heading in place
  // of their own labels. The assistance section, for example, passes `tiercePersonne` with
  // "Assistance". Fields of another type drop out at the filter, so the lines for details aren't
  // checked here. A new `choice` in a section is covered at once, which makes it a question that
  // has to be answered.
  problems: (state) => [
    ...unanswered(state, ['createdAt'], requestDate.label),
    ...unanswered(state, ['description'], description),
    ...sections.flatMap((fields) =>
      unanswered(
        state,
        fields.filter(({ type }) => type === 'choice').map(({ name }) => name),
        fields[0]!.heading!,
      ),
    ),
  ],
  notice: requestNoMatricule,
};

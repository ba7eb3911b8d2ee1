/*
 * Defines the form for a traveller’s medication certificate: identity, journey, validity and a
 * list of medications, together with its checks. `schengenDayCount` underlies all the date logic:
 * the note on the journey, the proposed validity, the order of two dates and the limit on the
 * validity. When the journey changes, `derive` may move the validity along; `validateSchengenForm`
 * then judges the state as it stands, whether a date was proposed or typed. `schengenMaxDays`
 * limits both the validity and each prescription.
 */
import { addDays, daysBetween, isDay } from '../../../dates.ts';
import { type Text, text } from '../../../screen-text.ts';
import { day, endBeforeStart, issued, line } from '../../forms/fields.ts';
import type { FormDef, FormState, Problem } from '../../forms/form-def.ts';

/** The longest validity of the certificate, and the longest prescription that it covers. */
export const schengenMaxDays = 30;

/**
 * `medicationProblems` looks up `nomCommercial` and `dureePrescription` by name and places its
 * messages on them, so a rename has to be made there too. The other fields count only as a sign
 * that an entry has been started.
 */
const medicationFields = [
  line('nomCommercial', text('certificateSchengenModal.nomCommercial', 'Nom commercial')),
  line('presentation', text('certificateSchengenModal.presentation', 'Présentation')),
  line('substance', text('certificateSchengenModal.substance', 'Substance active'), { isHalf: true }),
  line('concentration', text('certificateSchengenModal.concentration', 'Concentration')),
  line('modeEmploi', text('certificateSchengenModal.modeEmploi', 'Mode d’emploi')),
  line('quantiteTotale', text('certificateSchengenModal.quantiteTotale', 'Quantité totale'), {
    isHalf: true,
  }),
  line('dureePrescription', text('certificateSchengenModal.dureePrescription', 'Durée (jours)')),
  line('remarques', text('certificateSchengenModal.remarques', 'Remarques')),
];

/**
 * Each `after` names another field, which links the end of a period to its start and both starts
 * to the issue date. The journey and validity fields must keep their `Debut` and `Fin` endings,
 * because `pairProblems` builds the names from them.
 */
export const form: FormDef = {
  fields: [
    issued(),
    line(
      'documentIdentite',
      text('certificateSchengenModal.documentIdentite', 'N° de carte d’identité ou de passeport'),
      {
        heading: text('certificateSchengenModal.patientSection', 'Patient'),
        meaning: 'Number of the patient’s identity document (ID card or passport)',
      },
    ),
    line('lieuNaissance', text('certificateSchengenModal.lieuNaissance', 'Lieu de naissance'), {
      isHalf: true,
      meaning: 'The patient’s place of birth',
    }),
    line('nationalite', text('certificateSchengenModal.nationalite', 'Nationalité'), {
      meaning: 'The patient’s nationality',
    }),
    day('voyageDebut', text('certificateSchengenModal.voyageDebut', 'Départ'), {
      heading: text('certificateSchengenModal.voyageSection', 'Voyage'),
      isHalf: true,
      isFresh: true,
      means: 'next',
      after: 'createdAt',
      meaning: 'First day of the journey',
    }),
    day('voyageFin', text('certificateSchengenModal.voyageFin', 'Retour'), {
      isFresh: true,
      means: 'next',
      after: 'voyageDebut',
      meaning: 'Last day of the journey',
      // Shows nothing until both dates make a period. From the 10th to the 12th it reports 3 days.
      note(state) {
        const days = schengenDayCount(state.voyageDebut, state.voyageFin);
        return days
          ? {
              text: text('certificateSchengenModal.voyageDuree', 'Durée du voyage : {{days}} j'),
              values: { days },
            }
          : undefined;
      },
    }),
    day('validiteDebut', text('certificateSchengenModal.validiteDebut', 'Valable du'), {
      isHalf: true,
      isFresh: true,
      means: 'next',
      after: 'createdAt',
      meaning: 'The authorisation is valid from',
    }),
    day('validiteFin', text('certificateSchengenModal.validiteFin', 'Valable jusqu’au'), {
      isFresh: true,
      means: 'next',
      after: 'validiteDebut',
      meaning: 'The authorisation is valid until',
    }),
    {
      name: 'medicaments',
      type: 'list',
      heading: text('certificateSchengenModal.medicamentsSection', 'Médicaments'),
      label: text('certificateSchengenModal.medicament', 'Médicament {{number}}'),
      item: {
        fields: medicationFields,
        add: text('certificateSchengenModal.addMedicament', 'Ajouter un médicament'),
        remove: text('certificateSchengenModal.removeMedicament', 'Retirer le médicament {{number}}'),
      },
    },
  ],
  // The validity follows the journey until the user sets it by hand.
  derive(next, previous) {
    const hasMoved = next.voyageDebut !== previous.voyageDebut || next.voyageFin !== previous.voyageFin;
    // No flag records a change by hand. Instead the old validity is compared with what the old
    // journey would have given, so `previous` must be used here: `next` already holds the moved
    // dates. If the user shortened the validity the two differ and it is left alone; setting it
    // back to the proposed dates makes it follow again.
    const followed = schengenValidityFromJourney(previous);
    const isFollowing = Object.entries(followed).every(([name, value]) => previous[name] === value);
    // An empty result changes nothing. An incomplete new journey, by contrast, empties both
    // validity dates, and those empty dates count as following, so the validity fills in once the
    // journey is complete.
    return hasMoved && isFollowing ? schengenValidityFromJourney(next) : {};
  },
  problems: validateSchengenForm,
};

/** Counts both days. Returns undefined unless they make a period. */
function schengenDayCount(start: unknown, end: unknown): number | undefined {
  const [first, last] = [String(start), String(end)];
  // Days are compared as text, which works because year, month and day stand in that order. The
  // added 1 counts the first day: the 10th to the 12th is 2 days apart but 3 days long, and a
  // single day gives 1. The result is therefore never 0, and callers can simply test whether it is
  // truthy.
  return isDay(first) && isDay(last) && first <= last ? daysBetween(first, last) + 1 : undefined;
}

function schengenValidityFromJourney({ voyageDebut, voyageFin }: FormState): FormState {
  const days = schengenDayCount(voyageDebut, voyageFin);
  if (!days) return { validiteDebut: '', validiteFin: '' };
  const validiteDebut = String(voyageDebut);
  // The start counts as the first day, hence the subtraction. A 5-day journey from the 10th gives
  // a validity until the 14th, and one of 45 days is cut to 30, so 29 days are added to the start.
  return { validiteDebut, validiteFin: addDays(validiteDebut, Math.min(days, schengenMaxDays) - 1) };
}

/**
 * Gathers the problems in a fixed order: a missing medication first, then the journey, the
 * validity and finally the single medications.
 */
function validateSchengenForm(state: FormState): Problem[] {
  const validity = text('certificateSchengenModal.missingValidite', 'la validité');
  const problems = [
    ...pairProblems(
      state,
      'voyage',
      text('certificateSchengenModal.missingVoyage', 'les dates du voyage'),
      text('certificateSchengenModal.retourAvantDepart', 'Avant le départ'),
    ),
    ...pairProblems(state, 'validite', validity, endBeforeStart),
  ];
  // A missing or reversed period counts as 0 here, since `pairProblems` has already reported it,
  // and so does not also raise the message about length.
  const days = schengenDayCount(state.validiteDebut, state.validiteFin) ?? 0;
  if (days > schengenMaxDays) {
    const tooLong = text('certificateSchengenModal.validiteTropLongue', '{{days}} jours, {{most}} au plus');
    problems.push({
      field: 'validiteFin',
      message: { text: tooLong, values: { days, most: schengenMaxDays } },
      summary: { text: validity },
    });
  }
  // The cast is not checked, so the state must hold an array here, even if it is an empty one.
  const medications = state.medicaments as Record<string, string>[];
  // One named medication is enough. The problem is put at the front and points to the first entry,
  // even when the list is empty.
  if (!medications.some(({ nomCommercial }) => nomCommercial?.trim())) {
    problems.unshift({
      field: 'medicaments.0.nomCommercial',
      summary: { text: text('certificateSchengenModal.missingMedicament', 'un médicament') },
    });
  }
  return [...problems, ...medications.flatMap(medicationProblems)];
}

/**
 * Checks the two dates of a period, where `pair` is `voyage` or `validite`. Leaving both empty is
 * accepted, so neither period is required.
 */
function pairProblems(state: FormState, pair: string, summary: Text, beforeStart: Text): Problem[] {
  const [start, end] = [`${pair}Debut`, `${pair}Fin`];
  const problem = (field: string, message: Text) => [
    { field, message: { text: message }, summary: { text: summary } },
  ];
  if (!state[start] && !state[end]) return [];
  // Exactly one date is missing at this point, and the problem goes to that empty field: with a
  // departure but no return, it lands on `voyageFin`.
  if (!state[start] || !state[end])
    return problem(
      state[start] ? end : start,
      text('certificateSchengenModal.dateMissing', 'Date manquante'),
    );
  // Equal dates pass as a period of one day; an end before its start is reported on the end.
  return schengenDayCount(state[start], state[end]) ? [] : problem(end, beforeStart);
}

function medicationProblems(medication: Record<string, string>, index: number): Problem[] {
  // Field paths count from 0 but the user sees numbers from 1, so the entry at `medicaments.0` is
  // called medication 1.
  const values = { number: index + 1, most: schengenMaxDays };
  const problem = (name: string, message: Text, summary: Text) => ({
    field: `medicaments.${index}.${name}`,
    message: { text: message, values },
    summary: { text: summary, values },
  });
  const problems: Problem[] = [];
  // An entry left wholly blank is ignored, and the name is demanded only once some other field has
  // text. Every value of the entry must be a string, or `trim` would throw.
  if (!medication.nomCommercial?.trim() && Object.values(medication).some((value) => value.trim())) {
    problems.push(
      problem(
        'nomCommercial',
        text('certificateSchengenModal.nomManquant', 'Le nom manque.'),
        text('certificateSchengenModal.missingNom', 'le nom du médicament {{number}}'),
      ),
    );
  }
  const duration = medication.dureePrescription?.trim();
  // The digits are tested before the range, which refuses '1.5', '-3' and '10 j' as well as '0'
  // and '31'. '1', '07' and '30' pass, and an empty duration is accepted because it never gets
  // this far.
  if (duration && !(/^\d+$/.test(duration) && Number(duration) >= 1 && Number(duration) <= schengenMaxDays)) {
    problems.push(
      problem(
        'dureePrescription',
        text('certificateSchengenModal.dureeInvalide', 'De 1 à {{most}} jours'),
        text('certificateSchengenModal.missingDuree', 'la durée du médicament {{number}}'),
      ),
    );
  }
  return problems;
}

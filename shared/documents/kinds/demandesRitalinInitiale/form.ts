/*
 * Builds the first stimulant request as one flat list of fields. The sections table holds the
 * wording, and questions turns its 35 entries into yes-or-no fields, which the form places between
 * the date and the remarks, measurements and medicine name. Each inner key of the table becomes a
 * field name, so these keys must stay unique across all sections, and renaming one changes the
 * name under which its answer is held. The order of the table is the order of the questions.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, height, line, notPrinted, weight } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { requestDate, requestNoMatricule, yesNo } from '../../forms/request-fields.ts';

/** The questions are in our own words, in the order of the usual diagnostic criteria. */
const sections: Record<string, Record<string, string>> = {
  'A1. Inattention': {
    inattentionPresente: 'Des signes d’inattention sont présents',
    inattentionA: 'a) Néglige les détails, fait des fautes d’étourderie',
    inattentionB: 'b) Ne reste pas concentré au travail ou au jeu',
    inattentionC: 'c) Paraît ne pas entendre ce qu’on lui dit',
    inattentionD: 'd) Ne suit pas les consignes jusqu’au bout',
    inattentionE: 'e) Organise mal ses tâches',
    inattentionF: 'f) Fuit l’effort mental prolongé',
    inattentionG: 'g) Égare ses affaires',
    inattentionH: 'h) Est vite distrait par ce qui l’entoure',
    inattentionI: 'i) Oublie des choses de tous les jours',
  },
  'A2. Hyperactivité et impulsivité': {
    hyperactivitePresente: 'Des signes d’hyperactivité ou d’impulsivité sont présents',
    hyperactiviteA: 'a) Gigote sur sa chaise',
    hyperactiviteB: 'b) Quitte sa place quand il devrait rester assis',
    hyperactiviteC: 'c) Court ou grimpe hors de propos',
    hyperactiviteD: 'd) Ne joue pas calmement',
    hyperactiviteE: 'e) Est sans cesse en mouvement',
    hyperactiviteF: 'f) Parle à l’excès',
    impulsiviteG: 'g) Répond avant la fin de la question',
    impulsiviteH: 'h) N’attend pas son tour',
    impulsiviteI: 'i) Coupe la parole ou s’impose aux autres',
  },
  'Autres critères': {
    critereB: 'B. Les signes remontent à l’enfance',
    critereC: 'C. Ils se manifestent dans plusieurs milieux',
    critereD: 'D. Ils gênent nettement la vie sociale, scolaire ou professionnelle',
    critereE: 'E. Aucun autre trouble ne les explique mieux',
    conclusion: 'Le diagnostic de TDAH est retenu',
  },
  Prescription: {
    prescription1: '1. Les mesures sans médicament ne suffisent pas',
    prescription2: '2. Le médicament fait partie d’une prise en charge globale',
    therapieFamiliale: '3. Mesure associée : thérapie familiale',
    psychotherapieIndividuelle: '3. Mesure associée : psychothérapie individuelle',
    psychomotricite: '3. Mesure associée : psychomotricité',
    reeducationPedagogique: '3. Mesure associée : rééducation pédagogique',
    aideScolaire: '3. Mesure associée : aide scolaire',
    autres: '3. Autre mesure associée',
    prescription4: '4. Les contre-indications ont été recherchées',
    prescription5: '5. Un suivi régulier est prévu',
  },
};

/**
 * Only the first question of a section carries the heading, because index 0 is falsy:
 * inattentionPresente gets 'A1. Inattention' and inattentionA gets undefined. Object.entries
 * follows the order in which the keys are written, since none of them looks like an integer, so an
 * entry moved to the top of its section also takes over the heading.
 */
const questions = Object.entries(sections).flatMap(([heading, labels]) =>
  Object.entries(labels).map(([name, label], index) =>
    yesNo(name, verbatim(label), { heading: index ? undefined : verbatim(heading), meaning: label }),
  ),
);

/**
 * The date is spread into a new object, so that the notPrinted note applies to this form alone and
 * the shared requestDate stays as it is. The question autres only says yes or no; the measure
 * itself is written in autresTexte.
 */
export const form: FormDef = {
  title: 'Demande initiale — stimulants pour le traitement du TDAH',
  fields: [
    { ...requestDate, note: notPrinted },
    ...questions,
    area('remarques', text('demandeCytoGynecoModal.contexteCliniqueRemarques', 'Remarques'), {
      heading: text('demandeRitalinInitialeModal.traitement', 'Traitement envisagé'),
      meaning: 'Remarks',
    }),
    line('autresTexte', text('demandeRitalinInitialeModal.autresTexte', 'Autre mesure associée'), {
      meaning: 'The other accompanying measure',
    }),
    line('poids', weight, { isHalf: true, isPassing: true, meaning: 'Weight, kg' }),
    line('taille', height, { isPassing: true, meaning: 'Height, cm' }),
    area('medicament', text('demandeRitalinInitialeModal.medicament', 'Nom du médicament'), {
      meaning: 'Name of the medicine considered',
    }),
  ],
  notice: requestNoMatricule,
};

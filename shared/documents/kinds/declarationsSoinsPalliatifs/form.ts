/*
 * Describes the form that declares palliative care, either as a first declaration or as an
 * extension of the entitlement. The answer to `kind` decides which of two field lists is shown.
 * Both lists are exported on their own because the printed page picks between them by the same
 * answer. Within the first declaration, earlier answers open later fields: the place of stay, the
 * wished place of care, the care network and each ticked condition.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, choice, details, flag, line } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import {
  clearable,
  printedDayField,
  requestDate,
  requestNoMatricule,
  when,
  yesNo,
} from '../../forms/request-fields.ts';
import { addressLines, joined } from '../../people.ts';

/**
 * Used for two questions, where the patient stays and where they wish to be cared for. The
 * conditions below compare both answers with "domicile", so that value can't change without them.
 */
const places = [
  { value: 'domicile', label: text('demandeAssuranceDependanceModal.domicile', 'à domicile') },
  {
    value: 'aidesSoins',
    label: text('declarationSoinsPalliatifsModal.aidesSoins', 'en établissement d’aides et de soins'),
  },
  { value: 'hopital', label: text('demandeAssuranceDependanceModal.hospitalise', 'à l’hôpital') },
  { value: 'centre', label: text('declarationSoinsPalliatifsModal.centre', 'en centre de fin de vie') },
];
/**
 * Explains the values of `places` in English and has to be kept in step with them by hand, since
 * nothing derives it from the list.
 */
const hint =
  'domicile = at home, aidesSoins = care home, hopital = hospital, centre = end-of-life care centre';

/**
 * Conditions come in two forms here: `shownIf` on a single field, and `when` around a group that
 * shares one condition. Both look answers up by field name, so renaming a field means changing
 * each condition that reads it. The list is in printing order as well, because the page passes it
 * on as it stands.
 */
export const firstDeclaration: readonly Field[] = [
  clearable('situationCivile', text('declarationSoinsPalliatifsModal.situationCivile', 'État civil'), {
    heading: text('declarationSoinsPalliatifsModal.situation', 'Situation du patient'),
    meaning: 'Civil status: married (marie), widowed (veuf), single (celibataire)',
    options: [
      { value: 'marie', label: text('declarationSoinsPalliatifsModal.marie', 'marié(e)') },
      { value: 'veuf', label: text('declarationSoinsPalliatifsModal.veuf', 'veuf ou veuve') },
      { value: 'celibataire', label: text('declarationSoinsPalliatifsModal.celibataire', 'célibataire') },
    ],
  }),
  flag('situationSeul', text('declarationSoinsPalliatifsModal.situationSeul', 'Vit seul(e)'), {
    meaning: 'The patient lives alone',
  }),
  yesNo(
    'aidantInformel',
    text('declarationSoinsPalliatifsModal.aidantInformel', 'Un aidant informel est présent'),
    { meaning: 'An informal carer is present' },
  ),
  clearable('lieuSejour', text('declarationSoinsPalliatifsModal.lieuSejour', 'Séjourne actuellement'), {
    options: places,
    hint,
    meaning: 'Where the patient stays now',
  }),
  area('domicileAdresse', text('declarationSoinsPalliatifsModal.domicileAdresse', 'Adresse du domicile'), {
    isNested: true,
    // The home address and the two fields of the institution exclude each other. "domicile" shows
    // this one, "hopital" shows the name and address of the institution, and an unanswered
    // question shows neither, which is why the other condition also tests that there is an answer.
    shownIf: (state) => state.lieuSejour === 'domicile',
    // Leaves out the first of the patient's address lines and proposes the rest, one below the
    // other: three lines give the second and the third. Without a patient, an empty object stands
    // in, so the destructuring doesn't fail.
    proposed: ({ patient = {} }) => joined('\n', ...addressLines(patient).slice(1)),
    meaning: 'Home address where the patient stays (when at home)',
  }),
  ...when(
    (state) => state.lieuSejour && state.lieuSejour !== 'domicile',
    [
      line('lieuNom', text('declarationSoinsPalliatifsModal.lieuNom', 'Nom de l’établissement'), {
        isNested: true,
        meaning: 'Name of the institution where the patient stays',
      }),
      line('lieuAdresse', text('declarationSoinsPalliatifsModal.lieuAdresse', 'Adresse de l’établissement'), {
        isNested: true,
        meaning: 'Address of that institution',
      }),
    ],
  ),
  clearable('projet', text('declarationSoinsPalliatifsModal.projet', 'Souhaite être soigné(e)'), {
    heading: text('declarationSoinsPalliatifsModal.projetSection', 'Projet de soins'),
    options: places,
    hint,
    meaning: 'Where the patient wishes to be cared for',
  }),
  ...when(
    (state) => state.projet === 'domicile',
    [
      yesNo('reseau', text('declarationSoinsPalliatifsModal.reseau', 'Aide d’un réseau de soins'), {
        meaning: 'Help from a home care network',
      }),
      area(
        'reseauNomAdresse',
        text('declarationSoinsPalliatifsModal.reseauNomAdresse', 'Nom et adresse du réseau'),
        {
          isNested: true,
          // Compares with "oui" because the answer is a word: "non" is a non-empty string and
          // would pass a bare test for truth. The field also belongs to the group that needs
          // "domicile" as the wished place.
          shownIf: (state) => state.reseau === 'oui',
          meaning: 'Name and address of the home care network',
        },
      ),
      area(
        'personneReference',
        text('declarationSoinsPalliatifsModal.personneReference', 'Personne de référence dans l’entourage'),
        { meaning: 'Contact person from the patient’s circle' },
      ),
      area(
        'adresseSejour',
        text('declarationSoinsPalliatifsModal.adresseSejour', 'Adresse de séjour, si elle diffère'),
        { meaning: 'Address of stay, when it is not the official address' },
      ),
    ],
  ),
  line('representantNom', text('declarationSoinsPalliatifsModal.representantNom', 'Nom du représentant'), {
    heading: text('declarationSoinsPalliatifsModal.representant', 'Représentant légal qui consent'),
    meaning: 'Legal representative who consents: name',
  }),
  line(
    'representantMatricule',
    text('declarationSoinsPalliatifsModal.representantMatricule', 'Matricule du représentant'),
    { meaning: 'Legal representative: social security number' },
  ),
  flag('affNeoplasie', text('declarationSoinsPalliatifsModal.affNeoplasie', 'Néoplasie'), {
    heading: text('declarationSoinsPalliatifsModal.affection', 'Affection'),
    meaning: 'Condition: cancer',
  }),
  line('icdNeoplasie', verbatim('CIM-10'), {
    isNested: true,
    // Each condition has its own tick and its own code, so several can be declared side by side. A
    // tick is tested for truth, unlike the yes or no questions, whose answers are words.
    shownIf: (state) => state.affNeoplasie,
    meaning: 'ICD-10 code of the cancer',
  }),
  flag('affNeuro', text('declarationSoinsPalliatifsModal.affNeuro', 'Affection neurologique'), {
    meaning: 'Condition: neurological',
  }),
  line('icdNeuro', verbatim('CIM-10'), {
    isNested: true,
    // Depends on the neurological tick alone; the codes share one label, so the field above is
    // what tells them apart on the screen.
    shownIf: (state) => state.affNeuro,
    meaning: 'ICD-10 code of the neurological condition',
  }),
  flag('affCardio', text('declarationSoinsPalliatifsModal.affCardio', 'Affection cardio-vasculaire'), {
    meaning: 'Condition: cardiovascular',
  }),
  line('icdCardio', verbatim('CIM-10'), {
    isNested: true,
    shownIf: (state) => state.affCardio,
    meaning: 'ICD-10 code of the cardiovascular condition',
  }),
  flag('affAutres', text('declarationSoinsPalliatifsModal.affAutres', 'Autre affection'), {
    meaning: 'Condition: other',
  }),
  line('icdAutres', verbatim('CIM-10'), {
    isNested: true,
    // This tick opens two fields, the code here and the wording below, because the tick by itself
    // doesn't say which condition is meant.
    shownIf: (state) => state.affAutres,
    meaning: 'ICD-10 code of the other condition',
  }),
  line('affAutresPreciser', details, {
    isNested: true,
    // Has the same condition as the code above; the two must change together, or one would show
    // without the other.
    shownIf: (state) => state.affAutres,
    meaning: 'The other condition',
  }),
  area('descriptif', text('demandeAssuranceDependanceModal.description', 'Description'), {
    meaning: 'Description of the condition',
  }),
  printedDayField(
    'dateOuverture',
    text('declarationSoinsPalliatifsModal.dateOuverture', 'Ouverture du droit demandée le'),
    { means: 'nearest', meaning: 'Requested opening date of the entitlement' },
  ),
];

/**
 * A list of one field, so that the form and the page can treat it just like `firstDeclaration`:
 * the form wraps it in `when`, the page prints it whole.
 */
export const extension: readonly Field[] = [
  area('motifs', text('declarationSoinsPalliatifsModal.motifs', 'Motifs de la prolongation'), {
    meaning: 'Why an extension is needed (extension only)',
  }),
];

/**
 * The two conditions on `kind` are exact opposites, so one list is shown at a time and never both.
 * Anything but "prolongation", an empty answer included, leads to the first declaration. The page
 * tests for the same word, so a third kind would print as a first declaration until both places
 * know it.
 */
export const form: FormDef = {
  fields: [
    requestDate,
    choice('kind', text('demandeProtocoleCnsModal.demande', 'Type de demande'), {
      initial: 'obtention',
      meaning: 'First declaration (obtention) or extension of the entitlement (prolongation)',
      options: [
        { value: 'obtention', label: text('demandeCarteStationnementModal.obtention', 'Obtention') },
        {
          value: 'prolongation',
          label: text('demandeProtocoleCnsModal.prolongation', 'Demande de prolongation'),
        },
      ],
    }),
    ...when((state) => state.kind !== 'prolongation', firstDeclaration),
    ...when((state) => state.kind === 'prolongation', extension),
  ],
  together: [['representantNom', 'representantMatricule']],
  notice: requestNoMatricule,
};

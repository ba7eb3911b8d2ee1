/*
 * Builds the headed sections from which the care plan forms are put together. Small makers turn
 * maps of names and French labels into fields, and `section` puts its heading on a copy of the
 * first one, so a field can be shared between sections. Fields marked `isFresh` are not carried
 * over into a copied plan: they take their proposal again or start empty. The names are the keys
 * of the stored data, so a renamed field no longer finds what older records hold.
 */
import type { DayMeaning } from '../../../dates.ts';
import { text, verbatim } from '../../../screen-text.ts';
import { area, choice, flag, line, today } from '../../forms/fields.ts';
import type { Field, FormContext } from '../../forms/form-def.ts';
import { printedDayField } from '../../forms/request-fields.ts';
import { dateText } from '../../pages/values.ts';
import { joined } from '../../people.ts';

/** Gives the first field its heading. */
export const section = (title: string, [first, ...others]: Field[]): Field[] => [
  { ...first!, heading: verbatim(title) },
  ...others,
];

type Options = Omit<Field, 'name' | 'type' | 'label'>;

/** Several fields of one type, from their names and labels. */
export const all = (make: typeof line, labels: Record<string, string>, options?: Options): Field[] =>
  Object.entries(labels).map(([name, label]) =>
    make(name, verbatim(label), { meaning: label, rows: [2], ...options }),
  );

/** Makes days for `all`. */
export const dayThat =
  (means: DayMeaning): typeof line =>
  (name, label, options) =>
    printedDayField(name, label, { ...options, means });

/**
 * The meaning lists the stored values with their labels. For `paiType` it reads "Type de PAI
 * (initial = PAI initial, suivi = PAI de suivi)".
 */
const radio = (name: string, label: string, options: Record<string, string>) =>
  choice(name, verbatim(label), {
    options: Object.entries(options).map(([value, option]) => ({ value, label: option })),
    meaning: `${label} (${Object.entries(options)
      .map((pair) => pair.join(' = '))
      .join(', ')})`,
  });

const add = text('paiFormModal.add', 'Ajouter');
const remove = text('paiFormModal.remove', 'Retirer la ligne {{number}}');

/**
 * Each label becomes a list field. The lists of one call share the same `fields` array, so it must
 * not be changed in place. Each row is an object of its own, which is why `nom` and `telephone`
 * can recur in every list. `max` is 2 unless given; the emergency kit passes 4.
 */
const groups = (labels: Record<string, string>, fields: Field[], max = 2): Field[] =>
  Object.entries(labels).map(([name, label]) => ({
    name,
    type: 'list',
    label: verbatim(label),
    item: { fields, add, remove, max },
  }));

/** A value that comes from the record. A copy takes it afresh. */
const known = (name: string, label: string, proposed: (context: FormContext) => string, make = line) =>
  make(name, verbatim(label), { meaning: label, proposed, isFresh: true });

/**
 * Proposed for both `medecinPrescripteurNom` and `medecinNom`, so the two agree. The `?.` allows
 * for a context without a doctor.
 */
const doctorName = ({ doctor }: FormContext) => joined(' ', doctor?.surname, doctor?.name);
const ouiNon = { oui: 'Oui', non: 'Non' };
/**
 * Both versions of the heading below start with this field. `section` spreads it into a new
 * object, so this one stays without a heading.
 */
const paiType = radio('paiType', 'Type de PAI', { initial: 'PAI initial', suivi: 'PAI de suivi' });

/**
 * The two days are fresh but have no proposal, so a copied plan starts without a validity instead
 * of repeating the old period. `after` refers to `validiteDebut` by name, so the two must be
 * renamed together.
 */
export const entete = section('En-tête', [
  paiType,
  radio('dureeType', 'Durée du PAI', {
    indeterminee: 'Durée indéterminée',
    validite: 'Validité pour une période',
  }),
  ...all(dayThat('nearest'), { validiteDebut: 'Validité du' }, { isHalf: true, isFresh: true }),
  ...all(
    dayThat('next'),
    { validiteFin: 'Validité au' },
    { after: 'validiteDebut', isEnd: true, isFresh: true },
  ),
]);

export const enteteIndeterminee = section('En-tête', [
  paiType,
  ...all(flag, { dureeIndeterminee: 'Durée indéterminée' }),
]);

/**
 * What the record knows of the patient is proposed and taken afresh; the school, the guardians and
 * the contact lines are typed and stay in a copy. When `no_matricule` is set, the birth date takes
 * the place of the number. In the address, the inner `joined` ties the postal code to the city
 * with a space, so that commas separate only the larger parts.
 */
export const identite = section('Identité du demandeur', [
  known('eleveNom', "Nom(s) de l'élève/enfant", ({ patient }) => patient?.surname ?? ''),
  known('elevePrenom', "Prénom(s) de l'élève/enfant", ({ patient }) => patient?.name ?? ''),
  known('numIdentNational', "Numéro d'identification national", ({ patient }) =>
    patient?.no_matricule ? dateText(patient.birth_date) : joined('', patient?.matricule),
  ),
  ...all(line, {
    cycleClasse: 'Cycle/Classe',
    etablissement: 'Établissement scolaire/SEA',
    localiteEtablissement: "Localité de l'établissement",
    representantLegal: 'Nom(s) du/des représentant(s) légal/parents',
  }),
  known(
    'adresse',
    'Adresse',
    ({ patient = {} }) =>
      joined(', ', patient.house_number, patient.address, joined(' ', patient.postal_code, patient.city)),
    area,
  ),
  ...all(line, { telephone: 'Téléphone', email: 'E-mail' }),
]);

export const delegation = section('Délégation de soins', [
  ...all(line, { soussigneNom: 'Je soussigné(e)' }),
  known('medecinPrescripteurNom', 'Dr (prescripteur du PAI)', doctorName),
]);

export const personnelEncadrant = section(
  'Personnel encadrant',
  groups(
    {
      equipeSante: 'Équipe(s) de Santé scolaire',
      enseignants: 'Enseignant(s) responsable(s)',
      encadrantsMaisonRelais: 'Encadrant(s) Maison relais / Foyer scolaire / crèche',
      sepasEseb: 'SePAS/ESEB',
      autresEncadrants: 'Autre(s)',
    },
    all(line, { nom: 'Nom', fonction: 'Fonction', telephone: 'Téléphone' }, { share: 3 }),
  ),
);

export const medecinsEnCharge = section(
  "Médecins en charge de l'enfant",
  groups(
    { medecinsFamille: 'Médecin(s) de Famille', specialistes: 'Spécialiste(s)' },
    all(line, { nom: 'Nom', adresse: 'Adresse', telephone: 'Téléphone' }, { share: 3 }),
  ),
);

/**
 * The history shows `maladie` through the `pai` entry of `requestSummaries`, as it does
 * `allergene` from the allergy list, so those two names must stay the same in both places.
 */
export const detailMaladie = section('Détail de la maladie', [
  ...all(area, { maladie: 'Maladie' }),
  ...all(area, {
    symptomatologieMajeure: 'Symptomatologie majeure',
    traitement: 'Traitement',
    mesuresUrgence: "Mesures d'urgence",
    dispositionsSpecifiques: 'Dispositions spécifiques',
  }),
]);

/**
 * With `hasExpiry` the medicine is set to half width and an expiry date follows it; otherwise the
 * row holds the medicine alone. The date is fresh, so a copy keeps the medicine but the user has
 * to enter its expiry again.
 */
export const trousseUrgence = ({ hasExpiry }: { hasExpiry: boolean }) =>
  section("Trousse d'urgence", [
    ...groups(
      { medicaments: 'Contenu / Médicaments' },
      [
        ...all(line, { medicament: 'Médicament' }, { isHalf: hasExpiry }),
        ...(hasExpiry
          ? all(dayThat('next'), { datePeremption: 'Date de péremption' }, { isFresh: true })
          : []),
      ],
      4,
    ),
    ...all(flag, {
      localisationEtablissement: 'Localisation trousse — Établissement scolaire',
      localisationFoyer: 'Localisation trousse — Foyer / Maison-relais',
      localisationAutre: 'Localisation trousse — Autre',
    }),
  ]);

export const conditionsAccueil = section(
  "Conditions d'accueil",
  all(area, {
    conditionsAccueil: "Conditions d'accueil (activités physiques, natation, sorties, etc.)",
    autresAmenagements: 'Autres aménagements éventuels',
  }),
);

/**
 * The day is proposed as today and, like the doctor's name, taken afresh, so a copied plan does
 * not carry the old signature date.
 */
export const signatureMedecin = section('Signature du médecin', [
  ...all(line, { signatureLieu: 'Lieu' }, { isHalf: true }),
  known('signatureDate', 'Le', (context) => today(context), dayThat('lastOrSoon')),
  known('medecinNom', 'Nom du médecin', doctorName),
]);

export const adrenaline = section("Usage d'adrénaline", [
  radio('usageAdrenaline', "Usage d'adrénaline", ouiNon),
]);

export const planUrgenceAllergie = section("Plan d'action en urgence", [
  ...all(line, {
    b2Mimetique: "B2 mimétique courte durée d'action en chambre d'inhalation",
    corticoideOral: 'Corticoïde oral',
    antihistaminique: 'Antihistaminique',
  }),
  radio('deuxiemeInjection', "2e injection en cas d'absence d'amélioration après 10-15 min", ouiNon),
]);

export const allergiesListe = section('Allergies', [
  ...all(line, { allergene: 'Allergène(s) (en-tête)' }),
  ...all(area, { autresAllergies: 'Allergie(s) de l’enfant' }),
]);

/*
 * Builds the form for each type of PAI out of shared sections and a few that belong to one type.
 * Two builders, one general and one for allergies, put the sections in order around those passed
 * in. `ofType` then looks up the chosen type and joins its sections into one list of fields.
 */
import { area } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import * as shared from './sections.ts';
import { isPaiType, type PaiType, paiTitles } from './titles.ts';

const { all, dayThat, section } = shared;
/**
 * These sections are created once and reused by several types, so changing a field in place would
 * change it for all of them.
 */
const people = [shared.identite, shared.delegation, shared.personnelEncadrant, shared.medecinsEnCharge];
const closing = [shared.conditionsAccueil, shared.signatureMedecin];

/**
 * The type's own sections go between the people and the emergency kit. `majorite` and `arret`
 * don't use either builder, as they have no emergency sections.
 */
const plan = (...own: Field[][]) => [
  shared.entete,
  ...people,
  ...own,
  shared.trousseUrgence({ hasExpiry: true }),
  ...closing,
];

/**
 * Takes a different heading from `plan` and a kit without an expiry date. The type's own sections
 * come after the list of allergies and before the adrenaline; 'allergies' passes none.
 */
const allergyPlan = (...own: Field[][]) => [
  shared.enteteIndeterminee,
  ...people,
  shared.allergiesListe,
  ...own,
  shared.adrenaline,
  shared.planUrgenceAllergie,
  shared.trousseUrgence({ hasExpiry: false }),
  ...closing,
];

/**
 * Each key becomes a field name and each value its label. Keys may recur across types, as
 * `traitement` does, but must differ within one type because its sections end up in a single list.
 */
const texts = (title: string, labels: Record<string, string>) => section(title, all(area, labels));

/** The sections of each type. Those that only one type has are in our own words. */
const sectionsOf: Record<PaiType, Field[][]> = {
  general: plan(shared.detailMaladie),
  allergies: allergyPlan(),
  'allergies-alimentaires': allergyPlan(
    texts('Repas', {
      alimentsExclus: 'Aliments à exclure',
      organisationRepas: 'Organisation des repas et des goûters',
    }),
  ),
  hymenopteres: allergyPlan(
    texts('Piqûres', {
      reactionsAnterieures: 'Réactions antérieures',
      precautions: 'Précautions en plein air',
    }),
  ),
  asthme: plan(
    texts('Asthme', {
      facteursDeclenchants: 'Facteurs déclenchants',
      traitement: 'Traitement de fond et avant l’effort',
      signesCrise: 'Signes d’une crise',
      mesuresUrgence: 'Conduite à tenir en cas de crise',
    }),
  ),
  cardiopathie: plan(
    shared.detailMaladie,
    texts('Effort', { limitesEffort: 'Limites à l’effort et signes d’alerte' }),
  ),
  diabete: plan(
    texts('Diabète', {
      traitement: 'Traitement',
      surveillance: 'Contrôles de la glycémie',
      repas: 'Repas et collations',
      hypoglycemie: 'Hypoglycémie : signes et conduite à tenir',
      hyperglycemie: 'Hyperglycémie : signes et conduite à tenir',
    }),
  ),
  epilepsie: plan(
    texts('Épilepsie', {
      descriptionCrises: 'Description des crises',
      facteursDeclenchants: 'Facteurs déclenchants',
      traitement: 'Traitement de fond',
      mesuresUrgence: 'Conduite à tenir en cas de crise',
    }),
  ),
  hemophilie: plan(
    shared.detailMaladie,
    texts('Saignements', {
      conduiteSaignement: 'Conduite à tenir après un choc ou un saignement',
      medicamentsInterdits: 'Médicaments à ne pas donner',
    }),
  ),
  majorite: [
    shared.identite,
    shared.delegation,
    texts('Majorité de l’élève', { remarques: 'Suite donnée au PAI par l’élève devenu majeur' }),
    shared.signatureMedecin,
  ],
  arret: [
    shared.identite,
    section('Arrêt du PAI', [
      ...all(dayThat('nearest'), { dateArret: 'Date de l’arrêt' }, { isFresh: true }),
      ...all(area, { motifArret: 'Motif' }),
    ]),
    shared.signatureMedecin,
  ],
};

/**
 * There are no common fields: the whole form depends on the type.
 */
export const form: FormDef = {
  fields: [],
  // An unknown type gives undefined instead of throwing. `flat` removes one level, from sections
  // to fields, and keeps their order: 'arret' gives the identity fields, then `dateArret`,
  // `motifArret` and the doctor's signature.
  ofType: (type) =>
    isPaiType(type) ? { title: paiTitles[type], fields: sectionsOf[type].flat() } : undefined,
};

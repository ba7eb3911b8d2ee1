/*
 * Describes, as plain data, what each CNS protocol form asks: its headings, tick boxes, questions
 * and free texts, in order. Nothing is computed here; code that reads the table tells the entries
 * apart by `type`, and answers are identified by `key`. Entries that take writing also carry the
 * widths of their printed lines, so a single table serves both the questions and their layout.
 * Long statements shared by several medicines are constants above the table, while wording that
 * differs even slightly is written out in its own entry.
 */
import type { ProtocolKey } from './titles.ts';

/** `lignes` holds the width of each printed line, in millimetres. */
export type ProtocolField =
  | { type: 'section'; label: string }
  | {
      type: 'check';
      key: string;
      label: string;
      precision?: { key: string; kind: 'precision' | 'resultats'; lignes: number[] };
    }
  | { type: 'ouiNon' | 'choix'; key: string; label: string }
  | { type: 'texte'; key: string; label: string; lignes: number[] };

/**
 * Both flags have the type `true`, so a protocol either sets them or leaves them out; writing
 * `false` does not compile. They are independent of each other: `repatha` sets both,
 * `oxymetre-de-pouls` needs an indication but makes no distinction between first request and
 * extension, and `ontozry` sets neither. Decide each one separately when adding a protocol.
 */
export interface CnsProtocolDefinition {
  /** It tells a first request from an extension, which has no fields. */
  demande?: true;
  /** At least one box must be ticked. */
  needsIndication?: true;
  /**
   * Order carries meaning. A section has no key and no list of members, so the entries after it
   * belong to it merely by position, and moving a box past a section changes what it states. Keys
   * are unique within one protocol but not across them: `indicationB1` is homozygous familial
   * hypercholesterolaemia in `repatha` and established cardiovascular disease in `praluent`. An
   * answer therefore has to be read together with its protocol. A `choix` entry names its question
   * without listing the possible answers.
   */
  fields: ProtocolField[];
}

/**
 * First indication of `repatha`, `praluent` and `leqvio`, so an edit here changes three forms at
 * once. `nilemdo` and `nustendi` have similar sentences of their own that differ in wording and in
 * conditions, such as the added ezetimibe in `nustendi`; replacing those with this constant would
 * change what the doctor declares.
 */
const withStatin =
  'en association avec une statine seule ou une statine avec d’autres thérapies hypolipémiantes chez les patients ne pouvant atteindre les objectifs de LDL-C, sous statine à dose maximale tolérée';
/**
 * Used five times: twice in `repatha`, twice in `praluent` and once in `leqvio`. Within `repatha`
 * the same sentence labels `indicationA2` and `indicationC2`, and just the section above tells
 * them apart for the reader. A label therefore cannot identify a box; the key has to.
 */
const withoutStatin =
  'seul ou en association avec d’autres thérapies hypolipémiantes chez les patients intolérants aux statines, ou chez qui les statines sont contre-indiquées';
/**
 * The cardiovascular counterpart of `withStatin`, used by `indicationC1` in `repatha` and
 * `indicationB1` in `praluent`. It asks for the highest tolerated statin dose but, unlike
 * `withStatin`, does not make missed LDL-C targets a condition, so the two constants are not
 * interchangeable.
 */
const withHighestStatin =
  'en association avec une statine à la dose maximale tolérée avec ou sans autres thérapies hypolipémiantes';
/**
 * Shared by the five lipid-lowering medicines, each of which stores the answer as
 * `traitementAnterieur`. One free text takes both the medicine's name and whether it has been or
 * will be stopped, so neither can be read separately from the stored value. The entry comes after
 * the last indication without a section of its own. Its width is set per form, from 163.41 mm in
 * `leqvio` to 164.82 mm in `praluent`, which is why the constant holds the label and not the whole
 * field.
 */
const priorTreatment =
  'Traitement antérieur avec un médicament limitant l’activité de la protéine PCSK9 ou inhibant l’ACL : nom du médicament, arrêté ou va être arrêté';

/**
 * The Record type makes the compiler demand one entry for each `ProtocolKey` and reject any other
 * name, so a new protocol starts in that type. Field keys are plain strings and get no such check:
 * renaming one compiles, yet answers saved under the old key would no longer match it. Widths
 * belong to the individual form even where the question is the same, as with `prickTests`, 82.16
 * mm in `hydrolysats-proteines` and 82.78 mm in `produits-dietetiques`. Several widths mean
 * several lines: `ontozry` offers two of 155.64 mm, 311.28 mm of writing in all.
 */
export const cnsProtocolCatalogue: Record<ProtocolKey, CnsProtocolDefinition> = {
  'ritalin-prolongation': {
    fields: [
      { type: 'section', label: 'Critères du suivi thérapeutique' },
      {
        type: 'ouiNon',
        key: 'autresProjets',
        label:
          'À côté du traitement médicamenteux d’autres projets thérapeutiques ont-ils été mis en place ?',
      },
      {
        type: 'texte',
        key: 'autresProjetsLesquels',
        label: 'Si oui, lesquels',
        lignes: [128.15, 128.26, 128.26],
      },
      { type: 'choix', key: 'evolutionCognitif', label: 'Évolution du fonctionnement cognitif' },
      { type: 'choix', key: 'evolutionScolaire', label: 'Évolution de l’intégration scolaire' },
      { type: 'choix', key: 'evolutionSocial', label: 'Évolution du fonctionnement social' },
      { type: 'ouiNon', key: 'staturoPonderaleNormale', label: 'Évolution staturo-pondérale normale' },
      { type: 'texte', key: 'poids', label: 'Poids (kg)', lignes: [15.01] },
      { type: 'texte', key: 'taille', label: 'Taille (cm)', lignes: [15.12] },
      { type: 'section', label: 'Effets indésirables liés au traitement médicamenteux' },
      { type: 'ouiNon', key: 'insomnie', label: 'insomnie' },
      { type: 'ouiNon', key: 'appetit', label: 'diminution de l’appétit' },
      { type: 'texte', key: 'effetsAutres', label: 'autres', lignes: [112.1] },
      { type: 'texte', key: 'medicament', label: 'Nom du médicament', lignes: [81.16] },
      { type: 'texte', key: 'doseQuotidienne', label: 'Dose quotidienne prescrite', lignes: [64.41] },
    ],
  },
  repatha: {
    demande: true,
    needsIndication: true,
    fields: [
      { type: 'section', label: 'A — Dans le cadre d’une Hypercholestérolémie ou dyslipidémie mixte' },
      { type: 'check', key: 'indicationA1', label: withStatin },
      { type: 'check', key: 'indicationA2', label: withoutStatin },
      { type: 'section', label: 'B — Dans le cadre d’une Hypercholestérolémie familiale homozygote' },
      {
        type: 'check',
        key: 'indicationB1',
        label:
          'Repatha est indiqué chez l’adulte et l’adolescent à partir de 10 ans présentant une hypercholestérolémie familiale homozygote en association avec d’autres thérapies hypolipémiantes',
      },
      { type: 'section', label: 'C — Dans le cadre d’une Maladie cardiovasculaire athéroscléreuse établie' },
      { type: 'check', key: 'indicationC1', label: withHighestStatin },
      { type: 'check', key: 'indicationC2', label: withoutStatin },
      { type: 'texte', key: 'traitementAnterieur', label: priorTreatment, lignes: [164.5] },
    ],
  },
  praluent: {
    demande: true,
    needsIndication: true,
    fields: [
      { type: 'section', label: 'A — Dans le cadre d’une Hypercholestérolémie ou dyslipidémie mixte' },
      { type: 'check', key: 'indicationA1', label: withStatin },
      { type: 'check', key: 'indicationA2', label: withoutStatin },
      { type: 'section', label: 'B — Dans le cadre d’une Maladie cardiovasculaire athéroscléreuse établie' },
      { type: 'check', key: 'indicationB1', label: withHighestStatin },
      { type: 'check', key: 'indicationB2', label: withoutStatin },
      { type: 'texte', key: 'traitementAnterieur', label: priorTreatment, lignes: [164.82] },
    ],
  },
  leqvio: {
    demande: true,
    needsIndication: true,
    fields: [
      { type: 'section', label: 'Hypercholestérolémie ou dyslipidémie mixte' },
      { type: 'check', key: 'indication1', label: withStatin },
      { type: 'check', key: 'indication2', label: withoutStatin },
      { type: 'texte', key: 'traitementAnterieur', label: priorTreatment, lignes: [163.41] },
    ],
  },
  nilemdo: {
    demande: true,
    needsIndication: true,
    fields: [
      { type: 'section', label: 'Hypercholestérolémie ou dyslipidémie mixte' },
      {
        type: 'check',
        key: 'indication1',
        label:
          'en association avec une statine ou une statine avec d’autres traitements hypolipidémiants chez les patients ne pouvant pas atteindre les objectifs de LDL-C sous statine à dose maximale tolérée',
      },
      {
        type: 'check',
        key: 'indication2',
        label:
          'en monothérapie ou en association avec d’autres traitements hypolipidémiants chez les patients qui sont intolérants aux statines ou chez qui les statines sont contre-indiquées',
      },
      { type: 'texte', key: 'traitementAnterieur', label: priorTreatment, lignes: [164.47] },
    ],
  },
  nustendi: {
    demande: true,
    needsIndication: true,
    fields: [
      { type: 'section', label: 'Hypercholestérolémie ou dyslipidémie mixte' },
      {
        type: 'check',
        key: 'indication1',
        label:
          'en association avec une statine chez les patients ne pouvant pas atteindre les objectifs de LDL-C sous statine à dose maximale tolérée en plus d’ézétimibe',
      },
      {
        type: 'check',
        key: 'indication2',
        label:
          'en monothérapie chez les patients qui sont intolérants aux statines ou chez qui les statines sont contre-indiquées, et qui ne peuvent pas atteindre les objectifs de LDL-C avec de l’ézétimibe seul',
      },
      {
        type: 'check',
        key: 'indication3',
        label:
          'chez les patients recevant déjà une association d’acide bempédoïque et d’ézétimibe sous forme de comprimés distincts avec ou sans statine',
      },
      { type: 'texte', key: 'traitementAnterieur', label: priorTreatment, lignes: [163.59] },
    ],
  },
  'oxymetre-de-pouls': {
    needsIndication: true,
    fields: [
      { type: 'section', label: 'Pathologie concernée' },
      {
        type: 'check',
        key: 'pathologiePulmonaire',
        label: 'Maladie pulmonaire chronique avec risque de désaturation en oxygène',
      },
      {
        type: 'check',
        key: 'pathologieNeuromusculaire',
        label: 'Maladie neuromusculaire avec atteinte respiratoire',
      },
      {
        type: 'check',
        key: 'pathologieCovid',
        label: 'Covid-19 pour les personnes à risque d’évolutions graves',
      },
      { type: 'texte', key: 'frequenceJournaliere', label: 'Fréquence journalière', lignes: [155.64] },
      {
        type: 'texte',
        key: 'dureeSurveillance',
        label: 'Durée de la surveillance (cadre Covid-19)',
        lignes: [155.64],
      },
    ],
  },
  'hydrolysats-proteines': {
    fields: [
      { type: 'section', label: '1. Clinique' },
      { type: 'check', key: 'dermatiteAtopique', label: 'Dermatite atopique' },
      {
        type: 'check',
        key: 'reactionImmediate',
        label: 'Réaction immédiate (urticaire, angio-oedème, asthme, choc anaphylactique, … – à préciser)',
        precision: { key: 'reactionImmediatePrecision', kind: 'precision', lignes: [123.67] },
      },
      {
        type: 'check',
        key: 'troublesDigestifs',
        label: 'Troubles digestifs (à préciser)',
        precision: { key: 'troublesDigestifsPrecision', kind: 'precision', lignes: [80.75] },
      },
      {
        type: 'check',
        key: 'retardsCroissance',
        label: 'Retards de croissance',
        precision: { key: 'retardsCroissancePrecision', kind: 'precision', lignes: [89.93] },
      },
      {
        type: 'check',
        key: 'autresClinique',
        label: 'Autres (à préciser)',
        precision: { key: 'autresCliniquePrecision', kind: 'precision', lignes: [95.94] },
      },
      { type: 'section', label: '2. Tests sanguins ou cutanés' },
      {
        type: 'check',
        key: 'prickTests',
        label: 'Prick-tests (résultats en mm)',
        precision: { key: 'prickTestsResultats', kind: 'resultats', lignes: [82.16] },
      },
      {
        type: 'check',
        key: 'patchTests',
        label: 'Patch-tests (Atopy – résultats en +)',
        precision: { key: 'patchTestsResultats', kind: 'resultats', lignes: [73.86] },
      },
      {
        type: 'check',
        key: 'igE',
        label: 'Ig E spécifiques (kU/l)',
        precision: { key: 'igEResultats', kind: 'resultats', lignes: [89.94] },
      },
      {
        type: 'texte',
        key: 'efficaciteEviction',
        label: '3. Efficacité du régime d’éviction de 1 mois minimum',
        lignes: [58.67],
      },
      {
        type: 'texte',
        key: 'specialite',
        label: 'Spécialité dont la prise en charge est demandée',
        lignes: [132.32],
      },
    ],
  },
  'produits-dietetiques': {
    fields: [
      { type: 'section', label: '1. Clinique' },
      {
        type: 'check',
        key: 'allergieHydrolysats',
        label: 'Allergie prouvée aux hydrolysats poussés (à préciser)',
        precision: { key: 'allergieHydrolysatsPrecision', kind: 'precision', lignes: [48.95] },
      },
      {
        type: 'check',
        key: 'allergiesMultiples',
        label: 'Syndrome des allergies alimentaires multiples (à préciser)',
        precision: { key: 'allergiesMultiplesPrecision', kind: 'precision', lignes: [42.72] },
      },
      {
        type: 'check',
        key: 'retardCroissance',
        label: 'Retard de croissance staturo-pondérale associé (à préciser)',
        precision: { key: 'retardCroissancePrecision', kind: 'precision', lignes: [40.64] },
      },
      {
        type: 'check',
        key: 'dermatiteSevere',
        label: 'Dermatite atopique extrêmement sévère (score AD > 75/103)',
        precision: { key: 'dermatiteSeverePrecision', kind: 'precision', lignes: [40.75] },
      },
      {
        type: 'check',
        key: 'autresClinique',
        label: 'Autres (à préciser)',
        precision: { key: 'autresCliniquePrecision', kind: 'precision', lignes: [96.86] },
      },
      {
        type: 'section',
        label:
          '2. Tests cutanés ou sanguins ayant permis de poser le diagnostic d’allergie aux protéines de lait de vache ou éventuellement d’allergie aux hydrolysats',
      },
      {
        type: 'check',
        key: 'prickTests',
        label: 'Prick-tests (résultats en mm)',
        precision: { key: 'prickTestsResultats', kind: 'resultats', lignes: [82.78] },
      },
      {
        type: 'check',
        key: 'patchTests',
        label: 'Patch-tests (Atopy – résultats en +)',
        precision: { key: 'patchTestsResultats', kind: 'resultats', lignes: [74.69] },
      },
      {
        type: 'check',
        key: 'igE',
        label: 'Ig E spécifiques (kU/l)',
        precision: { key: 'igEResultats', kind: 'resultats', lignes: [90.17] },
      },
      {
        type: 'texte',
        key: 'dateReintroduction',
        label: '3. Date prévue de la réintroduction du lait de vache',
        lignes: [60.72],
      },
      {
        type: 'texte',
        key: 'diagnosticGreleCourt',
        label: 'Diagnostic du syndrome du grêle court',
        lignes: [68.46],
      },
      {
        type: 'texte',
        key: 'specialite',
        label: 'Spécialité dont la prise en charge est demandée',
        lignes: [133.46],
      },
    ],
  },
  ontozry: {
    fields: [
      {
        type: 'texte',
        key: 'traitementsAnterieurs',
        label: 'Traitements d’échec antérieurs (médicaments antiépileptiques utilisés)',
        lignes: [155.64, 155.64],
      },
    ],
  },
};

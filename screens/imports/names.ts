/*
 * Holds the French wording of the import screens and the types these screens draw from the
 * server's answers. The tables map a code to a key with its French text; nothing is translated
 * when the module loads, because `t` is only at hand while rendering. The hooks therefore take `t`
 * once and return a plain function that looks a code up and translates it. Tables typed by an
 * answer's own codes must be complete to compile, while those typed by plain strings can lack a
 * code, so their readers need a fallback such as the raw code.
 */
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { externalSystems } from '#shared/external-systems.ts';
import { sourceOfList } from '#shared/imports/lists/person.ts';
import { programNames } from '#shared/imports/programs.ts';
import { isGeneratedMatricule, shownMatricule } from '#shared/patients/matricule.ts';
import type { AnswerOf, InputOf } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { listKinds } from './lists/kinds.ts';

/**
 * The answer without its null or undefined case, so whoever takes this type relies on its caller
 * to have dealt with an import that isn't there.
 */
export type LoadedImport = NonNullable<AnswerOf<'get-import'>>;
/**
 * Drawn from the input of the review operation, so a form that edits a request and the operation
 * that receives it can't drift apart.
 */
export type ImportRequest = InputOf<'review-import'>['request'];
/**
 * A loaded import can be without a review; this is the type for code that runs once there is one.
 * The tables below take their keys from its survey.
 */
export type Review = NonNullable<LoadedImport['review']>;
/**
 * The `[0]` picks the element type of the list and says nothing of its length: at run time the
 * list may well be empty.
 */
export type ShownPerson = AnswerOf<'list-import-people'>[0];

/** What to choose of each program's export. */
export const exportForms: Readonly<Record<string, Text>> = {
  medipro: text('imports.forms.medipro', 'classeurs, CSV ou XML'),
  gecamed: text('imports.forms.gecamed', 'base de données ou dossier XML'),
  medicus: text('imports.forms.medicus', 'le dossier qui contient « comm » et « doc01 »'),
  praxis: text('imports.forms.praxis', 'le dossier qui contient « Patients.DB »'),
  gestomed: text('imports.forms.gestomed', 'le dossier qui contient « clients.dbf »'),
};

/** From where a run came: another program, or a list of patients. */
export function useSourceName(): (source: string) => string {
  // The hook has to be called at the top of a component, as hooks must; the function it returns is
  // free of that rule and can be called in loops, conditions and handlers.
  const { t } = useTranslation();
  return (source) => {
    // A source isn't taken apart to find its kind. Instead the source of each known kind is built
    // and compared, so `sourceOfList` stays the one place that knows how such a source is written.
    // Without a match `find` gives undefined, and the empty array keeps the destructuring from
    // throwing: `list` is then undefined.
    const [, list] = Object.entries(listKinds).find(([kind]) => source === sourceOfList(kind)) ?? [];
    // Lists come first and are the only sources whose name is translated; the names further down
    // are proper names and are returned as they stand.
    if (list) return t(list.title.key, list.title.french);
    // Reached only when no kind of list has matched. This source takes its name from the external
    // systems, the others from the table of programs. A source that no table knows is shown as its
    // own code, so a run from it still has something to be called by.
    return source === sourceOfList('provisu')
      ? externalSystems.provisu.name
      : (programNames[source] ?? source);
  };
}

/** The tools beside a program's import. */
export const toolPages: Readonly<Record<string, { path: string; title: Text }>> = {
  gecamed: { path: '/misc/gecamed-tools', title: text('gecamedTools.title', 'Outils Gecamed') },
  praxis: { path: '/misc/praxis-tools', title: text('praxisTools.title', 'Outils Praxis') },
  gestomed: { path: '/misc/gestomed-tools', title: text('gestomedTools.title', 'Outils Gestomed') },
};

/** An import that takes only what an earlier one has left out, and asks for no more than that needs. */
export interface Completion {
  /**
   * The code of the program, as in `useSourceName` and the keys of `exportForms`, for example
   * `praxis`.
   */
  source: string;
  /** The program's own choice of what is taken. */
  scope: string;
  /**
   * Set apart from `scope` because a completion can be about invoices alone or about everything
   * but them: for Praxis, `colleaguesInvoices` goes with true, `written` and `withoutPhysician`
   * with false.
   */
  withInvoices: boolean;
  /** False for what belongs to none of the export's doctors. */
  isOfOwners: boolean;
}

/**
 * The keys come from the counts of the survey, even those it may leave out, so a count added there
 * doesn't compile until it has a name here. Some categories are part of another by their own
 * label: consultations with a code or with measures are consultations too, and cancelled invoices
 * are counted among the invoices. Adding the counts up would therefore count these twice.
 */
export const categoryNames: Record<keyof Required<Review['survey']['counts']>, Text> = {
  patients: text('imports.categories.patients', 'Patients'),
  consultations: text('imports.categories.consultations', 'Consultations'),
  icd10Codes: text('imports.categories.icd10Codes', 'Consultations avec un code CIM-10'),
  measures: text('imports.categories.measures', 'Consultations avec des mesures'),
  medicationPrescriptions: text('imports.categories.medicationPrescriptions', 'Ordonnances de médicaments'),
  prescriptions: text(
    'imports.categories.prescriptions',
    'Autres ordonnances (laboratoire, kinésithérapie, imagerie, soins…)',
  ),
  certificates: text('imports.categories.certificates', 'Certificats'),
  letters: text('imports.categories.letters', 'Lettres'),
  referrals: text('imports.categories.referrals', 'Demandes d’avis spécialisé'),
  scannedDocuments: text('imports.categories.scannedDocuments', 'Liste des documents scannés'),
  labResults: text('imports.categories.labResults', 'Résultats de laboratoire'),
  scannedFiles: text('imports.categories.scannedFiles', 'Fichiers scannés (images, PDF)'),
  labReports: text('imports.categories.labReports', 'Rapports de laboratoire'),
  fixedData: text(
    'imports.categories.fixedData',
    'Blocs de données permanentes (problèmes en cours, allergies, antécédents, vaccinations)',
  ),
  allergies: text('imports.categories.allergies', 'Allergies'),
  vaccinations: text('imports.categories.vaccinations', 'Vaccinations'),
  memos: text('imports.categories.memos', 'Mémos'),
  chronicLists: text('imports.categories.chronicLists', 'Traitements chroniques'),
  chronicHistory: text(
    'imports.categories.chronicHistory',
    'Versions antérieures des traitements chroniques',
  ),
  invoices: text('imports.categories.invoices', 'Factures'),
  cancelledInvoices: text(
    'imports.categories.cancelledInvoices',
    'Factures annulées (comptées parmi les factures)',
  ),
  payments: text('imports.categories.payments', 'Paiements'),
  bankAccounts: text('imports.categories.bankAccounts', 'Comptes bancaires'),
};

/** What has a form of its own in Vuzo, which an export can't fill. */
export const comesAsText: ReadonlySet<string> = new Set<keyof typeof categoryNames>([
  'prescriptions',
  'certificates',
  'letters',
  'referrals',
  'scannedDocuments',
  'labResults',
]);

/**
 * Reasons for which a record of the export doesn't come. The type takes the codes from the
 * survey's records, so a new reason there has to be named here before the code compiles. The table
 * leaves this module only through `noteNames`, which spreads it first: an entry with the same code
 * further down in that object would replace the text given here.
 */
const leftOutNames: Record<Review['survey']['leftOut']['records'][0]['because'], Text> = {
  undated: text('imports.leftOut.undated', 'Sans date'),
  empty: text('imports.leftOut.empty', 'Sans contenu'),
  'deleted-card': text('imports.leftOut.deletedCard', 'Fiche supprimée, sans autre contenu'),
  'deleted-case': text('imports.leftOut.deletedCase', 'Dossier supprimé dans l’autre logiciel'),
  'unfilled-template': text('imports.leftOut.template', 'Modèle jamais rempli'),
  'implausible-measure': text('imports.leftOut.measure', 'Mesure invraisemblable'),
  'file-missing': text('imports.leftOut.missing', 'Fichier introuvable dans le dossier des documents'),
  'file-ambiguous': text('imports.leftOut.ambiguous', 'Plusieurs fichiers différents portent ce nom'),
  'file-of-others': text(
    'imports.leftOut.fileOfOthers',
    'Fichier noté chez plusieurs patients, sans qu’on sache à qui il appartient',
  ),
  unreadable: text('imports.leftOut.unreadable', 'Illisible'),
  'other-person': text('imports.leftOut.otherPerson', 'Appartient à une autre personne'),
  'credit-note': text('imports.leftOut.creditNote', 'Note de crédit'),
  'draft-invoice': text('imports.leftOut.draft', 'Brouillon de facture'),
  'patient-of-nobody': text('imports.leftOut.ofNobody', 'Patient sans médecin dans l’export'),
  'patient-of-others': text('imports.leftOut.ofOthers', 'Patient d’un médecin qui n’est pas coché'),
  'written-by-others': text('imports.leftOut.byOthers', 'Noté par un médecin qui n’est pas coché'),
};

/**
 * Remarks on invoices and payments, kept apart from the reasons above because the survey lists
 * them apart, under `notes`. A remark doesn't mean that the invoice stays behind: one that was
 * written off still arrives, among the deleted ones. Complete by its type like `leftOutNames`, and
 * spread into `noteNames` right after it, so that one lookup serves both.
 */
const invoiceNotes: Record<Review['survey']['notes']['records'][0]['because'], Text> = {
  'partly-paid': text(
    'imports.notes.partlyPaid',
    'Facture payée en partie : elle compte comme payée pour ce montant',
  ),
  'payer-paid-partly': text(
    'imports.notes.payerPaidPartly',
    'Facture d’un tiers payant payée en partie : vérifiez ce qui reste dû',
  ),
  'written-off': text(
    'imports.notes.writtenOff',
    'Facture fermée sans paiement : elle arrive parmi les factures supprimées',
  ),
  'unknown-payment': text('imports.notes.unknownPayment', 'Paiement sans mode connu'),
};

/** The choices that only one program's import offers. */
export const ownChoiceNames: Readonly<Record<string, Text>> = {
  ownerRule: text('imports.own.ownerRule', 'Le médecin d’un patient est'),
  foreignRecords: text(
    'imports.own.foreignRecords',
    'Aussi ce que ces médecins ont noté chez les patients de collègues',
  ),
  scannedDocuments: text('imports.own.scannedDocuments', 'Documents scannés'),
  implausibleMeasures: text('imports.own.implausibleMeasures', 'Aussi les mesures invraisemblables'),
  visits: text('imports.own.visits', 'Consultations'),
  prescriptions: text('imports.own.prescriptions', 'Ordonnances'),
  labResults: text('imports.own.labResults', 'Résultats de laboratoire'),
  memos: text('imports.own.memos', 'Mémos'),
  fixedTexts: text('imports.own.fixedTexts', 'Données permanentes'),
  toothNumbers: text('imports.own.toothNumbers', 'Numéros des dents sur les factures'),
  templates: text('imports.own.templates', 'Modèles de textes et de factures'),
  textTemplates: text('imports.own.textTemplates', 'Modèles de textes'),
  scope: text('imports.own.scope', 'De ces médecins'),
};

/**
 * The answers to the choices above, in one flat table for all programs. A code therefore has a
 * single wording, whichever choice it answers, and two programs that need different words need
 * different codes. The last four complete the label of `scope`: « De ces médecins » is followed by
 * « leurs patients, et leurs factures… ». `lastConsultation` and `lastIncident` read alike but
 * remain two codes, and only the first has a hint in `ownAnswerHints`.
 */
export const ownAnswerNames: Readonly<Record<string, Text>> = {
  referent: text('imports.own.referent', 'le référent noté dans MediPro'),
  lastConsultation: text('imports.own.lastConsultation', 'celui de la dernière consultation'),
  patient: text('imports.own.patient', 'celui noté sur la fiche'),
  incident: text('imports.own.incident', 'celui de la première consultation'),
  lastIncident: text('imports.own.lastIncident', 'celui de la dernière consultation'),
  patients: text('imports.own.patients', 'leurs patients, et leurs factures pour ceux de collègues'),
  written: text('imports.own.written', 'tout ce qu’ils ont écrit, aussi chez les patients de collègues'),
  withoutPhysician: text('imports.own.withoutPhysician', 'rien : les patients sans médecin'),
  colleaguesInvoices: text('imports.own.colleaguesInvoices', 'leurs factures pour les patients de collègues'),
};

/** How an answer is meant where a patient has had several doctors. */
export const ownAnswerHints: Readonly<Record<string, Text>> = {
  referent: text(
    'imports.own.referentHint',
    'Sans référent : le médecin qui a le plus de consultations ; à égalité, celui de la dernière.',
  ),
  lastConsultation: text(
    'imports.own.lastConsultationHint',
    'Celui qui a vu le patient en dernier, par exemple après une reprise par un collègue.',
  ),
  patient: text(
    'imports.own.patientHint',
    'Si la fiche n’a pas de médecin, celui de la première consultation.',
  ),
};

/**
 * Several entries use the translation keys of the patient pages, so that a field has the same name
 * in the review as on the card; a change to the wording of such a key concerns those pages too.
 * `address` is named as the street alone, since the house number, postal code, city and country
 * are fields of their own.
 */
const fieldNames: Readonly<Record<string, Text>> = {
  matricule: text('patientsPage.table.matricule', 'Matricule'),
  birthDate: text('addOrUpdatePatient.birthDate', 'Date de naissance'),
  sex: text('imports.fields.sex', 'Sexe'),
  title: text('imports.fields.title', 'Titre'),
  surname: text('imports.fields.surname', 'Nom'),
  maidenName: text('imports.fields.maidenName', 'Nom de naissance'),
  name: text('imports.fields.name', 'Prénom'),
  address: text('imports.fields.street', 'Rue'),
  houseNumber: text('imports.fields.houseNumber', 'Numéro'),
  postalCode: text('imports.fields.postalCode', 'Code postal'),
  city: text('imports.fields.city', 'Localité'),
  country: text('imports.fields.country', 'Pays'),
  phone: text('addOrUpdatePatient.phone', 'Téléphone'),
  additionalPhone: text('imports.fields.additionalPhone', 'Autre téléphone'),
  email: text('addOrUpdatePatient.email', 'E-mail'),
  insurance: text('addOrUpdatePatient.insurance', 'Caisse de maladie'),
  additionalInsurance: text('imports.fields.additionalInsurance', 'Caisse complémentaire'),
};

/** Returns the name of a card's field. */
export function useFieldName(): (field: string) => string {
  // As in `useSourceName`, the hook runs once per render and the returned function can then be
  // used for each row of a list, as the list of changes does.
  const { t } = useTranslation();
  return (field) => {
    // The table is typed by plain strings, so the result may be undefined, and the next line has
    // to allow for it.
    const name = fieldNames[field];
    // A field without an entry appears under its own code: the reader sees an untranslated word,
    // but the change itself isn't hidden.
    return name ? t(name.key, name.french) : field;
  };
}

/** Returns what a card's field holds, as people read it. */
export function useFieldValue(): (field: string, value: string) => string {
  // Counterpart of `useFieldName`: that one names the field, this one prints its content. Both
  // take the same field codes, so a code renamed in one place has to be renamed in the other.
  const { t } = useTranslation();
  return (field, value) => {
    // Days and matricules are stored in a form meant for comparing and go through the shared
    // printing functions, so that they look here as they do in the columns of the table of people.
    if (field === 'birthDate') return printedDay(value);
    if (field === 'matricule') return shownMatricule(value);
    // Everything but the sex is already readable at this point and returned unchanged. The test
    // stands before the lookup below so that a surname or a city that happens to be `male` isn't
    // translated.
    if (field !== 'sex') return value;
    // A small table built on the spot because its texts need `t`. The value `male` gives «
    // Masculin » and `female` gives « Féminin »; another value finds no entry and is shown as it
    // came.
    return { male: t('common.male', 'Masculin'), female: t('common.female', 'Féminin') }[value] ?? value;
  };
}

/**
 * Left without a type annotation on purpose of its keys: they stay known to the compiler as
 * `survey` and `people`, where a `Record<string, Text>` would accept any string.
 */
export const reviewSteps = {
  survey: text('imports.steps.survey', 'Lecture des dossiers'),
  people: text('imports.steps.people', 'Comparaison avec les patients de Vuzo'),
};

/**
 * Steps of a run that changes data, undoing included, whereas those of `reviewSteps` only read and
 * compare. The keys stay literal here as well.
 */
export const runSteps = {
  copying: text('imports.steps.copying', 'Copie de sécurité'),
  emptying: text('imports.steps.emptying', 'Suppression des anciennes données'),
  counting: text('imports.steps.counting', 'Préparation'),
  patients: text('imports.steps.patients', 'Import des dossiers'),
  undoing: text('imports.steps.undoing', 'Annulation de l’import'),
};

/**
 * Typed by the state of a run in the list of runs, so a new state doesn't compile until it has a
 * name. `interrupted` is a run that stopped before its end, `undone` one that was taken back, and
 * the two must not be mixed up in the wording.
 */
export const runStates: Record<AnswerOf<'list-import-runs'>[0]['state'], Text> = {
  running: text('imports.states.running', 'En cours'),
  interrupted: text('imports.states.interrupted', 'Interrompu'),
  done: text('imports.states.done', 'Terminé'),
  undone: text('imports.states.undone', 'Annulé'),
};

/** Why something has not come or, after an undo, has stayed. */
export const noteNames: Readonly<Record<string, Text>> = {
  ...leftOutNames,
  ...invoiceNotes,
  undecided: text('imports.notes.undecided', 'rien n’a été décidé'),
  skipped: text('imports.notes.skipped', 'à votre demande'),
  'no-doctor': text(
    'imports.notes.noDoctor',
    'Les factures ne sont pas venues : ce compte n’a pas encore de médecin dans les réglages',
  ),
  'among-incoming': text('imports.notes.incoming', 'ses images attendent parmi les documents reçus'),
  'already-here': text('imports.notes.alreadyHere', 'Image déjà importée'),
  removed: text('imports.notes.removed', 'parmi les patients supprimés'),
  changed: text('imports.notes.changed', 'Modifié depuis : reste'),
  'changed-since': text('imports.notes.changedSince', 'la fiche a changé depuis la vérification'),
  'removed-here': text('imports.notes.removedHere', 'importé avant, puis supprimé dans Vuzo'),
  'number-taken': text(
    'imports.notes.numberTaken',
    'le matricule a été donné à quelqu’un d’autre entre-temps',
  ),
  'joined-left': text('imports.notes.joinedLeft', 'la fiche à laquelle il se joint n’est pas venue'),
  'in-use': text('imports.notes.inUse', 'Utilisé ailleurs depuis : reste'),
  'changed-here': text(
    'imports.notes.changedHere',
    'Modifié dans l’export et dans Vuzo : Vuzo garde le sien',
  ),
  'no-right-at-home': text(
    'imports.notes.noRight',
    'Données permanentes d’un patient de collègue, pour lesquelles il vous manque le droit',
  ),
  'no-bank-slot': text('imports.notes.noBankSlot', 'Compte bancaire sans place dans les réglages'),
  'invoice-number-refused': text(
    'imports.notes.invoiceNumber',
    'Numéro de facture déjà dépassé : la numérotation continue',
  ),
};

/** The number of a new card; one that is made up stands in no document. */
export const shownNewNumber = (matricule: string, t: TFunction): string =>
  isGeneratedMatricule(matricule) ? t('imports.numberToComplete', 'à compléter') : shownMatricule(matricule);

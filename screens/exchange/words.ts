/*
 * Holds the words of the data exchange: tables from codes to translatable texts, and two small
 * helpers for moments and errors. Each entry pairs a translation key with the French text that t
 * falls back to. Warnings and LeftPeople take both parts from an entry and translate when they
 * render, so the tables are built once and don't depend on the language. ImportSteps passes steps
 * on to the progress display and uses isCancelled to keep quiet about a cancelled request.
 */
import { parseMoment } from '#shared/dates.ts';
import type { ExchangeCategory } from '#shared/exchange.ts';
import { Refusal } from '../data/bridge.ts';
import { dateInWords } from '../data/date-words.ts';
import { type Text, text } from '../data/text.ts';

/** "27 décembre 2026 à 17:30" */
export function timeInWords(moment: string | null): string | undefined {
  // Where parseMoment finds no time, the result is undefined rather than an invented date, so
  // callers must reckon with a missing text.
  const time = parseMoment(moment);
  return time ? dateInWords(time, { dateStyle: 'long', timeStyle: 'short' }) : undefined;
}

/**
 * Both tests are needed: other errors may carry a code of their own, and refusals for other
 * reasons must still be shown. Cancelling can also come back as a normal answer with cancelled in
 * it, which openFile handles apart.
 */
export const isCancelled = (error: Error): boolean => error instanceof Refusal && error.code === 'cancelled';

/**
 * The Record over ExchangeCategory makes TypeScript demand an entry for every category and refuse
 * an unknown one. The tables further down are keyed by plain strings, so there a new code without
 * a text isn't noticed when compiling.
 */
export const categoryNames: Record<ExchangeCategory, Text> = {
  patients: text('dataExchange.patients', 'Fiches des patients'),
  invoices: text('dataExchange.invoices', 'Factures et paiements'),
  prescriptions: text('dataExchange.prescriptions', 'Ordonnances et lettres'),
  consultations: text('dataExchange.consultations', 'Consultations'),
  files: text('dataExchange.files', 'Documents reçus et scannés'),
  fixedData: text('dataExchange.fixedData', 'Données fixes (allergies, antécédents…)'),
  chronicTreatmentLists: text('dataExchange.chronicTreatmentLists', 'Traitements chroniques'),
  documents: text('dataExchange.documents', 'Certificats et formulaires'),
  memos: text('dataExchange.memos', 'Mémos'),
  other: text('dataExchange.other', 'Autres données du dossier'),
  settings: text('dataExchange.settings', 'Réglages et modèles'),
};

/** The steps of an export and of an import, for the progress. */
export const steps: Record<string, Text> = {
  select: text('dataExchange.stepSelect', 'Choix des données'),
  rows: text('dataExchange.stepRows', 'Lecture des données'),
  restore: text('dataExchange.stepRestore', 'Récupération des documents manquants'),
  files: text('dataExchange.stepFiles', 'Copie des documents'),
  extract: text('dataExchange.stepExtract', 'Ouverture du fichier'),
  preview: text('dataExchange.stepPreview', 'Recherche de ce qui changerait'),
  backup: text('dataExchange.stepBackup', 'Copie de sécurité de vos données'),
  apply: text('dataExchange.stepApply', 'Import des données'),
};

/** `{{detail}}` is a name, or nothing. */
export const warningTexts: Record<string, Text> = {
  samePackageInstall: text(
    'dataExchange.warnOwn',
    'Ce fichier vient de cette base de données, ou d’une copie de celle-ci.',
  ),
  unknownTable: text(
    'dataExchange.warnUnknown',
    'Une partie du fichier n’est pas connue ici et n’est pas importée.',
  ),
  badRecord: text('dataExchange.warnBad', 'Des données illisibles sont laissées de côté.'),
  unresolvedParent: text(
    'dataExchange.warnParent',
    'Des données qui dépendent d’un élément absent sont laissées de côté.',
  ),
  unresolvedMetadataRef: text('dataExchange.warnLink', 'Des liens entre documents sont perdus.'),
  unresolvedJsonKey: text(
    'dataExchange.warnType',
    'Une rubrique de consultation n’existe pas ici et est perdue.',
  ),
  localConflict: text(
    'dataExchange.warnLocal',
    'Des données modifiées ici et dans le fichier restent comme elles sont ici.',
  ),
  customInvoiceNumberConflict: text(
    'dataExchange.warnCustomNumber',
    'Une facture libre a un numéro déjà utilisé ici et est laissée de côté.',
  ),
  invoiceNumberDuplicate: text(
    'dataExchange.warnNumber',
    'Une facture importée porte un numéro déjà utilisé ici.',
  ),
  invoicesLeftOut: text(
    'dataExchange.warnInvoices',
    'Les factures et paiements restent chez ce confrère : ils ne passent qu’entre bases du même code prestataire.',
  ),
  matriculeConflict: text(
    'dataExchange.warnMatricule',
    'Le matricule de {{detail}} est celui d’une autre fiche ici. Sa fiche garde le sien.',
  ),
  colleagueFixedDataChanged: text(
    'dataExchange.warnChanged',
    'Un confrère vient de modifier des données fixes. Son texte reste : importez à nouveau pour choisir.',
  ),
  colleagueFixedDataUndecided: text(
    'dataExchange.warnUndecided',
    'Sans votre choix, les données fixes qui diffèrent restent comme elles sont ici.',
  ),
  colleagueNotWritable: text(
    'dataExchange.warnRight',
    'Vous n’avez pas le droit de modifier les dossiers de {{detail}}. Ses textes restent.',
  ),
  unknownTemplate: text('dataExchange.warnTemplate', 'Le modèle « {{detail}} » n’existe pas ici.'),
};

/**
 * The keys are the values of because in leftPeople. LeftPeople reads key and french from the entry
 * without a fallback, so a reason that lacks one would throw while the list renders.
 */
export const leftReasons: Record<string, Text> = {
  undecided: text('dataExchange.leftUndecided', 'Personne à reconnaître'),
  otherPerson: text('dataExchange.leftOther', 'Sa fiche est celle d’une autre personne ici'),
  removed: text('dataExchange.leftRemoved', 'Fiche supprimée ici : restaurez-la d’abord'),
  matriculeConflict: text('dataExchange.leftMatricule', 'Son matricule est celui d’une autre fiche ici'),
  patientWithoutMatricule: text('dataExchange.leftNoMatricule', 'Fiche sans matricule'),
};

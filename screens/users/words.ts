/*
 * Turns the codes of rights, log entries and password refusals into what a reader sees. The words
 * are kept as Text values made by text(), while a person's display name is translated at once with
 * the t that is passed in. The table of rights is typed over the whole of Permission, so a new
 * right without words doesn't compile; the tables for the log are partial, and a lookup there may
 * find nothing. A display name falls back to the number only when the name is null: an empty name
 * stays empty.
 */
import type { TFunction } from 'i18next';
import type { Permission } from '#shared/permissions.ts';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { type Text, text } from '../data/text.ts';

/** What each right lets a person do. */
export const permissionWords: Record<Permission, Text> = {
  'patients.profile': text('permissions.patientsProfile', 'Ouvrir les dossiers des patients'),
  'patient.delete': text('permissions.patientDelete', 'Supprimer des patients'),
  'settings.access': text('permissions.settingsAccess', 'Changer les réglages'),
  'invoice.edit_created_at': text('permissions.invoiceEditCreatedAt', 'Changer la date d’une facture'),
  'invoice.delete': text('permissions.invoiceDelete', 'Supprimer des factures'),
  'chat.access': text('permissions.chatAccess', 'Échanger des messages avec les patients'),
  'email.access': text('permissions.emailAccess', 'Lire les e-mails du cabinet'),
  'data.exchange': text('permissions.dataExchange', 'Échanger des données avec des collègues'),
  'tasks.boards': text('permissions.tasksBoards', 'Organiser les tableaux de tâches'),
  'tasks.ai_instructions': text('permissions.tasksAiInstructions', 'Écrire les consignes de l’IA'),
  'tasks.new_results': text('permissions.tasksNewResults', 'Répartir les nouveaux résultats'),
};

/**
 * Shared by the five actions that add an invoice, so that the log words them alike.
 */
const invoiceWritten = text('userManagement.log.invoiceWritten', 'Facture écrite');
const invoicesDeleted = text('userManagement.log.invoicesDeleted', 'Facture supprimée');

/** What the log says of each action; {{p}} is the person that it was done to. */
const actionWords: Partial<Record<string, Text>> = {
  userSignedIn: text('userManagement.log.signedIn', 'Connexion'),
  firstUserCreated: text('userManagement.log.firstUserCreated', 'Premier accès : {{p}}'),
  userAdded: text('userManagement.log.userAdded', 'Accès donné à {{p}}'),
  userRightsChanged: text('userManagement.log.userRightsChanged', 'Droits changés : {{p}}'),
  userRenamed: text('userManagement.log.userRenamed', 'Nom changé : {{p}}'),
  userPasswordChanged: text('userManagement.log.userPasswordChanged', 'Mot de passe changé : {{p}}'),
  userRemoved: text('userManagement.log.userRemoved', 'Accès retiré à {{p}}'),
  usersJoined: text('userManagement.log.usersJoined', 'Deux personnes réunies : {{p}}'),
  userSeparated: text('userManagement.log.userSeparated', 'Accès séparé : {{p}}'),
  unauthorizedAccessAttempt: text('userManagement.log.accessRefused', 'Accès refusé'),
  getPatient: text('userManagement.log.recordOpened', 'Dossier ouvert'),
  mergePatients: text('userManagement.log.patientsMerged', 'Fiches de patients réunies'),
  addClassicInvoice: invoiceWritten,
  addInvoiceAsPaidByPatient: invoiceWritten,
  addInvoiceAsAAA: invoiceWritten,
  addInvoiceAsOtherPayer: invoiceWritten,
  addPIDInvoice: invoiceWritten,
  markInvoicesAsDeleted: invoicesDeleted,
  markInvoicesAsFullyDeleted: invoicesDeleted,
};
/**
 * Used only for actions that have no words of their own.
 */
const categoryWords: Partial<Record<string, Text>> = {
  invoices: text('userManagement.log.invoiceChanged', 'Facture modifiée'),
  patients: text('userManagement.log.patientChanged', 'Fiche de patient modifiée'),
};
/**
 * The action wins over its category. In 'invoices', addClassicInvoice gives 'Facture écrite',
 * while an action that isn't listed gives 'Facture modifiée'. When neither is listed the result is
 * undefined, which the caller has to handle.
 */
export const wordOfAction = ({ action, category }: { action: string; category: string }): Text | undefined =>
  actionWords[action] ?? categoryWords[category];

/** A person without a name is known by his number. */
export const personDisplayName = (
  t: TFunction,
  { name, number }: { name: string | null; number: number | null },
): string => name ?? t('userManagement.userTitle', 'Personne {{id}}', { id: number });

/** A password error is shown at its field; any other as a notice. */
export const isOfPassword = (error: unknown): boolean =>
  error instanceof Refusal && error.code.startsWith('password_');
/**
 * Made for forms that show password errors themselves by means of isOfPassword. Anywhere else such
 * an error would pass without a word. An error that isn't a Refusal gets a notice whatever it
 * says.
 */
export const tellUnlessOfPassword = (error: unknown): void => {
  if (!isOfPassword(error)) notifyError(error);
};

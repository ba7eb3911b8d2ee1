/*
 * Maps the codes with which an action on people or passwords can be refused to the text the user
 * reads. The feature definition passes the map to the shell.
 */
import { text } from '../data/text.ts';

/**
 * The keys must match the refusal codes character for character, including the one that is a whole
 * English sentence. Texts with {{doctor}} or {{doctors}} need a value of that name along with the
 * refusal. The last part of a key such as 'userManagement.errors.overlap' may differ from the
 * code, so changing one does not rename the other.
 */
export const refusals = {
  password_in_use: text(
    'userManagement.errors.passwordInUse',
    'Ce mot de passe est déjà pris. Choisissez-en un autre.',
  ),
  password_blank: text('userManagement.errors.passwordNeeded', 'Choisissez un mot de passe.'),
  person_not_found: text('userManagement.errors.notFound', 'Cette personne ne travaille plus ici.'),
  person_is_admin: text(
    'userManagement.errors.isAdmin',
    'Un administrateur garde son accès tant que d’autres personnes travaillent ici.',
  ),
  people_overlap: text(
    'userManagement.errors.overlap',
    'Les deux travaillent déjà pour {{doctor}}. Retirez d’abord l’un des deux accès.',
  ),
  practice_changed: text(
    'userManagement.errors.changed',
    'Quelqu’un vient de changer ces accès. Vérifiez-les, puis réessayez.',
  ),
  people_failed: text('userManagement.errors.failed', 'Cela n’a pas pu être fait. Réessayez.'),
  practice_incomplete: text(
    'userManagement.errors.incomplete',
    'Les données de {{doctors}} ne s’ouvrent pas en ce moment. Réessayez quand elles seront de retour.',
  ),
  not_done_everywhere: text(
    'userManagement.errors.notEverywhere',
    'Cela n’a pas pu être fait pour {{doctors}}.',
  ),
  done_later: text(
    'userManagement.errors.later',
    'C’est fait, sauf pour {{doctors}} : Vuzo s’en charge dès que ces données s’ouvrent à nouveau.',
  ),
  'Password is required': text('refusals.passwordIsRequired', 'Saisissez un mot de passe.'),
  unknown_person: text(
    'refusals.unknownPerson',
    'Identifiez-vous d’abord dans le compte d’un médecin du cabinet.',
  ),
};

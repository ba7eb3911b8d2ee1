/*
 * Turns the code of a failed exchange into a sentence for the user. The table pairs a known code
 * with a translation key and its French text, and a code without an entry gets the text that says
 * the server did not answer. The translation goes through the i18next instance and not through a
 * hook, so it can be asked for outside a component and follows the language active at the time of
 * the call.
 */
import i18next from 'i18next';
import { type Text, text } from '../../data/text.ts';

/**
 * The texts for associationShared and server use the same keys as two refusals in feature.ts.
 * Change the French in both places, or the fallback text will depend on which one is shown.
 */
const problems: Record<string, Text> = {
  notConfigured: text(
    'healthNet.connection.required',
    'Indiquez le serveur, le nom d’utilisateur et le mot de passe.',
  ),
  associationShared: text(
    'healthNet.errors.associationShared',
    'Un autre praticien de ce cabinet utilise déjà ce code d’association. Leurs décomptes se mélangeraient.',
  ),
  server: text('healthNet.errors.server', 'L’adresse du serveur n’est pas valable.'),
  credentials: text(
    'healthNet.connection.credentialsRefused',
    'La CNS a refusé le nom d’utilisateur ou le mot de passe.',
  ),
  keyUnknown: text(
    'healthNet.connection.keyUnknown',
    'La clé du serveur n’a pas encore été confirmée. Testez la connexion.',
  ),
  keyChanged: text(
    'healthNet.connection.keyChanged',
    'Le serveur montre une autre clé qu’avant. Demandez à la CNS si elle l’a changée, puis testez la connexion.',
  ),
  directory: text(
    'healthNet.connection.directory',
    'Le serveur n’a pas ouvert le dossier d’échange de ce compte.',
  ),
  passwordLost: text(
    'healthNet.connection.passwordLost',
    'Le mot de passe a été enregistré sur un autre ordinateur. Saisissez-le à nouveau.',
  ),
  refused: text(
    'healthNet.connection.fileRefused',
    'Le serveur de la CNS n’a pas pris un fichier. Il sera renvoyé automatiquement.',
  ),
  disk_full: text('healthNet.connection.diskFull', 'Le disque de cet ordinateur est plein.'),
};
/**
 * Doubles as the answer for an unlisted code, so a new kind of failure that the user must act on
 * needs its own entry above.
 */
const unreachable = text(
  'healthNet.connection.unreachable',
  'Le serveur de la CNS n’a pas répondu. L’échange sera repris automatiquement.',
);

/** Why an exchange with the CNS, or its test, has failed. */
export function exchangeProblemText(problem: string): string {
  // keyChanged finds its own entry; a code such as timeout has none and ends up at unreachable.
  const { key, french } = problems[problem] ?? unreachable;
  // The French is the default that i18next returns when the key has no translation.
  return i18next.t(key, french);
}

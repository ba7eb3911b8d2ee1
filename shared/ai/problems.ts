/*
 * Puts the failure of a language model's service into words for the user, in four languages. The
 * table has an entry for each problem that a provider can report, plus two for a missing key or
 * model. A run's error code is taken apart, its problem is looked up in the table, and any detail
 * is added behind the words.
 */
import type { Language } from '../languages.ts';
import type { AiProblem } from './providers.ts';

/** Why a model's service didn't do its work, in a few words. */
export const problemWords: Record<AiProblem | 'nokey' | 'nomodel', Record<Language, string>> = {
  key: {
    fr: 'le service refuse la clé',
    de: 'der Dienst lehnt den Schlüssel ab',
    en: 'the service refuses the key',
    lb: 'de Service refuséiert de Schlëssel',
  },
  model: {
    fr: 'ce modèle n’existe pas',
    de: 'dieses Modell gibt es nicht',
    en: 'this model doesn’t exist',
    lb: 'dëse Modell gëtt et net',
  },
  limit: {
    fr: 'la limite ou le crédit du compte est atteint',
    de: 'die Grenze oder das Guthaben des Kontos ist erreicht',
    en: 'the account’s limit or credit is reached',
    lb: 'd’Grenz oder de Kredit vum Kont ass erreecht',
  },
  tools: {
    fr: 'ce modèle ne sait pas se servir d’outils',
    de: 'dieses Modell kann keine Werkzeuge benutzen',
    en: 'this model can’t use tools',
    lb: 'dëse Modell kann keng Wierkzeuger benotzen',
  },
  provider: {
    fr: 'erreur du fournisseur',
    de: 'Fehler des Anbieters',
    en: 'the provider failed',
    lb: 'Feeler vum Ubidder',
  },
  network: {
    fr: 'le service n’est pas joignable',
    de: 'der Dienst ist nicht erreichbar',
    en: 'the service can’t be reached',
    lb: 'de Service ass net z’erreechen',
  },
  answer: {
    fr: 'la réponse du modèle est incomplète',
    de: 'die Antwort des Modells ist unvollständig',
    en: 'the model’s answer is incomplete',
    lb: 'd’Äntwert vum Modell ass net komplett',
  },
  nokey: {
    fr: 'il manque la clé',
    de: 'der Schlüssel fehlt',
    en: 'the key is missing',
    lb: 'de Schlëssel feelt',
  },
  nomodel: {
    fr: 'aucun modèle n’est choisi',
    de: 'es ist kein Modell gewählt',
    en: 'no model is chosen',
    lb: 'et ass kee Modell gewielt',
  },
};

/** The reason within a run's error code, such as "provider:limit:quota exceeded". */
export function providerProblem(error: string, language: Language): string | null {
  // Only the first word after "provider:" is the problem; the rest, further colons and line breaks
  // included, is the detail. Any other error leaves `problem` empty and gives null.
  const [, problem = '', detail = ''] = /^provider:(\w*):?(.*)$/s.exec(error) ?? [];
  if (!problem) return null;
  // An unknown problem gets the general words. hasOwn keeps inherited names such as "constructor"
  // from passing as entries.
  const words = Object.hasOwn(problemWords, problem)
    ? problemWords[problem as AiProblem]
    : problemWords.provider;
  // In English, "provider:limit:quota exceeded" becomes "the account’s limit or credit is reached
  // — quota exceeded". Without a detail there is no dash.
  return [words[language], detail].filter(Boolean).join(' — ');
}

import type { Language } from '#shared/languages.ts';
import type { ElevationState } from './elevated-input.ts';

/** They are shown in the operator's console, in his language. */
export const elevationTexts: Record<Language, Record<ElevationState | 'request', string>> = {
  fr: {
    idle: 'Sans droits d’administrateur',
    requested: 'Windows demande l’accord de l’utilisateur…',
    granted: 'Avec droits d’administrateur',
    timedOut: 'L’utilisateur n’a pas répondu à Windows',
    declined: 'L’utilisateur a refusé les droits d’administrateur',
    unavailable: 'Droits d’administrateur indisponibles',
    request: 'Demander les droits d’administrateur',
  },
  de: {
    idle: 'Ohne Administratorrechte',
    requested: 'Windows fragt den Benutzer um Erlaubnis …',
    granted: 'Mit Administratorrechten',
    timedOut: 'Der Benutzer hat Windows nicht geantwortet',
    declined: 'Der Benutzer hat die Administratorrechte abgelehnt',
    unavailable: 'Administratorrechte nicht verfügbar',
    request: 'Administratorrechte anfragen',
  },
  en: {
    idle: 'Without administrator rights',
    requested: 'Windows is asking the user for permission…',
    granted: 'With administrator rights',
    timedOut: 'The user has not answered Windows',
    declined: 'The user has refused administrator rights',
    unavailable: 'Administrator rights not available',
    request: 'Ask for administrator rights',
  },
  lb: {
    idle: 'Ouni Administrateursrechter',
    requested: 'Windows freet de Benotzer ëm Erlabnes…',
    granted: 'Mat Administrateursrechter',
    timedOut: 'De Benotzer huet Windows net geäntwert',
    declined: 'De Benotzer huet d’Administrateursrechter refuséiert',
    unavailable: 'Administrateursrechter net disponibel',
    request: 'Administrateursrechter ufroen',
  },
};

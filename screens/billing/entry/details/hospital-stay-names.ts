/*
 * Gives the groups and kinds of hospital stays the wordings under which the stay form lists them.
 * Each entry pairs a translation key with its French text, and the form looks it up by the
 * identifier that comes from the shared lists of groups and kinds. Those lists decide what is
 * offered and in which order; the order of the entries here has no effect. An identifier without
 * an entry is shown raw by the form, so a forgotten name looks odd but breaks nothing. The
 * wordings are only displayed: what the form hands on is the identifier.
 */
import { type Text, text } from '../../../data/text.ts';

/**
 * Keyed by the group identifiers of hospitalStayGroups, and used as headings over the kinds. The
 * record accepts any string, so the compiler reports neither a misspelt nor a forgotten group:
 * check the identifiers against the shared list when one changes. The translation key repeats the
 * identifier after "hospitalStay.group.", and renaming one without the other would separate a
 * wording from its translations. Two identifiers, reanimation and soins-palliatifs, are also kinds
 * in the table below, which is why groups and kinds have separate tables and separate prefixes.
 */
export const stayGroupNames: Record<string, Text> = {
  'stationnaire-general': text('hospitalStay.group.stationnaire-general', 'Stationnaire général'),
  'stationnaire-interne': text('hospitalStay.group.stationnaire-interne', 'Stationnaire interne'),
  'post-operatoire': text('hospitalStay.group.post-operatoire', 'Stationnaire post-opératoire'),
  'longue-duree': text('hospitalStay.group.longue-duree', 'Stationnaire de longue durée'),
  'soins-intensifs': text('hospitalStay.group.soins-intensifs', 'Soins intensifs'),
  reanimation: text('hospitalStay.group.reanimation', 'Réanimation'),
  'soins-palliatifs': text('hospitalStay.group.soins-palliatifs', 'Soins palliatifs'),
  'hospitalisation-jour': text('hospitalStay.group.hospitalisation-jour', 'Hospitalisation de jour'),
  'lit-porte': text('hospitalStay.group.lit-porte', 'Lit-porte'),
  'sans-consentement': text('hospitalStay.group.sans-consentement', 'Hospitalisation sans consentement'),
};

/**
 * Keyed by the value of a kind, which is also what the request carries as seriesValue. The codes
 * in brackets are plain text for the reader, and editing them changes no act. They don't identify
 * a kind either: F20 stands both in surveillance-transfere and in geriatrie-aigue-transfere, and
 * F21 in their counterparts for patients who were not transferred. Where a transfer matters, the
 * two cases are separate kinds, so their labels must keep saying which is which. As with the
 * groups, the translation key ends with the identifier, and a missing entry shows that identifier
 * in the list.
 */
export const stayKindNames: Record<string, Text> = {
  'sejour-base': text('hospitalStay.kind.sejour-base', 'Stationnaire général (F11)'),
  'surveillance-non-transfere': text(
    'hospitalStay.kind.surveillance-non-transfere',
    'Stationnaire interne — malade non transféré (F21)',
  ),
  'surveillance-transfere': text(
    'hospitalStay.kind.surveillance-transfere',
    'Stationnaire interne — malade transféré (F20)',
  ),
  'interne-oncologie-non-transfere': text(
    'hospitalStay.kind.interne-oncologie-non-transfere',
    'Médecine interne / oncologie — non transféré (F26)',
  ),
  'interne-oncologie-transfere': text(
    'hospitalStay.kind.interne-oncologie-transfere',
    'Médecine interne / oncologie — transféré (F25)',
  ),
  'pediatrie-non-transfere': text(
    'hospitalStay.kind.pediatrie-non-transfere',
    'Pédiatrie (<14 ans) — non transféré (F28)',
  ),
  'pediatrie-transfere': text(
    'hospitalStay.kind.pediatrie-transfere',
    'Pédiatrie (<14 ans) — transféré (F27)',
  ),
  'pediatrie-specialisee-non-transfere': text(
    'hospitalStay.kind.pediatrie-specialisee-non-transfere',
    'Service national de pédiatrie spécialisée — non transféré (F284)',
  ),
  'pediatrie-specialisee-transfere': text(
    'hospitalStay.kind.pediatrie-specialisee-transfere',
    'Service national de pédiatrie spécialisée — transféré (F282)',
  ),
  'geriatrie-aigue-non-transfere': text(
    'hospitalStay.kind.geriatrie-aigue-non-transfere',
    'Gériatrie aiguë — non transféré (F21, F29, F30)',
  ),
  'geriatrie-aigue-transfere': text(
    'hospitalStay.kind.geriatrie-aigue-transfere',
    'Gériatrie aiguë — transféré (F20, F29, F30)',
  ),
  'stationnaire-post-operatoire': text(
    'hospitalStay.kind.stationnaire-post-operatoire',
    'Stationnaire post-opératoire (F31)',
  ),
  'hebergement-reconnu': text('hospitalStay.kind.hebergement-reconnu', 'Hébergement reconnu (F40)'),
  'reeducation-geriatrique': text(
    'hospitalStay.kind.reeducation-geriatrique',
    'Rééducation gériatrique (F42)',
  ),
  'reeducation-fonctionnelle': text(
    'hospitalStay.kind.reeducation-fonctionnelle',
    'Rééducation fonctionnelle et réadaptation (F43)',
  ),
  'rehabilitation-psychiatrique-soins-normaux': text(
    'hospitalStay.kind.rehabilitation-psychiatrique-soins-normaux',
    'Réhabilitation psychiatrique — soins normaux (F48)',
  ),
  'rehabilitation-psychiatrique-unite-fermee': text(
    'hospitalStay.kind.rehabilitation-psychiatrique-unite-fermee',
    'Réhabilitation psychiatrique — unité fermée (F49)',
  ),
  'rehabilitation-physique': text(
    'hospitalStay.kind.rehabilitation-physique',
    'Service national de réhabilitation physique (F44)',
  ),
  'rehabilitation-post-oncologique': text(
    'hospitalStay.kind.rehabilitation-post-oncologique',
    'Service national de réhabilitation post-oncologique (F45)',
  ),
  'soins-intensifs-specialiste': text(
    'hospitalStay.kind.soins-intensifs-specialiste',
    'Soins intensifs — médecin spécialiste (F51, F52)',
  ),
  'soins-intensifs-reanimateur': text(
    'hospitalStay.kind.soins-intensifs-reanimateur',
    'Soins intensifs — anesthésiste-réanimateur (F61, F62)',
  ),
  'soins-intensifs-post-operatoires': text(
    'hospitalStay.kind.soins-intensifs-post-operatoires',
    'Soins intensifs post-opératoires (F65, F66)',
  ),
  'anesthesie-continue': text('hospitalStay.kind.anesthesie-continue', 'Anesthésie continue (F68)'),
  'douleur-aigue-post-operatoire': text(
    'hospitalStay.kind.douleur-aigue-post-operatoire',
    'Douleur aiguë post-opératoire (F69)',
  ),
  reanimation: text('hospitalStay.kind.reanimation', 'Réanimation complexe (F71, F72, F73)'),
  'reanimation-post-operatoire': text(
    'hospitalStay.kind.reanimation-post-operatoire',
    'Réanimation complexe post-opératoire (F75, F76, F77)',
  ),
  'reanimation-pediatrique': text(
    'hospitalStay.kind.reanimation-pediatrique',
    'Réanimation pédiatrique (F80)',
  ),
  'reanimation-pediatrique-service-national': text(
    'hospitalStay.kind.reanimation-pediatrique-service-national',
    'Réanimation — service national de soins intensifs pédiatriques (F802)',
  ),
  'neonatologie-intensive': text(
    'hospitalStay.kind.neonatologie-intensive',
    'Néonatologie intensive — prématuré, 1er au 30e jour (F808)',
  ),
  'soins-palliatifs': text('hospitalStay.kind.soins-palliatifs', 'Unité / service de soins palliatifs (F85)'),
  'hopital-jour-transfere': text(
    'hospitalStay.kind.hopital-jour-transfere',
    'Lit d’hospitalisation de jour — patient transféré (F90)',
  ),
  'hopital-jour-non-transfere': text(
    'hospitalStay.kind.hopital-jour-non-transfere',
    'Lit d’hospitalisation de jour — patient non transféré (F91)',
  ),
  'hopital-jour-pediatrie-specialisee': text(
    'hospitalStay.kind.hopital-jour-pediatrie-specialisee',
    'Hospitalisation de jour — service national de pédiatrie spécialisée (F92)',
  ),
  'hopital-jour-rehabilitation': text(
    'hospitalStay.kind.hopital-jour-rehabilitation',
    'Hospitalisation de jour — réhabilitation physique / post-oncologique (F97)',
  ),
  'lit-porte-urgence': text(
    'hospitalStay.kind.lit-porte-urgence',
    'Lit-porte — service d’urgence d’un hôpital de garde (F93)',
  ),
  'lit-porte-urgence-pediatrique': text(
    'hospitalStay.kind.lit-porte-urgence-pediatrique',
    'Lit-porte — service national d’urgence pédiatrique (F94)',
  ),
  'psychiatrie-sans-consentement': text(
    'hospitalStay.kind.psychiatrie-sans-consentement',
    'Psychiatrie — hospitalisation sans consentement (F95, F96)',
  ),
};

/*
 * Pairs the reasons for a refusal with a translation key and a French text for the user. Some
 * reasons are short codes and others whole English sentences, so a lookup finds an entry just by
 * that exact string.
 */
import { text } from '../data/text.ts';

/**
 * The two texts with {{doctor}} need a value of that name when they are translated.
 */
export const refusals = {
  document_of_colleague: text(
    'recordRefusals.documentOfColleague',
    'Ce document est de {{doctor}}. Il ne peut être ni modifié ni transmis en votre nom, mais copié.',
  ),
  'Consultation templates are only available for active text blocks': text(
    'recordRefusals.templateType',
    'Seuls les champs de texte actifs peuvent avoir des modèles.',
  ),
  'History entry not found': text(
    'recordRefusals.historyEntry',
    'Cette version n’existe pas pour ce patient.',
  ),
  colleague_away: text(
    'recordRefusals.colleagueAway',
    'Les données de {{doctor}} ne peuvent pas être ouvertes en ce moment. Il y manquerait des allergies et d’autres données fixes notées ici. Rien n’a été supprimé : réessayez quand elles sont de nouveau accessibles.',
  ),
  chronic_list_missing: text('recordRefusals.chronicList', 'Cette liste a été supprimée entre-temps.'),
  consultation_template_name_taken: text(
    'recordRefusals.templateName',
    'Ce champ a déjà un modèle de ce nom.',
  ),
};

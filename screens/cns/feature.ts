import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

export const cns = defineFeature({
  refusals: {
    cns_send_running: text('cnsSend.running', 'Une transmission à la CNS est déjà en cours.'),
    cns_send_settled: text(
      'cnsSend.settled',
      'Cette transmission a déjà été réglée. Consultez l’historique.',
    ),
    cns_send_accepted: text(
      'cnsSend.accepted',
      'La CNS a reçu et accepté cet envoi : il ne reste qu’à terminer son enregistrement.',
    ),
    cns_sent_already: text('cnsSend.sentAlready', 'Ce document a déjà été transmis à la CNS.'),
  },
});

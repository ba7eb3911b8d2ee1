import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

export const prescriptions = defineFeature({
  refusals: {
    prescription_missing: text('prescriptions.missing', 'Ce document a été supprimé entre-temps.'),
    prescription_template_missing: text('templates.missing', 'Ce modèle n’existe plus.'),
  },
});

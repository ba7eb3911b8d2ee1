/*
 * Gives the heading of each template kind as a translation key with its French text, for the
 * caller to translate.
 */
import type { TemplateKind } from '#shared/prescriptions/templates.ts';
import { type Text, text } from '../../data/text.ts';

export const templateKindLabels: Record<TemplateKind, Text> = {
  text: text('composer.text', 'Texte'),
  medicaments: text('historyColumn.medications', 'Médicaments'),
  analyses: text('editPrescription.kindAnalyses', 'Analyses'),
};

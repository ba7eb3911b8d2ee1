import { type Text, text } from '../data/text.ts';

/** What macOS asks for, by the item of the checklist. */
export const permissionNames: Readonly<Record<string, Text>> = {
  screenRecording: text('remoteDesktop.itemScreenRecording', 'Voir l’écran'),
  accessibility: text('remoteDesktop.itemAccessibility', 'Utiliser la souris et le clavier'),
};

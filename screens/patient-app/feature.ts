/*
 * Adds the patient's notes to the record as a block, and words the refusal of a document.
 * `useHasContent` is imported directly, so it can be asked before the block's own code is loaded.
 */
import { text } from '../data/text.ts';
import { recordBlocks } from '../record/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { useHasConsultationNotes } from './consultation-notes.ts';

export const patientApp = defineFeature({
  refusals: {
    patient_app_refused: text('patientApp.refused', 'L’application du patient n’a pas accepté ce document.'),
  },
  extensions: [
    recordBlocks.add({
      component: 'consultationNotes',
      label: text('patientApp.notes', 'Notes du patient'),
      useHasContent: useHasConsultationNotes,
      load: async () => (await import('./notes-block.tsx')).ConsultationNotesBlock,
    }),
  ],
});

import { text } from '../../data/text.ts';

/** The headings of the settings. */
export const hubGroups = {
  patients: text('pages.patientSearch', 'Patients'),
  record: text('hub.record', 'Dossier médical'),
  agenda: text('hub.agenda', 'Agenda'),
  billing: text('hub.billing', 'Facturation'),
  practice: text('pages.practice', 'Cabinet'),
  program: text('hub.program', 'Vuzo'),
  trial: text('miscPage.experimental', 'À l’essai'),
};

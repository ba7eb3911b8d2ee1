/*
 * Describes the three imports that add to an earlier one from Praxis. Each entry joins what a tab
 * shows with the `Completion` that limits the request, so the promise in the text and the values
 * beside it must be changed together.
 */
import { type Text, text } from '../../data/text.ts';
import type { Completion } from '../names.ts';

/**
 * `label` and `about` are always there; `title` is given only for the tab by physician, so a
 * reader of it needs the label as a fallback.
 */
interface CompletionTab {
  label: Text;
  /** Where the label is too short to say it. */
  title?: Text;
  about: Text;
  /**
   * The scopes are codes that `ownAnswerNames` puts into words.
   */
  completion: Completion;
}

/**
 * Listed by hand so that the record below must have exactly these tabs, and a caller can't ask for
 * another.
 */
export type CompletionKey = 'physician' | 'orphan' | 'crossInvoices';

/**
 * Shared by all three entries. `isOfOwners` is false only for the patients without a physician,
 * where there is no owner to choose.
 */
const source = 'praxis';

/** The tabs that complete an import from Praxis, in their order. */
export const completions: Readonly<Record<CompletionKey, CompletionTab>> = {
  physician: {
    label: text('praxisTools.physician', 'Consultations + ordonnances par médecin'),
    title: text('praxisImport.physicianTitle', 'Consultations, textes et fichiers par médecin'),
    about: text(
      'praxisImport.physicianAbout',
      'Ajoute aux dossiers d’ici les consultations, les textes, les ordonnances et les fichiers des médecins choisis, aussi chez les patients de leurs collègues. À faire après l’import complet d’un autre médecin : rien n’est supprimé, ce qui est déjà là est passé, et les patients qui manquent sont créés sans données permanentes, qui sont chez leur propre médecin.',
    ),
    completion: { source, scope: 'written', withInvoices: false, isOfOwners: true },
  },
  orphan: {
    label: text('praxisTools.orphan', 'Patients sans médecin'),
    about: text(
      'praxisImport.orphanAbout',
      'Importe les patients qui n’ont pas de médecin dans Praxis : la fiche, les données permanentes et tout ce que n’importe qui a écrit pour eux. Ils viennent chez le médecin qui est ouvert maintenant. Rien n’est supprimé, et ce qui est déjà là est passé.',
    ),
    completion: { source, scope: 'withoutPhysician', withInvoices: false, isOfOwners: false },
  },
  crossInvoices: {
    label: text('praxisTools.crossInvoices', 'Factures — patients d’autres médecins'),
    about: text(
      'praxisImport.invoicesAbout',
      'Importe les factures que les médecins choisis ont faites pour les patients de leurs collègues. Un patient qui manque est créé avec sa fiche seule. Rien n’est supprimé ni remplacé, et les factures déjà là sont passées.',
    ),
    completion: { source, scope: 'colleaguesInvoices', withInvoices: true, isOfOwners: true },
  },
};

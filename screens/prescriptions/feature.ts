/*
 * Registers the prescription screens with the shell: settings pages, messages for refusals,
 * composer tabs, actions and rows of the history, and panels of the record. Screens and actions
 * are imported inside `load` and `run`, so that registering them doesn't load their code; only the
 * editors and the list of drugs are also queued to be read ahead. Entries refer to one another by
 * string keys, such as an action and the form it opens, and such keys have to change together.
 */
import {
  IconAlignLeft,
  IconCalendarDue,
  IconCategory,
  IconEraser,
  IconFileText,
  IconFilterSearch,
  IconPill,
  IconRepeat,
  IconShieldCheck,
  IconTemplate,
  IconTextPlus,
} from '@tabler/icons-react';
import { cachedForGood, fetchAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { documentScreens } from '../documents/kinds.ts';
import { textsWithoutCard } from '../patients/extension-points.ts';
import {
  type ActionHost,
  chronicListChecks,
  chronicMedicationEditors,
  historyActions,
  historyKinds,
  recordBlocks,
  recordForms,
} from '../record/extension-points.ts';
import { demoSteps, readsAhead } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { isTypedComplete, withTypedAdded } from './composer/selection.ts';
import { composerTabs, documentExpirationTypes } from './extension-points.ts';
import { MEDICATIONS, TEXTS } from './history/categories.ts';

/**
 * Spread into the three settings pages. The blank forms repeat the place and the group instead,
 * because that page doesn't ask for `settings.access`.
 */
const listed = { under: '/misc', group: hubGroups.record, needs: 'settings.access' } as const;
/**
 * Used by both the history action and the history category, so the two read the same.
 */
const medications = text('historyColumn.medications', 'Médicaments');
const templates = text('templates.title', 'Modèles d’ordonnance');
/**
 * Both tabs added below spread this, so they share one dialog and one button label. What differs,
 * such as when a tab is filled, stays with the tab.
 */
const printing = {
  printLabel: text('commonButtons.print', 'Imprimer'),
  printDialog: { load: async () => (await import('./print/composer-print.tsx')).ComposerPrintDialog },
};
/**
 * The name of an export of `actions.tsx` is both the key and the function to call:
 * `action('clearInputs')` gives that key, and a `run` that calls `clearInputs(host)`. The `typeof
 * import` is a type only and loads nothing, but a renamed export fails the type check here.
 */
const action = (key: keyof typeof import('./composer/actions.tsx')) => ({
  key,
  // The first run waits for the module; later ones get it from the module cache.
  run: async (host: ActionHost) => (await import('./composer/actions.tsx'))[key](host),
});

export const prescriptions = defineFeature({
  pages: [
    {
      ...listed,
      path: '/settings/patient-layout/template-categories',
      title: text('pages.templateCategories', 'Catégories de modèles'),
      about: text('about.templateCategories', 'Ranger les modèles d’ordonnance'),
      icon: IconCategory,
      order: 87,
      // Picks the component out of the module, since `load` has to give the component and not the
      // module around it.
      load: async () => (await import('./settings/categories-page.tsx')).TemplateCategoriesPage,
    },
    {
      ...listed,
      path: '/settings/patient-layout/search-settings',
      title: text('pages.searchSettings', 'Recherche'),
      about: text('about.searchSettings', 'La tolérance aux fautes de frappe dans les ordonnances'),
      icon: IconFilterSearch,
      order: 88,
      load: async () => (await import('./settings/search-page.tsx')).SearchSettingsPage,
    },
    {
      ...listed,
      path: '/settings/patient-layout/expiration',
      title: text('pages.expiration', 'Validité des ordonnances'),
      about: text('about.expiration', 'La date d’expiration proposée'),
      icon: IconCalendarDue,
      order: 89,
      load: async () => (await import('./settings/expiry-page.tsx')).ExpirySettingsPage,
    },
    {
      under: '/misc',
      group: hubGroups.record,
      path: '/misc/blank-forms',
      title: text('miscPage.blankForms', 'Formulaires vierges'),
      about: text('about.blankForms', 'Ordonnances à remplir à la main, commande de vaccins'),
      icon: IconFileText,
      order: 90,
      load: async () => (await import('./blank-forms/blank-forms-page.tsx')).BlankFormsPage,
    },
  ],
  refusals: {
    prescription_issued: text(
      'prescriptions.issued',
      'Cette ordonnance vient d’être enregistrée sur un autre poste. Vous la trouverez dans l’historique.',
    ),
    prescription_missing: text('prescriptions.missing', 'Ce document a été supprimé entre-temps.'),
    prescription_template_missing: text('templates.missing', 'Ce modèle n’existe plus.'),
  },
  extensions: [
    demoSteps.add({ step: 'prescriptions', label: text('demo.prescriptions', 'Leurs ordonnances') }),
    ...documentScreens
      .filter(({ expires }) => expires)
      .map(({ displayKey, label }) => documentExpirationTypes.add({ key: displayKey, label })),
    documentExpirationTypes.add({
      key: 'ordonnanceMedicale',
      label: text('documentExpirationDefaults.types.ordonnanceMedicale', 'Ordonnance médicale'),
    }),
    textsWithoutCard.add({
      // The composer can still hold drafts when the patient's card is gone, and this shows them as
      // text to copy.
      load: async () => (await import('./composer/without-card.tsx')).PrescriptionWithoutCard,
    }),
    recordBlocks.add({
      component: 'historyComposer',
      label: text('composer.prescription', 'Ordonnance'),
      load: async () => (await import('./composer/composer-block.tsx')).ComposerBlock,
    }),
    composerTabs.add({
      ...printing,
      key: 'text',
      // Blank lines don't count: a text of ' ' and '' leaves the tab unfilled.
      isFilled: ({ textLines }) => textLines.some(({ line_text }) => line_text.trim()),
      editor: { load: async () => (await import('./composer/editors.tsx')).TextComposer },
    }),
    composerTabs.add({
      ...printing,
      key: 'medications',
      // A medicine counts by its name. A block with instructions but a blank `line1` doesn't fill
      // the tab.
      isFilled: ({ blocks }) => blocks.some(({ line1 }) => line1?.trim()),
      // A typed 'Dafalgan' with '1 par jour' loses its `tmp` mark and becomes an ordinary line, so
      // the next one goes after it. With an `esanteId` but no instructions it isn't complete: the
      // empty object changes nothing, and the line stays open for typing.
      finish: ({ blocks }) => (blocks.some(isTypedComplete) ? { blocks: withTypedAdded(blocks) } : {}),
      editor: { load: async () => (await import('./composer/editors.tsx')).MedicationComposer },
    }),
    historyActions.add({ key: 'text', label: text('composer.text', 'Texte'), icon: IconAlignLeft }),
    historyActions.add({ key: 'medications', label: medications, icon: IconPill }),
    historyActions.add({
      ...action('clearInputs'),
      label: text('composer.clearInputs', 'Effacer la saisie'),
      icon: IconEraser,
    }),
    historyActions.add({
      key: 'toggleTemplates',
      label: templates,
      icon: IconTemplate,
      opens: { form: 'toggleTemplates', isToggle: true },
    }),
    historyActions.add({
      ...action('addPrescriptionTemplate'),
      label: text('templates.saveAs', 'Garder comme modèle'),
      icon: IconTextPlus,
      opens: { form: 'toggleTemplates' },
    }),
    historyActions.add({
      ...action('saveAsChronicTreatment'),
      label: text('historyRowMenu.saveAsChronic', 'Garder comme traitement chronique'),
      icon: IconRepeat,
    }),
    historyActions.add({
      ...action('vidalCheck'),
      label: text('vidalCheck.button', 'Vérifier avec VIDAL'),
      icon: IconShieldCheck,
    }),
    recordForms.add({
      displayKey: 'toggleTemplates',
      label: templates,
      isAlwaysPanel: true,
      isTool: true,
      // Two history actions open this panel through `opens`, by the same string as its
      // `displayKey`.
      load: async () => (await import('./templates/templates-panel.tsx')).PrescriptionTemplatesBlock,
    }),
    historyKinds.add({
      categories: [{ key: MEDICATIONS, label: medications }],
      load: async () => (await import('./history/rows.tsx')).medicationRows,
    }),
    historyKinds.add({
      categories: [{ key: TEXTS, label: text('historyColumn.medicalPrescription', 'Ordonnances en texte') }],
      // This category is keyed 'OrdonnanceMedicale', while the expiry type above is
      // 'ordonnanceMedicale' with a small first letter. They are separate keys, so one can't stand
      // in for the other.
      load: async () => (await import('./history/rows.tsx')).textRows,
    }),
    readsAhead.add(() => import('./composer/editors.tsx')),
    readsAhead.add((doctor) => fetchAnswer('get-drugs', {}, doctor, cachedForGood)),
    chronicMedicationEditors.add({
      // The dialog that edits stored medicines uses this same component, so a change to its props
      // concerns both places.
      load: async () => (await import('./lines/checked-lines.tsx')).CheckedLines,
    }),
    chronicListChecks.add({
      load: async () => (await import('./composer/chronic-list-check.tsx')).ChronicListCheck,
    }),
  ],
});

/*
 * Registers two settings pages and, for each kind of document, a record form with the history
 * actions that open it. Forms, actions and history categories are all derived from
 * documentScreens, so one entry there feeds all three. The code behind them is imported
 * dynamically, when a load function is called.
 */
import { IconFileInfo, IconStar } from '@tabler/icons-react';
import { type DocumentKind, typesOf } from '#shared/documents/kinds/kinds.ts';
import { verbatim } from '#shared/screen-text.ts';
import { text } from '../data/text.ts';
import { useIsPhysician } from '../doctors/is-physician.ts';
import { type HistoryAction, historyActions, historyKinds, recordForms } from '../record/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { documentScreens, screenOf } from './kinds.ts';

export const documents = defineFeature({
  pages: [
    {
      path: '/settings/patient-layout/work-leave-certificate',
      title: text('pages.workLeaveCertificate', 'Diagnostics favoris'),
      about: text('about.workLeaveCertificate', 'Les codes proposés d’abord dans un certificat d’incapacité'),
      icon: IconStar,
      under: '/misc',
      group: hubGroups.record,
      needs: 'settings.access',
      order: 86,
      useIsListed: useIsPhysician,
      load: async () => (await import('./diagnosis/favourites-page.tsx')).WorkLeaveCertificateSettingsPage,
    },
    {
      path: '/settings/form-sources',
      title: text('pages.formSources', 'Sources des formulaires'),
      about: text('about.formSources', 'D’où vient chaque formulaire imprimé'),
      icon: IconFileInfo,
      under: '/misc',
      group: hubGroups.record,
      order: 91,
      load: async () => (await import('./sources/form-sources-page.tsx')).FormSourcesPage,
    },
  ],
  extensions: [
    demoSteps.add({ step: 'certificates', label: text('demo.certificates', 'Leurs certificats') }),
    ...documentScreens.flatMap(({ kind, displayKey, label, defaultWidth, defaultMode }) => [
      recordForms.add({
        displayKey,
        label,
        defaultWidth,
        defaultMode,
        dialogSize: 'sheet',
        // All kinds import the same module; the kind passed on here is what sets their forms
        // apart.
        load: async () => (await import('./form/document-form.tsx')).loadDocumentForm(kind),
      }),
      ...actionsOf(kind).map((action) => historyActions.add(action)),
    ]),
    historyKinds.add({
      categories: documentScreens.map(({ category, label }) => ({ key: category, label })),
      load: async () => (await import('./history-rows.tsx')).documentRows,
    }),
  ],
});

/**
 * Gives one action per type if the kind has both types and an action prefix: a prefix "x-" with
 * types a and b gives the keys "x-a" and "x-b". Otherwise a single action opens the form and
 * passes on the types, if there are any.
 */
function actionsOf(kind: DocumentKind): HistoryAction[] {
  // The displayKey is also what the form is registered under, so an action's form must keep this
  // value to find it.
  const { displayKey: form, label, icon, titleOf, actionPrefix } = screenOf[kind];
  // Stays undefined for a kind without types. A type without a title shows its own key.
  const types = typesOf(kind)?.keys.map((formType) => ({ formType, title: titleOf?.(formType) ?? formType }));
  if (!types || !actionPrefix) return [{ key: form, label, icon, opens: { form, types } }];
  return types.map(({ formType, title }) => ({
    key: actionPrefix + formType,
    label: verbatim(title),
    icon,
    opens: { form, formType },
  }));
}

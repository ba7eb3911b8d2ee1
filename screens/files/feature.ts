/*
 * Registers the document screens with the shell: the list of received documents, the settings
 * pages around it, and the parts added to the patient record, the account overlays and the demo.
 * Pages and record parts are given as load functions around a dynamic import, so their code is
 * fetched when load runs and not together with this module. The small hooks at the end feed the
 * rail entry of the first page. They share one permission check, which decides both whether the
 * entry shows and whether its count is asked for.
 */
import { IconDeviceMobile, IconInbox, IconSignature, IconTags } from '@tabler/icons-react';
import { labelCategory } from '#shared/files/labels.ts';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { historyKinds, historyTools, recordOverlays } from '../record/extension-points.ts';
import { usePermission } from '../shell/context.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { useExtensions } from '../shell/extensions.tsx';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { incomingReplacements } from './extension-points.ts';
import { useFileLabels } from './labels.ts';
import { fileRefusals } from './refusals.ts';

export const files = defineFeature({
  pages: [
    {
      path: '/notifications',
      title: text('notificationsPage.title', 'Documents reçus'),
      icon: IconInbox,
      rail: { label: text('rail.incoming', 'Documents'), useCount: useNewCount, useIsShown: useIsOnRail },
      needs: 'patients.profile',
      order: 60,
      // Resolves to the component and not to the module, because the named export is picked once
      // the import has finished.
      load: async () => (await import('./incoming/incoming-page.tsx')).IncomingDocumentsPage,
    },
    {
      path: '/practice/file-labels',
      title: text('miscPage.fileLabels', 'Types de documents'),
      about: text('about.fileLabels', 'Leurs noms, icônes et couleurs, pour tout le cabinet'),
      icon: IconTags,
      group: hubGroups.practice,
      under: '/practice',
      needs: 'settings.access',
      atStart: { hasData: true, isShared: true },
      order: 142,
      load: async () => (await import('./settings/labels-page.tsx')).FileLabelsPage,
    },
    {
      path: '/settings/document-signature',
      title: text('miscPage.documentSignature', 'Cachet & signature'),
      about: text('about.documentSignature', 'L’image qui signe vos documents et vos factures'),
      icon: IconSignature,
      group: hubGroups.practice,
      under: '/misc',
      needs: 'settings.access',
      order: 155,
      load: async () => (await import('./settings/signature-page.tsx')).DocumentSignaturePage,
    },
    {
      path: '/misc/mobile-app',
      title: text('miscPage.mobileApp', 'Application mobile'),
      icon: IconDeviceMobile,
      isHub: true,
      under: '/misc',
      needs: 'settings.access',
      order: 88,
      load: async () => (await import('../shell/pages/hub-page.tsx')).HubPage,
    },
    {
      path: '/settings/patient-mobile-documents',
      title: text('mobileAppPage.patientDocuments', 'Documents envoyés au patient'),
      about: text('about.patientDocuments', 'Ce que reçoit son application mobile'),
      icon: IconDeviceMobile,
      group: hubGroups.record,
      under: '/misc/mobile-app',
      needs: 'settings.access',
      load: async () => (await import('./settings/mobile-documents-page.tsx')).PatientMobileDocumentsPage,
    },
  ],
  refusals: fileRefusals,
  extensions: [
    demoSteps.add({ step: 'scans', label: text('demo.scans', 'Le courrier scanné') }),
    historyKinds.add({
      categories: [{ key: 'otherFiles', label: text('historyColumn.files', 'Fichiers') }],
      // Each label becomes a category of its own beside the fixed otherFiles. The key is built
      // from the id alone, so renaming a label changes the text shown but not the key.
      useOwnCategories: () =>
        useFileLabels().labels.map(({ id, name }) => ({ key: labelCategory(id), label: name })),
      load: async () => (await import('./record/file-rows.tsx')).fileRows,
    }),
    historyTools.add({ load: async () => (await import('./record/record-drop.tsx')).UploadButton }),
    recordOverlays.add({ load: async () => (await import('./record/record-drop.tsx')).RecordDrop }),
    accountOverlays.add({ load: async () => (await import('./stored/edited-copies.tsx')).EditedCopies }),
  ],
});

/**
 * The same permission as in the needs of /notifications. If one of them changes, the other has to
 * follow, or the rail and the page disagree.
 */
function useMayRead(): boolean {
  return usePermission('patients.profile');
}

/**
 * The map calls useIsOn for each replacement before the result is tested. A loop that stopped at
 * the first true would change the number of hooks between renders, which React forbids. One
 * replacement that is on hides the entry; with none registered, the permission alone decides.
 */
function useIsOnRail(): boolean {
  const isReplaced = useExtensions(incomingReplacements).map(({ useIsOn }) => useIsOn());
  return useMayRead() && !isReplaced.includes(true);
}

/**
 * Gives 0 as long as there is no answer, so the rail never has to handle undefined.
 */
function useNewCount(): number {
  return useAnswer('count-new-notifications', {}, { enabled: useMayRead() }).data ?? 0;
}

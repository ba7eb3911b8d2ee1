/*
 * Registers everything the imaging feature adds to the application: three settings pages, texts
 * for refusals, and entries in the extension points of other features. Pages and most extensions
 * are given as load functions with a dynamic import, so their code is fetched only when it is
 * asked for. What the shell needs beforehand, such as titles, icons, order and the alert count, is
 * declared directly.
 */
import { IconDental, IconReportSearch } from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { useIsPhysician } from '../doctors/is-physician.ts';
import { patientActions } from '../patients/extension-points.ts';
import { alerts } from '../settings/extension-points.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

export const imaging = defineFeature({
  pages: [
    {
      path: '/settings/external-scan',
      title: text('imaging.title', 'Images des appareils'),
      icon: IconDental,
      group: hubGroups.practice,
      about: text('about.externalScan', 'Recevoir les images des échographes et des appareils de radiologie'),
      under: '/misc',
      needs: 'settings.access',
      order: 165,
      // The import path and the export name must both match the page's module; the same holds for
      // the other load functions here.
      load: async () => (await import('./imaging-page.tsx')).ImagingPage,
    },
    {
      path: '/settings/imaging-link',
      title: text('miscPage.imagingLink', 'Logiciels dentaires (DBSWIN, Sidexis, VistaSoft, DS-Win)'),
      icon: IconDental,
      group: hubGroups.practice,
      about: text('about.imagingLink', 'Ouvrir le patient dans le logiciel dentaire de ce poste'),
      under: '/misc',
      needs: 'settings.access',
      order: 166,
      useIsListed: useIsPhysician,
      load: async () => (await import('./programs/imaging-link-page.tsx')).ImagingLinkSettingsPage,
    },
    {
      path: '/misc/xray-diagnostics',
      title: text('xrayDiagnostics.tileTitle', 'Diagnostic des capteurs'),
      icon: IconReportSearch,
      group: hubGroups.trial,
      about: text('about.xrayDiagnostics', 'Voir comment un capteur est relié à ce poste'),
      under: '/misc/experimental',
      needs: 'settings.access',
      order: 251,
      useIsListed: useIsPhysician,
      load: async () => (await import('./diagnostics-page.tsx')).XrayDiagnosticsPage,
    },
  ],
  refusals: {
    no_images: text('imaging.noImages', 'Cet envoi ne contient aucune image.'),
    tablet: text('imaging.tabletFailed', '{{message}}'),
  },
  extensions: [
    patientActions.add({ load: async () => (await import('./tablet-button.tsx')).TabletButton }),
    demoSteps.add({ step: 'imaging', label: text('demo.imaging', 'Une radiographie') }),
    accountOverlays.add({
      load: async () => (await import('./programs/patient-request.tsx')).PatientRequests,
    }),
    patientActions.add({
      load: async () => (await import('./programs/program-buttons.tsx')).ImagingProgramButtons,
    }),
    alerts.add({
      // Adds up the open matters behind the alert. This is a hook, so all three queries must run
      // on every call, without a condition around them. Answers not yet loaded count as 0. The
      // last query is a yes or no and adds at most 1: with 2 questions, 1 failed entry and a
      // failing watcher the sum is 4. Comparing with true matters, as Number(undefined) would turn
      // the whole sum into NaN.
      useCount: () =>
        (useAnswer('count-dicom-questions', {}).data ?? 0) +
        (useAnswer('count-failed-images', {}).data ?? 0) +
        Number(useAnswer('is-image-watcher-failing', {}).data === true),
      load: async () => (await import('./imaging-alert.tsx')).ImagingAlert,
    }),
  ],
});

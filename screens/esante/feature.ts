/*
 * Registers the eSanté screens with the shell in one `defineFeature` call: pages under /misc, the
 * refusals, and extensions for the settings alerts, the patient screens and the demo. Nothing is
 * drawn here. Pages and components are reached through `load` functions, which import their module
 * when called and pick out one named export, so renaming such an export means changing it here
 * too.
 */
import { IconFolderHeart, IconLogin2, IconReportMedical } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { patientActions, patientTabButtons } from '../patients/extension-points.ts';
import { alerts } from '../settings/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { refusals } from './refusals.ts';
import { useOverdueSummaries } from './summary/overdue.ts';

/**
 * Two pages need `patients.profile` because they deal with patient documents, while the automatic
 * sign-in needs `settings.access`.
 */
export const esante = defineFeature({
  pages: [
    {
      path: '/misc/dsp',
      title: text('dsp.pageTitle', 'Dossier de soins partagé'),
      icon: IconFolderHeart,
      group: hubGroups.record,
      about: text('about.dsp', 'Les documents du patient sur eSanté'),
      under: '/misc',
      needs: 'patients.profile',
      load: async () => (await import('./record/page.tsx')).DspToolPage,
    },
    {
      path: '/misc/adult-patient-summary',
      title: text('adultPatientSummary.pageTitle', 'Résumés patient adulte'),
      icon: IconReportMedical,
      group: hubGroups.record,
      about: text('about.adultPatientSummary', 'Les rédiger et les envoyer au dossier partagé'),
      under: '/misc',
      needs: 'patients.profile',
      load: async () => (await import('./summary/page.tsx')).AdultPatientSummariesPage,
    },
    {
      path: '/misc/esante-auto-login',
      title: text('esanteAutoLogin.tileTitle', 'Connexion eSanté automatique'),
      icon: IconLogin2,
      group: hubGroups.trial,
      about: text('about.esante', 'Vuzo s’identifie à votre place'),
      under: '/misc/experimental',
      needs: 'settings.access',
      order: 250,
      load: async () => (await import('./auto-login-page.tsx')).EsanteAutoLoginPage,
    },
  ],
  refusals,
  extensions: [
    alerts.add({
      order: 40,
      useCount: useOverdueSummaries,
      // The count comes from a hook imported at the top, while the section itself sits behind
      // `load`. The number of overdue summaries can thus be worked out before the section's own
      // module is fetched.
      load: async () => (await import('./summary/overdue-section.tsx')).OverdueSummariesSection,
    }),
    patientActions.add({ load: async () => (await import('./summary/patient-marks.tsx')).SummaryButton }),
    patientTabButtons.add({ load: async () => (await import('./summary/patient-marks.tsx')).SummaryMark }),
    demoSteps.add({ step: 'esante', label: text('demo.esante', 'Leurs résumés') }),
  ],
});

/*
 * Registers the two portals with the record and the shell: a form and a history action for each,
 * one overlay that looks after their windows, and a step of the demo. An action finds its form
 * only by the string they share, so `opens.form` has to equal the form's displayKey.
 */
import { IconHeartbeat, IconVaccine } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { historyActions, recordForms } from '../record/extension-points.ts';
import { accountOverlays, demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { portals as labels } from './portals.ts';

export const portals = defineFeature({
  extensions: [
    demoSteps.add({ step: 'portals', label: text('demo.portals', 'Leur connexion à eSanté') }),
    accountOverlays.add({ load: async () => (await import('./portal-windows.tsx')).PortalWindows }),
    recordForms.add({
      displayKey: 'dsp',
      label: labels.dsp,
      isAlwaysPanel: true,
      isTool: true,
      // Imported when the form is first loaded; the other form names the same module, which is
      // evaluated only once.
      load: async () => (await import('./portal-view.tsx')).DspPortalView,
    }),
    recordForms.add({
      displayKey: 'cve',
      label: labels.cve,
      isAlwaysPanel: true,
      isTool: true,
      defaultWidth: 420,
      load: async () => (await import('./portal-view.tsx')).CvePortalView,
    }),
    historyActions.add({
      key: 'dsp',
      label: labels.dsp,
      icon: IconHeartbeat,
      opens: { form: 'dsp', isToggle: true },
    }),
    historyActions.add({
      key: 'cve',
      label: labels.cve,
      icon: IconVaccine,
      opens: { form: 'cve', isToggle: true },
    }),
  ],
});

/*
 * Registers the laboratory pages, the texts for two refusals, a demo step and an alert with the
 * application. Pages and alert are imported only when their `load` is called, so their code stays
 * out of the initial bundle.
 */
import { IconTestPipe } from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { alerts } from '../settings/extension-points.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * Shared by both paths, so they carry the same name.
 */
const title = text('miscPage.regibox', 'Résultats de laboratoire');

export const labs = defineFeature({
  pages: [
    {
      path: '/practice/regibox',
      title,
      icon: IconTestPipe,
      group: hubGroups.practice,
      about: text('about.regibox', 'Récupérer les résultats que Regibox dépose'),
      under: '/practice',
      atStart: { hasData: true, isShared: true },
      order: 160,
      // The module exports its pages by name, so `load` has to pick one.
      load: async () => (await import('./regibox-page.tsx')).RegiboxSettingsPage,
    },
    {
      path: '/settings/regibox',
      title,
      load: async () => (await import('./regibox-page.tsx')).RegiboxRedirect,
    },
  ],
  refusals: {
    no_delivery: text('regiboxPage.noDelivery', 'Cet envoi ne contient aucun fichier.'),
    type_rule_invalid: text('regiboxPage.typeRules.invalid', 'Cette règle ou son type n’existe plus.'),
  },
  extensions: [
    demoSteps.add({ step: 'labs', label: text('demo.labs', 'Leurs résultats de laboratoire') }),
    alerts.add({
      // Gives 1 while collection is failing and 0 otherwise. An answer still loading is undefined
      // and counts as 0, so no alert flashes up early.
      useCount: () => Number(useAnswer('is-regibox-failing', {}).data === true),
      load: async () => (await import('./collection-alert.tsx')).CollectionAlert,
    }),
  ],
});

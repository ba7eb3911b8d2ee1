/*
 * Registers the demo with the application shell: a page for an existing demo, a page that creates
 * one, the refusal messages and a badge for the header. The conditions on the installation decide
 * which page is offered, and the components load on demand through dynamic imports.
 */
import { IconBulb } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { headerItems } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { refusals } from './refusals.ts';

export const demo = defineFeature({
  pages: [
    {
      path: '/demo',
      title: text('pages.demo', 'Cabinet de démonstration'),
      icon: IconBulb,
      group: hubGroups.practice,
      about: text('about.demo', 'Ses mots de passe, et comment le quitter'),
      under: '/misc',
      // The page has passwords to show just in a demo installation.
      shownTo: ({ isDemo }) => isDemo,
      atStart: { offer: text('pages.demoHelp', 'Ses mots de passe, et comment le supprimer.') },
      order: 200,
      // The import runs when the page is loaded, which keeps its code out of this module.
      load: async () => (await import('./demo-page.tsx')).DemoPage,
    },
    {
      path: '/demo/new',
      title: text('pages.demo', 'Cabinet de démonstration'),
      // A client installation isn't offered the creation of a demo.
      shownTo: ({ isClient }) => !isClient,
      atStart: {
        offer: text('pages.demoOffer', 'Des patients et des factures inventés, pour essayer Vuzo.'),
        onlyWithoutDoctor: true,
        isAlone: true,
      },
      order: 210,
      load: async () => (await import('./new-demo-page.tsx')).NewDemoPage,
    },
  ],
  refusals,
  extensions: [headerItems.add({ load: async () => (await import('./demo-badge.tsx')).DemoBadge })],
});

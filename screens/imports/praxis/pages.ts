import { text } from '../../data/text.ts';

/** What belongs beside the import from Praxis. */
export const praxisPages = [
  {
    path: '/misc/praxis-tools',
    title: text('praxisTools.title', 'Outils Praxis'),
    under: '/misc/import',
    needs: 'settings.access' as const,
    load: async () => (await import('./tools-page.tsx')).PraxisToolsPage,
  },
];

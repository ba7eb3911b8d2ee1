/*
 * Declares the Gestomed tools page, whose module is fetched only once load is called.
 */
import { text } from '../../data/text.ts';

export const tablePages = [
  {
    path: '/misc/gestomed-tools',
    title: text('gestomedTools.title', 'Outils Gestomed'),
    under: '/misc/import',
    needs: 'settings.access' as const,
    load: async () => (await import('./gestomed-tools-page.tsx')).GestomedToolsPage,
  },
];

/*
 * Declares the two Gecamed pages with their paths, titles and required right, and the French
 * sentences for two refusals. A page's code is fetched by its load function when it is called.
 */
import { text } from '../../data/text.ts';

/** The tools beside the import from Gecamed. */
export const gecamedPages = [
  {
    path: '/misc/gecamed-tools',
    title: text('gecamedTools.title', 'Outils Gecamed'),
    under: '/misc/import',
    needs: 'settings.access' as const,
    load: async () => (await import('./tools-page.tsx')).GecamedToolsPage,
  },
  // For support: no menu leads here.
  {
    path: '/settings/hidden',
    title: text('postgresTest.title', 'Test PostgreSQL'),
    under: '/misc/import',
    needs: 'settings.access' as const,
    load: async () => (await import('./postgres-page.tsx')).PostgresTestPage,
  },
];

/**
 * The keys are the codes to be matched, so they must stay exactly as written, even the one that is
 * a sentence.
 */
export const gecamedRefusals = {
  'No data found in CSV file': text(
    'gecamedTools.noTemplates',
    'Ce fichier ne contient aucun modèle. Rien n’a été ajouté.',
  ),
  no_gecamed_dump: text(
    'gecamedTools.noDump',
    'Chargez d’abord la base de données de Gecamed sur la page d’import.',
  ),
};

/*
 * Builds the page entries for the lists: one for each kind, all with the same component, and one
 * for the review.
 */
import { text } from '../../data/text.ts';
import { listKinds, reviewPath } from './kinds.ts';

/**
 * Imported on demand, so the page's code only loads once it's needed.
 */
const load = async () => (await import('./source-page.tsx')).ListSourcePage;
const page = { under: '/misc/import', needs: 'settings.access' as const };

export const listPages = [
  ...Object.values(listKinds).map(({ path, title }) => ({ ...page, path, title, load })),
  {
    ...page,
    path: reviewPath,
    title: text('patientsImportPreview.title', 'Vérifier la liste de patients'),
    load: async () => (await import('./review-page.tsx')).ListReviewPage,
  },
];

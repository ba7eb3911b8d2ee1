/*
 * Declares the settings pages for codes and indexes as plain data: an address, texts to translate
 * later, and a function that loads the component. `useIsListed` holds the hook itself, not its
 * result, because the array is built when the module loads, outside any component.
 */
import { text } from '../../data/text.ts';
import { useHasDirectPayment } from '../entry/payment/has-direct-payment.ts';

/**
 * The menu page looks its links up by this address, so it must match the one under which the pages
 * are grouped.
 */
export const CODES_MENU = '/settings/cns-codes-indexes';

/** The pages behind the menu of codes and indexes. Whoever bills through HealthNet writes no invoice from templates. */
export const codePages = [
  {
    path: '/settings/cns-codes',
    title: text('cnsCodesIndexesPage.codes', 'Codes du cabinet'),
    about: text('cnsCodesIndexesPage.aboutCodes', 'Vos propres actes, avec leur prix'),
    // The import runs only when `load` is called, which keeps the page's code out of the first
    // download. The component is picked by name, as the module has no default export.
    load: async () => (await import('./own-codes-page.tsx')).CnsCodesPage,
  },
  {
    path: '/settings/cns-indexes',
    title: text('cnsCodesIndexesPage.indexes', 'Indices CNS'),
    about: text('cnsCodesIndexesPage.aboutIndexes', 'La valeur de la lettre-clé, et depuis quand'),
    load: async () => (await import('./indexes-page.tsx')).CnsIndexesPage,
  },
  {
    path: '/settings/cns-templates',
    title: text('cnsCodesIndexesPage.templates', 'Modèles d’actes'),
    about: text(
      'cnsCodesIndexesPage.aboutTemplates',
      'Des actes facturés ensemble, contrôlés d’après le Livre bleu',
    ),
    useIsListed: useHasDirectPayment,
    load: async () => (await import('./templates-page.tsx')).CnsTemplatesPage,
  },
  {
    path: '/settings/cns-other-settings',
    title: text('cnsOtherSettingsPage.title', 'Autres réglages CNS'),
    about: text('cnsCodesIndexesPage.aboutOthers', 'La majoration pour les assurés RCAM'),
    useIsListed: useHasDirectPayment,
    load: async () => (await import('./other-settings-page.tsx')).CnsOtherSettingsPage,
  },
];

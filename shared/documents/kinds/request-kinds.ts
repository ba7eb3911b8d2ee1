/*
 * Maps each kind of request to functions that load its page and its form on demand. The layout and
 * the titles are imported at once, while the modules behind `page` and `form` are requested only
 * when those functions are called. Kinds that come in several types also name the column that
 * holds the type, the form field for it and the keys that exist.
 */
import { layout as demandes } from './demandes/layout.ts';
import { protocolTitles } from './demandesProtocolesCns/titles.ts';
import { paiTitles } from './pai/titles.ts';

/** The rows of `documentKinds` whose pages are drawn from their field lists. */
export const requestKinds = {
  demandes: {
    layout: demandes,
    // The path is written out as a literal so that the type checker and a bundler can follow it. A
    // path put together from the kind would lose the module's type.
    page: () => import('./demandes/page.ts'),
    form: () => import('./demandes/form.ts'),
  },
  demandesAnapathGeneral: {
    page: () => import('./demandesAnapathGeneral/page.ts'),
    form: () => import('./demandesAnapathGeneral/form.ts'),
  },
  demandesCytoGyneco: {
    page: () => import('./demandesCytoGyneco/page.ts'),
    form: () => import('./demandesCytoGyneco/form.ts'),
  },
  demandesGenetique: {
    page: () => import('./demandesGenetique/page.ts'),
    form: () => import('./demandesGenetique/form.ts'),
  },
  demandesRitalinInitiale: {
    page: () => import('./demandesRitalinInitiale/page.ts'),
    form: () => import('./demandesRitalinInitiale/form.ts'),
  },
  demandesProtocolesCns: {
    types: { column: 'protocole', field: 'protocole', keys: Object.keys(protocolTitles) },
    page: () => import('./demandesProtocolesCns/page.ts'),
    form: () => import('./demandesProtocolesCns/form.ts'),
  },
  demandesAssuranceDependance: {
    page: () => import('./demandesAssuranceDependance/page.ts'),
    form: () => import('./demandesAssuranceDependance/form.ts'),
  },
  demandesAdapto: {
    page: () => import('./demandesAdapto/page.ts'),
    form: () => import('./demandesAdapto/form.ts'),
  },
  demandesCarteStationnement: {
    page: () => import('./demandesCarteStationnement/page.ts'),
    form: () => import('./demandesCarteStationnement/form.ts'),
  },
  demandesRepriseProgressive: {
    page: () => import('./demandesRepriseProgressive/page.ts'),
    form: () => import('./demandesRepriseProgressive/form.ts'),
  },
  declarationsSoinsPalliatifs: {
    page: () => import('./declarationsSoinsPalliatifs/page.ts'),
    form: () => import('./declarationsSoinsPalliatifs/form.ts'),
  },
  pai: {
    types: { column: 'form_type', field: 'formType', keys: Object.keys(paiTitles) },
    // Column and field differ for this kind: a body with `formType: 'general'` becomes a row with
    // `form_type: 'general'`, and the page chooses its form by that column.
    page: () => import('./pai/page.ts'),
    form: () => import('./pai/form.ts'),
  },
} as const;

/*
 * Registers the document kinds and says, for each, how it is stored, printed and edited. Layouts
 * are imported up front, while the page and form modules load only when their function is called.
 * The kind names that the rest of the program may use are taken from the keys of this table. The
 * helpers at the end answer whether a string is such a kind and, for a kind with several forms,
 * which form a given row uses.
 */
import type { RecordDocumentKind } from '../../records/kinds.ts';
import type { FormDef } from '../forms/form-def.ts';
import type { Layout } from '../pages/columns.ts';
import type { Page } from '../pages/context.ts';
import { actsLayout, psychotherapyLayout, reportLayout } from './acts/layouts.ts';
import type { ActKind } from './acts/members.ts';
import { layout as aidesVisuelles } from './aidesVisuelles/layout.ts';
import { layout as certArmee } from './certArmee/layout.ts';
import { layout as certDriving } from './certDriving/layout.ts';
import { layout as certFamiliales } from './certFamiliales/layout.ts';
import { layout as certForeigner } from './certForeigner/layout.ts';
import { layout as certMaternite } from './certMaternite/layout.ts';
import { layout as certPresence } from './certPresence/layout.ts';
import { layout as certScolaire } from './certScolaire/layout.ts';
import { layout as certTravail } from './certTravail/layout.ts';
import { layout as compression } from './compression/layout.ts';
import { layout as imagerie } from './imagerie/layout.ts';
import { layout as kine } from './kine/layout.ts';
import { requestKinds } from './request-kinds.ts';

/**
 * The act kinds share one page module and one form module, which build the right variant from the
 * kind's name. The results have the same shape as the modules that other kinds import directly, so
 * callers needn't tell them apart.
 */
const ofActs = (kind: ActKind) => ({
  // The module itself is loaded once and then cached by the runtime, but `pageOf` runs again at
  // each call.
  page: async () => (await import('./acts/page.ts')).pageOf(kind),
  form: async () => (await import('./acts/form.ts')).formOf(kind),
});

/** The kinds that can be written and printed. A kind without a `layout` stores its form as JSON. */
export const documentKinds = {
  imagerie: {
    layout: imagerie,
    // The whole module serves as the page, so its exports must keep the names that `Page` expects.
    // The import stays inside a function: at the top of the file it would load the page along with
    // this table.
    page: () => import('./imagerie/page.ts'),
    form: () => import('./imagerie/form.ts'),
  },
  kine: { layout: kine, page: () => import('./kine/page.ts'), form: () => import('./kine/form.ts') },
  compression: {
    layout: compression,
    page: () => import('./compression/page.ts'),
    form: () => import('./compression/form.ts'),
  },
  aidesVisuelles: {
    layout: aidesVisuelles,
    page: () => import('./aidesVisuelles/page.ts'),
    form: () => import('./aidesVisuelles/form.ts'),
  },
  sageFemme: { layout: actsLayout('sageFemmeId'), ...ofActs('sageFemme') },
  psycho: { layout: actsLayout('psychomotriciteId'), ...ofActs('psycho') },
  ortho: { layout: actsLayout('orthoponieId'), ...ofActs('ortho') },
  dietetique: { layout: actsLayout('dietetiqueId'), ...ofActs('dietetique') },
  psychotherapie: { layout: psychotherapyLayout, ...ofActs('psychotherapie') },
  soinsInfirmiers: { layout: actsLayout('soinsInfirmiersId'), ...ofActs('soinsInfirmiers') },
  rapportR1: { layout: reportLayout, ...ofActs('rapportR1') },
  demandesTransfertEtranger: {
    // With no `layout`, this kind's form is stored as JSON, as are `certCureMondorf` and
    // `certSchengen` below.
    page: () => import('./demandesTransfertEtranger/page.ts'),
    form: () => import('./demandesTransfertEtranger/form.ts'),
  },
  certTravail: {
    layout: certTravail,
    page: () => import('./certTravail/page.ts'),
    form: () => import('./certTravail/form.ts'),
  },
  certFamiliales: {
    layout: certFamiliales,
    page: () => import('./certFamiliales/page.ts'),
    form: () => import('./certFamiliales/form.ts'),
  },
  certMaternite: {
    layout: certMaternite,
    page: () => import('./certMaternite/page.ts'),
    form: () => import('./certMaternite/form.ts'),
  },
  certPresence: {
    layout: certPresence,
    page: () => import('./certPresence/page.ts'),
    form: () => import('./certPresence/form.ts'),
  },
  certScolaire: {
    layout: certScolaire,
    page: () => import('./certScolaire/page.ts'),
    form: () => import('./certScolaire/form.ts'),
  },
  certDriving: {
    layout: certDriving,
    page: () => import('./certDriving/page.ts'),
    form: () => import('./certDriving/form.ts'),
  },
  certForeigner: {
    layout: certForeigner,
    page: () => import('./certForeigner/page.ts'),
    form: () => import('./certForeigner/form.ts'),
  },
  certArmee: {
    layout: certArmee,
    page: () => import('./certArmee/page.ts'),
    form: () => import('./certArmee/form.ts'),
  },
  certCureMondorf: {
    page: () => import('./certCureMondorf/page.ts'),
    form: () => import('./certCureMondorf/form.ts'),
  },
  certSchengen: {
    page: () => import('./certSchengen/page.ts'),
    form: () => import('./certSchengen/form.ts'),
  },
  ...requestKinds,
} as const satisfies {
  /**
   * The `?` lets a record kind be left out of the table, while a misspelt key written above is a
   * type error. `satisfies` checks the entries without widening them, so `DocumentKind` contains
   * just the kinds that are present.
   */
  [Kind in RecordDocumentKind]?: {
    layout?: Layout;
    types?: DocumentTypes;
    /**
     * Each page takes its own type of row. `never` fits them all, which lets them share one table,
     * but a caller has to cast the row it passes.
     */
    page: () => Promise<Page<never>>;
    form: () => Promise<{ form: FormDef }>;
  };
};

/**
 * Grows with the table: a new entry above becomes a valid kind without a second list to maintain.
 */
export type DocumentKind = keyof typeof documentKinds;

/**
 * Looks at own keys only, so inherited names such as 'constructor' are refused, which the `in`
 * operator would accept.
 */
export const isDocumentKind = (kind: string): kind is DocumentKind => Object.hasOwn(documentKinds, kind);

/** Where a kind with several forms stores which one a document is, and the field of the body that says it. */
interface DocumentTypes {
  /**
   * The same choice has a name in the row and one in the body. The types don't tie the two
   * together, so 'form_type' must be paired with 'formType' by hand.
   */
  column: 'protocole' | 'form_type';
  field: 'protocole' | 'formType';
  keys: readonly string[];
}

/**
 * The cast is needed because entries without `types` lack the property in their exact type. For
 * those the result is undefined.
 */
export const typesOf = (kind: DocumentKind) => (documentKinds[kind] as { types?: DocumentTypes }).types;

/** Returns undefined for a kind with one form. */
export function typeOf(kind: DocumentKind, row: object): string | undefined {
  const types = typesOf(kind);
  // A null or absent column gives '', so '' means that no form was recorded, while undefined means
  // that the kind has no forms to choose from.
  return types && String((row as Record<string, unknown>)[types.column] ?? '');
}

import type { RecordDocumentKind } from '../../records/kinds.ts';
import type { Layout } from '../records/columns.ts';
import type { Page } from '../records/context.ts';
import { layout as certArmee } from './certArmee/layout.ts';
import { layout as certDriving } from './certDriving/layout.ts';
import { layout as certFamiliales } from './certFamiliales/layout.ts';
import { layout as certForeigner } from './certForeigner/layout.ts';
import { layout as certMaternite } from './certMaternite/layout.ts';
import { layout as certPresence } from './certPresence/layout.ts';
import { layout as certScolaire } from './certScolaire/layout.ts';
import { layout as certTravail } from './certTravail/layout.ts';

/** The kinds that can be written and printed. A kind without a `layout` stores its form as JSON. */
export const documentKinds = {
  certTravail: { layout: certTravail, page: () => import('./certTravail/page.ts') },
  certFamiliales: { layout: certFamiliales, page: () => import('./certFamiliales/page.ts') },
  certMaternite: { layout: certMaternite, page: () => import('./certMaternite/page.ts') },
  certPresence: { layout: certPresence, page: () => import('./certPresence/page.ts') },
  certScolaire: { layout: certScolaire, page: () => import('./certScolaire/page.ts') },
  certDriving: { layout: certDriving, page: () => import('./certDriving/page.ts') },
  certForeigner: { layout: certForeigner, page: () => import('./certForeigner/page.ts') },
  certArmee: { layout: certArmee, page: () => import('./certArmee/page.ts') },
  certCureMondorf: { page: () => import('./certCureMondorf/page.ts') },
  certSchengen: { page: () => import('./certSchengen/page.ts') },
} as const satisfies {
  [Kind in RecordDocumentKind]?: { layout?: Layout; page: () => Promise<Page<never>> };
};

export type DocumentKind = keyof typeof documentKinds;

export const isDocumentKind = (kind: string): kind is DocumentKind => Object.hasOwn(documentKinds, kind);

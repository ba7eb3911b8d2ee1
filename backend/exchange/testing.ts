/*
 * Gives tests the exchange catalogue of a database, read with what the features' own extensions
 * add to the exchange tables, so that no application has to be started for it.
 */
import { valuesOf } from '#shared/extension-point.ts';
import type { Database } from '../core/database.ts';
import type { Feature } from '../core/feature.ts';
import { exchangeTables } from '../db/exchange-tables.ts';
import { features } from '../features.ts';
import { type ExchangeCatalog, readCatalog } from './catalogue.ts';

/** What the manifests declare, without an application. */
export const declaredInManifests = valuesOf(
  exchangeTables,
  (features as readonly Feature[]).flatMap(({ extensions = [] }) => extensions),
);

export const testCatalog = (db: Database): ExchangeCatalog => readCatalog(db, declaredInManifests);

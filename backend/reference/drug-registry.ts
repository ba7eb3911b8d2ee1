import type { Database, DoctorData } from '../core/database.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import type { Product } from './files/drug-file.ts';
import { loadedListOf, readLoadedList } from './loaded-lists.ts';
import { sampleProducts } from './samples.ts';

const COPIED_LIST = 'drugRegistryList';

/** Copies the list of medicines in use into a doctor's registries, unless they hold it already. */
export function ensureDrugRegistry({ db, doctor }: DoctorData): void {
  const loaded = loadedListOf('drugs');
  const copied = readSetting(db, COPIED_LIST);
  // The sample never replaces products, such as those of a database that was restored on another computer.
  if (loaded ? copied === loaded.id : db.get`SELECT 1 FROM medications_esante_registry`) return;
  db.transaction(() => {
    storeProducts(db, loaded ? JSON.parse(readLoadedList('drugs').toString()) : sampleProducts);
    if (loaded) writeSetting(db, doctor, COPIED_LIST, loaded.id);
  });
}

/** Products that have left the list are only marked: old prescriptions still name them. */
function storeProducts(db: Database, products: readonly Product[]): void {
  const rows = db.all<{ key: string }>`
    SELECT esante_id || ' ' || coalesce(cns_id, '') AS key FROM medications WHERE esante_id IS NOT NULL`;
  const known = new Set(rows.map(({ key }) => key));
  db.run`UPDATE medications_esante_registry SET is_removed = 1`;
  for (const { esanteId, name, vmpId, substance, form, route, pack } of products) {
    db.run`INSERT OR REPLACE INTO medications_esante_registry (id, name, vmp_id) VALUES (${esanteId}, ${name}, ${vmpId})`;
    if (vmpId)
      db.run`INSERT OR REPLACE INTO medications_vmp_registry (id, atc_name, form, route)
        VALUES (${vmpId}, ${substance}, ${form}, ${route})`;
    if (pack)
      db.run`INSERT OR REPLACE INTO medications_cns_registry (id, package, quantity, price, coverage)
        VALUES (${pack.cnsId}, ${pack.text}, ${pack.quantity}, ${pack.price}, ${pack.coverage})`;
    if (!known.has(`${esanteId} ${pack?.cnsId ?? ''}`))
      db.run`INSERT INTO medications (esante_id, cns_id) VALUES (${esanteId}, ${pack?.cnsId})`;
  }
}

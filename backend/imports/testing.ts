import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { Database } from '../core/database.ts';
import { indexDocuments } from './documents.ts';
import type { ImportChoices, ImportSource, Staged } from './source.ts';
import { writeStagingFile } from './staging/staging-file.ts';

/** All that an export has, for one doctor. */
export const everything: ImportChoices = {
  ownerIds: [],
  practice: null,
  from: null,
  until: null,
  withInvoices: true,
  documentsFolder: null,
  own: {},
};

/** With every switch on, and the first of several answers. */
export const everythingOf = ({ ownChoices }: ImportSource): ImportChoices => ({
  ...everything,
  own: Object.fromEntries(
    Object.entries(ownChoices).map(([name, choice]) => [name, typeof choice === 'boolean' || choice[0]!]),
  ),
});

/** It goes when the test ends. */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-import-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** Reads an export into a staging file, with the documents in its folder. */
export async function stage(source: ImportSource, folder: string): Promise<Staged> {
  const found = (await source.recognise(folder))!;
  const file = join(temporaryFolder(), 'staged.db');
  await writeStagingFile(file, source, found);
  const db = new Database(file);
  onTestFinished(() => db.close());
  await indexDocuments(db, found.documentsFolder ?? folder);
  await source.readDocuments?.({ db, found });
  return { db, found };
}

/** Each person with what an import would write for him. */
export const readExport = (source: ImportSource, staged: Staged, choices = everything) =>
  [...source.people(staged, choices)].map((person) => ({
    ...person,
    records: [...source.records(staged, person, choices)],
    invoices: [...(source.invoices?.(staged, person, choices) ?? [])],
  }));

import { labTestId, labTests } from '#shared/labs/catalogue.ts';
import type { Database } from '../../core/database.ts';
import { listAnalyses } from '../../reference/reference.ts';

/** The catalogue of the picker with a number for each test, such as "0.1": models copy short numbers without fault. */
const numbered = Object.entries(labTests).flatMap(([category, names], place) =>
  names.map((name, index) => ({ number: `${place}.${index + 1}`, name, id: labTestId(category, index) })),
);

export const labCatalogueLines = numbered.map(({ number, name }) => `${number} ${name}`).join('\n');

export const labTestIds: ReadonlyMap<string, string> = new Map(
  numbered.map(({ number, id }) => [number, id]),
);

/** The name of an analysis in the nomenclature, for its code. Notes on what it covers follow in further lines. */
export const analysisOf = (db: Database, code: string): string | undefined =>
  /^B[A-Z]\d{3}$/.test(code)
    ? listAnalyses(db)
        .find((analysis) => analysis.code === code)
        ?.label.split('\n')[0]
    : undefined;

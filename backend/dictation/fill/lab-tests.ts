import { labTestId, labTests } from '#shared/labs/catalogue.ts';

/** The catalogue of the picker with a number for each test, such as "0.1": models copy short numbers without fault. */
const numbered = Object.entries(labTests).flatMap(([category, names], place) =>
  names.map((name, index) => ({ number: `${place}.${index + 1}`, name, id: labTestId(category, index) })),
);

export const labCatalogueLines = numbered.map(({ number, name }) => `${number} ${name}`).join('\n');

export const labTestIds: ReadonlyMap<string, string> = new Map(
  numbered.map(({ number, id }) => [number, id]),
);

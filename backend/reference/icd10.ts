import type { Icd10Code } from '#shared/reference/entries.ts';
import { loadedListOf, readLoadedList } from './loaded-lists.ts';
import { sampleIcd10Codes } from './samples.ts';

/** The French label of each ICD-10 code in use. Reading the whole list takes a moment: do it once for many. */
export function icd10Labels(): Map<string, string> {
  const list: Icd10Code[] = loadedListOf('icd10-fr')
    ? JSON.parse(String(readLoadedList('icd10-fr')))
    : sampleIcd10Codes('fr');
  return new Map(list.map(({ code, label }) => [code, label]));
}

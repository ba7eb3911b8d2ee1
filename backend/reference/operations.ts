/*
 * Answers the calls about reference lists, from the loaded list if there is one and otherwise from
 * the built-in sample. Loaded lists lie on disk as JSON, so their bytes are passed on without
 * being parsed here. Building the drug list, collecting the words and converting an upload are
 * left to the worker. Loading goes through loadList, which replaces a list when its file has no
 * problems.
 */
import { buffer } from 'node:stream/consumers';
import {
  type DrugEntry,
  type Icd10Code,
  type LoadableList,
  loadableLists,
} from '#shared/reference/entries.ts';
import { oneOf, shortText, text } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { rawJsonAnswer } from '../core/processes/worker.ts';
import { analysesInUse, listAnalyses } from './analyses.ts';
import { ensureDrugRegistry } from './drug-registry.ts';
import { listWorker, loadedListOf, loadList, readLoadedList } from './loaded-lists.ts';
import { sampleAddresses, sampleIcd10Codes, sampleProducts } from './samples.ts';

export const referenceOperations = {
  'get-drugs': operation('GET drugs', {
    needs: 'user',
    reads: ['reference', 'drugs'],
    async run(_, call) {
      // The worker opens the database by its file name and doesn't see this call's connection, so
      // the registry has to be ensured before it is asked.
      ensureDrugRegistry(call);
      return rawJsonAnswer<DrugEntry[]>(await listWorker.drugs(call.db.file));
    },
  }),
  /** The words of all reference lists, for the spelling: medicines, diseases and analyses, separated by blanks. */
  'get-medical-words': operation('GET reference-lists/words', {
    needs: 'user',
    reads: ['reference', 'drugs'],
    input: { language: text('fr') },
    run({ language }, call) {
      ensureDrugRegistry(call);
      // Unlike the diagnosis search below, this doesn't fall back on a list in another language:
      // with just the German one loaded, "fr" gets the French sample words.
      const list = loadableLists.find((each) => each === `icd10-${language}` && loadedListOf(each));
      return listWorker.words(call.db.file, list ? readLoadedList(list) : sampleIcd10Codes(language));
    },
  }),
  'get-cns-codes-official-analyses': operation('GET cns-codes-official/analyses', {
    needs: 'user',
    reads: 'codes',
    run: (_, { db }) => listAnalyses(db),
  }),
  /** "Locality, postal code, street". */
  'fetch-addresses-data': operation('GET json/addresses-data', {
    needs: 'nothing',
    reads: 'reference',
    run: () =>
      loadedListOf('addresses') ? rawJsonAnswer<string[]>(readLoadedList('addresses')) : sampleAddresses,
  }),
  /** An official list in another language serves better than the sample in the right one. */
  'fetch-icd10-codes-data': operation('GET json/icd10-codes', {
    needs: 'nothing',
    reads: 'reference',
    input: { language: text('fr') },
    run({ language }) {
      // Any language but "de" tries French first, so "en" gets the French list if both are loaded
      // and the English sample if neither is.
      const lists: LoadableList[] = language === 'de' ? ['icd10-de', 'icd10-fr'] : ['icd10-fr', 'icd10-de'];
      const list = lists.find(loadedListOf);
      return list ? rawJsonAnswer<Icd10Code[]>(readLoadedList(list)) : sampleIcd10Codes(language);
    },
  }),

  /** What each list holds, and since when. */
  'get-reference-lists': operation('GET reference-lists', {
    needs: 'user',
    reads: ['reference', 'codes'],
    run() {
      const { analyses, sample, loadedAt } = analysesInUse();
      return {
        drugs: inUse('drugs', sampleProducts),
        analyses: { entries: analyses.length, sample, loadedAt, fileName: null },
        'icd10-fr': inUse('icd10-fr', sampleIcd10Codes('fr')),
        'icd10-de': inUse('icd10-de', sampleIcd10Codes('de')),
        addresses: inUse('addresses', sampleAddresses),
      };
    },
  }),
  /** Loads a list from a file. If it has `problems`, they are returned and the old list stays. */
  'load-reference-list': operation('PUT reference-lists/:list', {
    needs: 'settings.access',
    input: { list: oneOf(...loadableLists), fileName: shortText },
    upload: { maxBytes: 50_000_000 },
    seconds: 120,
    // The whole upload is held in memory before it is parsed, which the limit of 50,000,000 bytes
    // above keeps bounded.
    run: async ({ list, fileName }, { upload }) => loadList(list, fileName, await buffer(upload)),
  }),
};

/**
 * The defaults apply together when nothing was loaded. A loaded list always has a loadedAt, so its
 * absence is what marks the sample.
 */
function inUse(list: LoadableList, sample: readonly unknown[]) {
  const { entries = sample.length, loadedAt = null, fileName = null } = loadedListOf(list) ?? {};
  return { entries, sample: !loadedAt, loadedAt, fileName };
}

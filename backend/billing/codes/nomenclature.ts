import type { CnsCode } from '#shared/billing/codes/cns-codes.ts';
import type { nomenclatureFiles } from '#shared/billing/codes/code-tables.ts';
import type { NomenclatureProblem } from '#shared/billing/codes/nomenclature.ts';
import { utcMoment } from '#shared/dates.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { readJson } from '../../core/files/files.ts';
import { readResource } from '../../core/files/resources.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { LAB_NOMENCLATURE } from '../../reference/reference.ts';
import type { nomenclatureTasks } from './nomenclature.worker.ts';

type Tables = ReturnType<typeof nomenclatureFiles> & {
  /** When the practice loaded its list; undefined for the shipped one. */
  loadedAt?: string;
};

const shippedTables = [
  'cnsCodes.json',
  'cnsCodesIndexes.json',
  'cnsCodesIndexesByCode.json',
  'cnsLivreBleu.json',
];
const readShipped = (name: string) => JSON.parse(readResource(`nomenclature/${name}`));
const loadedFile = () => userDataFile('nomenclature.json');
let held: Tables | undefined;

/** The acts by which every doctor here bills: the list that the practice loaded, else the shipped one. */
export function nomenclatureTables(): Tables {
  held ??=
    (readJson(loadedFile()) as Tables | undefined) ??
    (Object.fromEntries(shippedTables.map((name) => [name, readShipped(name)])) as Tables);
  return held;
}

/** Which list is in use and since when. `sample`: only an example, by which nobody may bill. */
export function nomenclatureInUse() {
  const { loadedAt = null, 'cnsCodes.json': codes, 'cnsLivreBleu.json': rules } = nomenclatureTables();
  return { ...rules.meta, acts: codes.length, loadedAt };
}

/**
 * The acts of the laboratories' nomenclature, which doctors prescribe. If the practice has loaded a list without any,
 * such as the doctors' acts alone, these are the shipped ones, which never replace those that a database has.
 */
export function labAnalysesInUse() {
  const { loadedAt = null, 'cnsCodes.json': codes } = nomenclatureTables();
  const isAnalysis = ({ nomenclatureNo }: CnsCode) => Number(nomenclatureNo) === LAB_NOMENCLATURE;
  const own = codes.filter(isAnalysis);
  const acts = own.length ? own : (readShipped('cnsCodes.json') as CnsCode[]).filter(isAnalysis);
  return {
    analyses: acts.map(({ code, desc }) => ({ code, label: desc })),
    sample: acts.some(({ sample }) => sample),
    loadedAt: own.length ? loadedAt : null,
  };
}

const tasks = askWorker<typeof nomenclatureTasks>('billing-nomenclature');

/** Loads the text of an official list. A list with problems changes nothing, and they are returned. */
export async function loadNomenclature(text: string): Promise<{ problems: NomenclatureProblem[] }> {
  const problems = await tasks.convert(text, loadedFile(), utcMoment());
  if (!problems.length) {
    held = undefined;
    announce('codes', null);
  }
  return { problems };
}

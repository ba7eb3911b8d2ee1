import type { CnsCode } from '#shared/billing/codes/cns-codes.ts';
import type { nomenclatureFiles } from '#shared/billing/codes/code-tables.ts';
import type { NomenclatureProblem } from '#shared/billing/codes/nomenclature.ts';
import { utcMoment } from '#shared/dates.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { readJson, readJsonIfWhole } from '../../core/files/files.ts';
import { readResource } from '../../core/files/resources.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { LAB_NOMENCLATURE, type LabAnalyses } from '../../reference/reference.ts';
import type { nomenclatureTasks } from './nomenclature.worker.ts';

type Tables = ReturnType<typeof nomenclatureFiles> & {
  /** When the practice loaded its list; undefined for the shipped one. */
  loadedAt?: string;
  /** The analyses of the list that was loaded before, for a list without any. */
  formerAnalyses?: LabAnalyses;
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
 * The acts of the laboratories' nomenclature, which doctors prescribe. A list without any, such as the doctors' acts
 * alone, leaves those of the list before.
 */
export function labAnalysesInUse(): LabAnalyses {
  const { loadedAt = null, formerAnalyses, 'cnsCodes.json': codes } = nomenclatureTables();
  const own = analysesAmong(codes, loadedAt);
  return own.analyses.length ? own : (formerAnalyses ?? analysesAmong(readShipped('cnsCodes.json'), null));
}

function analysesAmong(codes: readonly CnsCode[], loadedAt: string | null): LabAnalyses {
  const acts = codes.filter(({ nomenclatureNo }) => Number(nomenclatureNo) === LAB_NOMENCLATURE);
  return {
    analyses: acts.map(({ code, desc }) => ({ code, label: desc })),
    sample: acts.some(({ sample }) => sample),
    loadedAt,
  };
}

const tasks = askWorker<typeof nomenclatureTasks>('billing-nomenclature');

/** Loads the text of an official list. A list with problems changes nothing, and they are returned. */
export async function loadNomenclature(text: string): Promise<{ problems: NomenclatureProblem[] }> {
  // A damaged list can be replaced, too.
  const formerAnalyses = readJsonIfWhole(loadedFile()) ? labAnalysesInUse() : undefined;
  const problems = await tasks.convert(text, loadedFile(), utcMoment(), formerAnalyses);
  if (!problems.length) {
    held = undefined;
    announce('codes', null);
  }
  return { problems };
}

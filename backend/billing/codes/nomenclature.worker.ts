import { nomenclatureFiles } from '#shared/billing/codes/code-tables.ts';
import { type NomenclatureProblem, parseNomenclatureFile } from '#shared/billing/codes/nomenclature.ts';
import { writeJson } from '../../core/files/files.ts';
import { serveTasks } from '../../core/processes/worker.ts';
import type { LabAnalyses } from '../../reference/reference.ts';

export const nomenclatureTasks = serveTasks({
  /** Turns a list of acts into the tables that the application reads. A list with problems writes nothing. */
  convert(
    text: string,
    file: string,
    loadedAt: string,
    formerAnalyses: LabAnalyses | undefined,
  ): NomenclatureProblem[] {
    const { nomenclature, problems } = parseNomenclatureFile(text);
    if (!problems.length) writeJson(file, { loadedAt, formerAnalyses, ...nomenclatureFiles(nomenclature) });
    return problems;
  },
});

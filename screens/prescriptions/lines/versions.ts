import { isSame } from '#shared/changes.ts';
import { type AnalysisBlock, namedBlocks } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';

/* What two people made of the same list of medicines or analyses, for `useRecordEdit`. */

/** A typed name gets its id only when it is stored, so that id can't tell whether two lines are the same. */
export const comparableBlocks = (blocks: readonly MedicationBlock[]): MedicationBlock[] =>
  namedBlocks(blocks).map(({ line1, line2, esanteId = null, cnsId = null }) => ({
    line1,
    line2,
    esanteId,
    cnsId,
  }));

/** Puts back the ids of the medicines that were stored already. The back end finds the others by name. */
export const withKnownIds = (
  blocks: readonly MedicationBlock[],
  stored: readonly MedicationBlock[],
): MedicationBlock[] =>
  blocks.map((block) => {
    const isIt = ({ line1, esanteId, cnsId }: MedicationBlock) =>
      isSame([line1, esanteId, cnsId], [block.line1, block.esanteId, block.cnsId]);
    return { ...block, medicationId: stored.find(isIt)?.medicationId ?? null };
  });

export const shownBlocks = (blocks: unknown): string =>
  (blocks as MedicationBlock[])
    .map(({ line1, line2 }) => [line1, line2].filter(Boolean).join(' : '))
    .join('\n');

/** What two people have added stands there twice, perhaps with two doses. */
export const namedTwice = (blocks: readonly MedicationBlock[]): string[] => {
  const names = blocks.map(({ line1 }) => line1 ?? '');
  return [...new Set(names.filter((name, index) => names.indexOf(name) !== index))];
};

/** Each analysis once. The list to choose from spaces its words otherwise than a stored request. */
export const comparableAnalyses = (analyses: readonly AnalysisBlock[]): AnalysisBlock[] =>
  analyses
    .filter(
      ({ cnsCodeId: id }, index) => id && analyses.findIndex((other) => other.cnsCodeId === id) === index,
    )
    .map((analysis) => ({ ...analysis, desc: analysis.desc.replace(/\s+/g, ' ').trim() }));

export const shownAnalyses = (analyses: unknown): string =>
  (analyses as AnalysisBlock[]).map(({ desc }) => desc).join('\n');

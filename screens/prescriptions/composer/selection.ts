import type { AnalysisBlock } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { TextLine } from '#shared/records/text-lines.ts';
import type { ComposerState, EditedBlock } from './store.ts';

/** A line of the history, a template or a chronic list. It is ticked while the composer holds it. */
export type Pickable = { block: MedicationBlock } | { textLine: TextLine } | { analysis: AnalysisBlock };

/** Whether this is the line being typed, and complete. Its name may have been corrected since. */
export const isTypedComplete = (line: EditedBlock): boolean =>
  !!line.tmp &&
  !!line.line1?.trim() &&
  !!(line.isNamed || line.medicationId || line.line2?.trim()) &&
  !lacksInstructions(line);

/** A product of the list needs them. A name that was typed by hand is often a bandage or a diet. */
export const lacksInstructions = ({ esanteId, cnsId, line2 }: MedicationBlock): boolean =>
  !!(esanteId || cnsId) && !line2?.trim();

/** The line being typed becomes one like the others. */
export const withTypedAdded = (blocks: ComposerState['blocks']): ComposerState['blocks'] =>
  blocks.map(({ tmp: _, isNamed: __, ...line }) => line);

export const isSameMedicine = (one: MedicationBlock, other: MedicationBlock) =>
  one.line1 === other.line1 && (one.line2 ?? '') === (other.line2 ?? '');

export function isPicked({ blocks, textLines, analyses }: ComposerState, line: Pickable): boolean {
  if ('block' in line) return blocks.some((block) => isSameMedicine(block, line.block));
  if ('textLine' in line) return textLines.some(({ line_id }) => line_id === line.textLine.line_id);
  return analyses.some(({ cnsCodeId }) => cnsCodeId === line.analysis.cnsCodeId);
}

/** Adds the lines that the composer lacks, and shows the tab of the first. */
export function withPicked(state: ComposerState, lines: readonly Pickable[]): ComposerState {
  const [first] = lines;
  if (!first) return state;
  const tab = 'block' in first ? 'medications' : 'textLine' in first ? 'text' : 'analyses';
  return { ...lines.reduce((all, line) => (isPicked(all, line) ? all : withLine(all, line)), state), tab };
}

function withLine(state: ComposerState, line: Pickable): ComposerState {
  const { blocks, textLines, analyses } = state;
  if ('block' in line)
    return { ...state, blocks: blocks.toSpliced(blocks.at(-1)?.tmp ? -1 : blocks.length, 0, line.block) };
  if ('textLine' in line) return { ...state, textLines: [...textLines, line.textLine] };
  return { ...state, analyses: [...analyses, line.analysis] };
}

export const withoutPicked = (state: ComposerState, lines: readonly Pickable[]): ComposerState => ({
  ...state,
  blocks: state.blocks.filter(
    (block) => !lines.some((line) => 'block' in line && isSameMedicine(block, line.block)),
  ),
  textLines: state.textLines.filter(
    ({ line_id }) => !lines.some((line) => 'textLine' in line && line.textLine.line_id === line_id),
  ),
  analyses: state.analyses.filter(
    ({ cnsCodeId }) => !lines.some((line) => 'analysis' in line && line.analysis.cnsCodeId === cnsCodeId),
  ),
});

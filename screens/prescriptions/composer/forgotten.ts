import { localMoment } from '#shared/dates.ts';
import { namedBlocks } from '#shared/prescriptions/prescription.ts';
import { prescriptionDraftTypes as draftTypes } from '#shared/records/consultations.ts';
import { isSameMedicine } from './selection.ts';
import { type Composer, type ComposerState, isTextAttached, listOf } from './store.ts';

const HOUR = 3_600_000;

type Lines = Pick<ComposerState, 'blocks' | 'textLines' | 'analyses'>;

/**
 * The medicines and analyses that would be printed with a tab, but were begun over an hour ago, or nobody knows when, and
 * stood there when the record was opened. Who prints a renewed treatment by habit doesn't see them.
 */
export function forgottenIn({ state, atOpening }: Composer, tab: ComposerState['tab']): Lines {
  const anHourAgo = localMoment(new Date(Date.now() - HOUR));
  const textOf = (of: ComposerState['tab']) =>
    atOpening.find(
      ({ prescription_type_id: type, begun_at }) =>
        type === draftTypes[of] && (!begun_at || begun_at < anHourAgo),
    )?.text ?? '';
  const isOfMedicines = tab === 'medications';
  const blocks = isOfMedicines ? namedBlocks(listOf<ComposerState['blocks'][0]>(textOf(tab))) : [];
  const analyses = tab === 'analyses' ? listOf<ComposerState['analyses'][0]>(textOf(tab)) : [];
  // Analyses can also be ticked as a text. Any other text is written and read by the doctor himself.
  const hasText = isOfMedicines ? isTextAttached(state) : tab === 'text' && state.isAnalys;
  const texts = hasText ? textOf('text').split('\n') : [];
  return {
    blocks: state.blocks.filter((block) => blocks.some((old) => isSameMedicine(old, block))),
    analyses: state.analyses.filter(({ cnsCodeId }) => analyses.some((old) => old.cnsCodeId === cnsCodeId)),
    textLines: state.textLines.filter(({ line_text }) => line_text.trim() && texts.includes(line_text)),
  };
}

export const without = (state: Lines, { blocks, analyses, textLines }: Lines): Lines => ({
  blocks: state.blocks.filter((block) => !blocks.includes(block)),
  analyses: state.analyses.filter((analysis) => !analyses.includes(analysis)),
  textLines: state.textLines.filter((line) => !textLines.includes(line)),
});

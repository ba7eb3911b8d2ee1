/*
 * Joins what the composer still holds into one plain text to copy: medicines first, then the text,
 * then the analyses.
 */
import { useTranslation } from 'react-i18next';
import { useSlice } from '../../data/observable.ts';
import { TextToCopy } from '../../ui/text-to-copy.tsx';
import { useComposerDrafts } from './composer-block.tsx';
import { textOf, useComposer } from './store.ts';

/** The prescription that was being written for a patient whose card is gone. */
export function PrescriptionWithoutCard({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const composer = useComposer(patientId);
  useComposerDrafts(composer);
  const state = useSlice(composer, (all) => all);
  // Missing instructions are dropped before joining, so a name alone gives one row. Blank entries
  // go too, and if none is left, nothing is shown.
  const lines = [
    ...state.blocks.map(({ line1, line2 }) => [line1, line2].filter(Boolean).join('\n')),
    textOf(state),
    ...state.analyses.map(({ label, desc }) => label || desc),
  ].filter((line) => line.trim());
  if (!lines.length) return null;
  return <TextToCopy title={t('composer.prescription', 'Ordonnance')} text={lines.join('\n')} />;
}

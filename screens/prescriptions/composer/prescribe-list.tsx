/*
 * Turns the lines of a chronic list into what the composer can hold, and merges them into the
 * patient's composer on a click. Lines that it already holds are skipped, so a second click adds
 * none twice.
 */
import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type { ChronicTreatmentList } from '#shared/records/chronic-lists.ts';
import { type Pickable, withPicked } from './selection.ts';
import { useComposer } from './store.ts';

/** Copies a chronic list into the composer. */
export function PrescribeListButton({
  patientId,
  list,
  isColleagues,
}: {
  patientId: number;
  list: ChronicTreatmentList;
  isColleagues: boolean;
}) {
  const { t } = useTranslation();
  const composer = useComposer(patientId);
  // The id comes from the text itself, as 'Repos' gives `chronic-Repos`, so the same line is found
  // again as ticked.
  const lines = list.lines.map(
    (line): Pickable =>
      line.kind === 'med'
        ? { block: blockOf(line, isColleagues) }
        : { textLine: { line_id: `chronic-${line.text}`, line_text: line.text ?? '' } },
  );
  return (
    <Button
      variant="subtle"
      size="compact-xs"
      disabled={!lines.length}
      onClick={() => composer.set(withPicked(composer.state, lines))}
    >
      {t('composer.prescribeList', 'Prescrire')}
    </Button>
  );
}

/*
 * Shows a patient's medicine lines with a button that checks them. The lines belong to the caller:
 * everything except patientId goes on to MedicationLinesField, and the check gets the same blocks.
 */
import { Button, Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { VidalCheckModal } from '../check/check-dialog.tsx';
import { type LinesProps, MedicationLinesField } from './medication-lines.tsx';

/** A patient's medicine lines in a dialog, with the prescription check. */
export function CheckedLines({ patientId, ...lines }: LinesProps & { patientId: number }) {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so it starts afresh at each opening.
  const [isChecking, setChecking] = useState(false);
  return (
    <Stack gap="xs">
      <MedicationLinesField {...lines} />
      <Button variant="subtle" size="compact-sm" mr="auto" onClick={() => setChecking(true)}>
        {t('vidalCheck.button', 'Vérifier avec VIDAL')}
      </Button>
      {isChecking && (
        <VidalCheckModal patientId={patientId} blocks={lines.blocks} onClose={() => setChecking(false)} />
      )}
    </Stack>
  );
}

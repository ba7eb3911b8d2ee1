/*
 * Reads the blob and keeps its bytes only if they parse as a laboratory report; otherwise the
 * failure goes to `onUnreadable`. Nothing is rendered before that check. The results view and the
 * print button then work from the same bytes.
 */
import { Box } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printableLabReport } from '#shared/labs/print.ts';
import { readLabReport } from '#shared/labs/report.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { LabResultsView } from '../lab-results/lab-results-view.tsx';
import { PrintButton } from './print-button.tsx';
import type { ViewerProps } from './viewer.ts';

export function LabView({ blob, patientId, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  // Holds only bytes that `readLabReport` has accepted. The print button relies on this when it
  // parses them again and asserts a result.
  const [xml, setXml] = useState<Uint8Array | null>(null);
  useEffect(() => {
    blob.arrayBuffer().then((buffer) => {
      const bytes = new Uint8Array(buffer);
      if (readLabReport(bytes)) return setXml(bytes);
      const message = t('preview.labDamaged', 'Ce fichier XML n’est pas un résultat de laboratoire lisible.');
      onUnreadable(new ExplainedError(message));
    }, onUnreadable);
  }, [blob]);
  return (
    xml && (
      <>
        <PrintButton print={(printHtml) => printHtml(printableLabReport(readLabReport(xml)!))} />
        <Box flex={1} p="lg" bg="var(--surface)">
          <LabResultsView xmlContent={xml} isPatientMatched={patientId !== null} />
        </Box>
      </>
    )
  );
}

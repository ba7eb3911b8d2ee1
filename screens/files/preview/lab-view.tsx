import { Box } from '@mantine/core';
import { IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printableLabReport } from '#shared/labs/print.ts';
import { readLabReport } from '#shared/labs/report.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import { LabResultsView } from '../lab-results/lab-results-view.tsx';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';
import type { ViewerProps } from './viewer.ts';

export function LabView({ blob, patientId, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const [xml, setXml] = useState<Uint8Array | null>(null);
  useEffect(() => {
    blob.arrayBuffer().then((buffer) => {
      const bytes = new Uint8Array(buffer);
      if (readLabReport(bytes)) return setXml(bytes);
      const message = t('preview.labDamaged', 'Ce fichier XML n’est pas un résultat de laboratoire lisible.');
      onUnreadable(new ExplainedError(message));
    }, onUnreadable);
  }, [blob]);
  const { printHtml } = useFastPrint();
  const print = useMutation({
    mutationFn: (bytes: Uint8Array) => printHtml(printableLabReport(readLabReport(bytes)!)),
    onSuccess: (outcome) =>
      outcome === 'printed' && notifySuccess(t('preview.printed', 'Le document est envoyé à l’imprimante.')),
    onError: notifyError,
  });
  return (
    xml && (
      <>
        <ViewerActions>
          <PreviewButton
            icon={IconPrinter}
            label={t('commonButtons.print', 'Imprimer')}
            loading={print.isPending}
            onClick={() => print.mutate(xml)}
          />
        </ViewerActions>
        <Box flex={1} p="lg" bg="var(--surface)">
          <LabResultsView xmlContent={xml} isPatientMatched={patientId !== null} />
        </Box>
      </>
    )
  );
}

/*
 * Shows the stored scan of a prescription, or a prompt when there is none, and lets an editable
 * one receive pages. Both buttons hand their pages to the same callback, which encodes them and
 * sends them in one request. An imported PDF is first drawn page by page into JPEG images, so that
 * the request carries images whichever button was used.
 */
import { Box, Button, FileButton, Group, Stack, Text } from '@mantine/core';
import { IconFileUpload } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, useRequest, WindowDoctor } from '../../data/operations.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { PagesScanButton } from '../../scanning/scan-buttons.tsx';
import { base64Of } from '../../ui/base64.ts';
import { Empty } from '../../ui/pages/states.tsx';

interface Props {
  ordonnanceId: number;
  scanFileId: number | null;
  isEditable: boolean;
  error?: string;
}

/** The paper prescription, which goes to the CNS with the request for a title. */
export function ScanPanel({ ordonnanceId, scanFileId, isEditable, error }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const request = useRequest();
  // Promise.all keeps the order of the pages, and a page that can't be encoded rejects the whole
  // call before anything is sent.
  const store = async (pages: readonly Blob[]) => {
    const images = await Promise.all(pages.map(base64Of));
    await request('scan-healthnet-ordonnance', { id: ordonnanceId, images });
  };
  return (
    <Stack gap="sm" h="100%">
      {/* Its pages scroll inside, so that the dialog is no taller than the fields beside them. */}
      <Box flex={1} mih="20rem" display="grid" style={{ contain: 'size' }}>
        {scanFileId ? (
          <DocumentPreview
            bytes={fileUrl('read-file', { fileId: scanFileId }, doctor)}
            name={t('healthNet.scan.title', 'Ordonnance scannée')}
            type="pdf"
          />
        ) : (
          <Empty>{t('healthNet.scan.none', 'Scannez l’ordonnance, ou importez-la en PDF.')}</Empty>
        )}
      </Box>
      {error && (
        <Text c="var(--mantine-color-error)" size="sm" role="alert">
          {error}
        </Text>
      )}
      {isEditable && (
        <Group gap="sm">
          <PagesScanButton onPages={store} />
          <ImportButton onPages={store} />
        </Group>
      )}
    </Stack>
  );
}

function ImportButton({ onPages }: { onPages(pages: Blob[]): Promise<unknown> }) {
  const { t } = useTranslation();
  const read = useMutation({
    // Reading the PDF and storing its pages are one mutation, so the button shows its loader until
    // both are done, and a failure of either reaches notifyError.
    mutationFn: async (file: File) => onPages(await pagesOf(file)),
    onError: notifyError,
  });
  return (
    <FileButton accept="application/pdf,.pdf" onChange={(file) => file && read.mutate(file)}>
      {(button) => (
        <Button
          {...button}
          variant="default"
          leftSection={<IconFileUpload size={16} />}
          loading={read.isPending}
        >
          {t('healthNet.scan.importPdf', 'Importer un PDF')}
        </Button>
      )}
    </FileButton>
  );
}

/** A4 at 150 dots per inch, as a scanner makes it. */
const PAGE_PIXELS = 1240;

async function pagesOf(file: File): Promise<Blob[]> {
  // Imported here so that the PDF code is loaded when a file is chosen, not with the panel.
  const { drawPage, explainPdfError, openPdf } = await import('../../files/preview/pdf.ts');
  const task = openPdf(await file.arrayBuffer());
  try {
    const pdf = await task.promise.catch((error: Error) => Promise.reject(explainPdfError(error)));
    const pages: Blob[] = [];
    // PDF pages are numbered from 1. Drawing them one after the other keeps their order and avoids
    // rendering a long document all at once.
    for (let number = 1; number <= pdf.numPages; number++) {
      const canvas = await drawPage(await pdf.getPage(number), PAGE_PIXELS);
      const image = await new Promise<Blob | null>((take) => canvas.toBlob(take, 'image/jpeg', 0.85));
      if (image) pages.push(image);
    }
    return pages;
  } finally {
    // In finally, so that the document is also released when a page fails to draw. The result
    // doesn't wait for it.
    void task.destroy();
  }
}

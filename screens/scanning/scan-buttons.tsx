/*
 * Offers the buttons that start a scan, in two kinds. Those for a patient's record and for a
 * standalone scan open the scanner dialog through `useScannerModal`, where the pages can be
 * checked before they are stored. The others scan at once, read the pages into memory and hand
 * them to the caller as blobs, leaving none behind for the dialog. None of them appears before
 * `useCanScan` is true.
 */
import { ActionIcon, Button, Menu } from '@mantine/core';
import { IconDots, IconScan } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { lazy, Suspense, use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../data/notifications.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../data/operations.ts';
import { useHeaderDisplay } from '../patients/open/patient-facts.tsx';
import { discardPages, readPage } from './scanned-pages.ts';

/**
 * `lazy` expects a default export, hence the wrapping. The dialog's code is fetched when it is
 * first rendered.
 */
const ScannerModal = lazy(async () => ({ default: (await import('./scanner-modal.tsx')).ScannerModal }));

/**
 * False as well while the answer is still on its way, so a button can appear late but is not shown
 * and then withdrawn for lack of support.
 */
export const useCanScan = () => useAnswer('get-scanner-config', {}).data?.isSupported === true;

function useScannerModal() {
  const { t } = useTranslation();
  // The scan stays with the patient for whom it was started.
  const [target, setTarget] = useState<{ patientId: number | null } | null>(null);
  // The caller has to render `modal` next to its button. `target` is an object so that two cases
  // stay apart: `null` means closed, `{ patientId: null }` means open without a patient.
  // `Suspense` has no fallback, so nothing shows while the dialog loads.
  return {
    label: t('historyColumn.scanDocument', 'Scanner un document'),
    open: (patientId: number | null) => setTarget({ patientId }),
    modal: target && (
      <Suspense>
        <ScannerModal {...target} onClose={() => setTarget(null)} />
      </Suspense>
    ),
  };
}

/** In the history's toolbar: an icon of its own if the doctor asked for it, else an entry of a menu. */
export function RecordScanButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { showScannerIcon } = useHeaderDisplay();
  const { label, open, modal } = useScannerModal();
  // Stands after the other hooks, since React needs them called in the same order on every render.
  if (!useCanScan()) return null;
  return (
    <>
      {showScannerIcon ? (
        <ActionIcon aria-label={label} title={label} onClick={() => open(patientId)}>
          <IconScan size={18} />
        </ActionIcon>
      ) : (
        <Menu position="bottom-end">
          <Menu.Target>
            <ActionIcon aria-label={t('scannerModal.otherWays', 'Autres façons d’ajouter un document')}>
              <IconDots size={18} />
            </ActionIcon>
          </Menu.Target>
          <Menu.Dropdown>
            <Menu.Item leftSection={<IconScan size={16} />} onClick={() => open(patientId)}>
              {label}
            </Menu.Item>
          </Menu.Dropdown>
        </Menu>
      )}
      {modal}
    </>
  );
}

export function StandaloneScanButton() {
  const { label, open, modal } = useScannerModal();
  if (!useCanScan()) return null;
  return (
    <>
      <Button variant="default" leftSection={<IconScan size={16} />} onClick={() => open(null)}>
        {label}
      </Button>
      {modal}
    </>
  );
}

/** Takes the first scanned page as an image. */
export const ImageScanButton = ({ onImage }: { onImage(image: Blob): void }) => (
  <PagesScanButton onPages={([first]) => onImage(first!)} />
);

/** Takes the scanned pages as images. It is busy until `onPages` settles. */
export function PagesScanButton({ onPages }: { onPages(pages: Blob[]): unknown }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const scan = useMutation({
    async mutationFn() {
      const { pageIds } = await makeRequest('scan-document', {}, doctor);
      // The pages are read side by side, but `Promise.all` keeps the order of `pageIds`.
      const pages = Promise.all(pageIds.map((pageId) => readPage(pageId, doctor)));
      // The pages are discarded as soon as all are read or one has failed, before `onPages` runs;
      // by then the blobs no longer depend on them. Awaiting `onPages` brings its failure to
      // `onError` too.
      await onPages(await pages.finally(() => discardPages(pageIds, doctor)));
    },
    onError: notifyError,
  });
  if (!useCanScan()) return null;
  return (
    <Button
      variant="default"
      leftSection={<IconScan size={16} />}
      loading={scan.isPending}
      onClick={() => scan.mutate()}
    >
      {t('documentSignature.scan', 'Scanner')}
    </Button>
  );
}

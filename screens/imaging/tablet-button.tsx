/*
 * Copies the newest document of the tablet into a patient's record: it finds the document, fetches
 * it as a PDF, uploads it and reports its title. The steps run one after another inside a single
 * mutation, so a failure in one skips the rest and is shown by `notifyError`. The button appears
 * only if the header display asks for it.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { IconDeviceTablet } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fetchFile } from '../data/bridge.ts';
import { notifyError, notifySuccess } from '../data/notifications.ts';
import { fileUrl, makeRequest, upload, WindowDoctor } from '../data/operations.ts';
import { RequestKey } from '../data/request-key.ts';
import { useHeaderDisplay } from '../patients/open/patient-facts.tsx';

/** Takes the note that was written last on the doctor's tablet into the record that is open at the click. */
export function TabletButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // A second click after a lost answer must not store the note twice.
  const [requestKey] = useState(() => new RequestKey());
  const take = useMutation({
    // The patient comes as the mutation's argument, so a render for another patient during these
    // calls doesn't redirect the upload.
    async mutationFn(patient: number) {
      const { id, title, modifiedAt } = await makeRequest('find-newest-tablet-document', {}, doctor);
      const pdf = await fetchFile(fileUrl('read-tablet-document', { id, title }, doctor));
      // Characters that file names can't hold on some systems become underscores: "Plan 3/4: haut"
      // gives "Plan 3_4_ haut.pdf". The unchanged title is sent separately.
      const fileName = `${title.replace(/[/\\?%*:|"<>]/g, '_')}.pdf`;
      // The same object goes to `requestKey` and to the upload, so the key belongs to exactly what
      // is sent. `createdAt` is when the note was last modified, not when it was taken over.
      const input = {
        patientId: patient,
        source: 'remarkable',
        fileName,
        title,
        createdAt: modifiedAt,
      } as const;
      await requestKey.create(input, (key) => upload('upload-patient-file', input, pdf, { doctor, key }));
      return title;
    },
    onSuccess: (title) =>
      notifySuccess(t('imaging.tabletStored', '« {{title}} » est dans le dossier.', { title })),
    onError: notifyError,
  });
  // This return stands after the other hooks, so that hiding or showing the button doesn't change
  // their order.
  if (!useHeaderDisplay().showRemarkableSyncButton) return null;
  const label = t('imaging.takeFromTablet', 'Reprendre la dernière note de la tablette');
  return (
    <Tooltip label={label}>
      <ActionIcon aria-label={label} loading={take.isPending} onClick={() => take.mutate(patientId)}>
        <IconDeviceTablet size={18} />
      </ActionIcon>
    </Tooltip>
  );
}

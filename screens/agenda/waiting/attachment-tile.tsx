/*
 * Shows one attached file of a booking request as a tile that leads to a preview. The component
 * asks for the file as soon as it mounts, turns the base64 answer into a data URL, and uses that
 * URL both for the thumbnail and for the preview. Until the answer arrives the tile is a disabled
 * button with a loader. An attachment that lacks a key or fails to load becomes a tile with a hint
 * instead, so the request around it stays usable. Downloading converts the same base64 to bytes
 * only when asked.
 */
import { Loader, Text, Tooltip, UnstyledButton } from '@mantine/core';
import { IconDownload, IconFile } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { extensionOfName } from '#shared/files/file-types.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { FilePreviewFrame, PreviewButton } from '../../files/preview/preview-frame.tsx';
import { savePatientFile } from '../../files/stored/save-patient-file.ts';
import classes from './waiting.module.css';
import type { WaitingRequest } from './waiting-appointment-card.tsx';

interface Props {
  attachment: WaitingRequest['attachments'][number];
  doctor: string;
}

/** A file that the patient attached: its picture or name, and a preview on click. */
export function AttachmentTile({ attachment, doctor }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  /** Phones take pictures that browsers can't show. */
  const [isUnknownFormat, setUnknownFormat] = useState(false);
  const {
    filename: name,
    mimeType,
    patientSecretPubKeyHash,
    storageFileId,
    keyWrappedForDoctor,
  } = attachment;
  // A null or an empty string in any of the three makes this false. The query below is then never
  // sent, because it can't be answered without all of them.
  const isComplete = Boolean(storageFileId && patientSecretPubKeyHash && keyWrappedForDoctor);
  const sealed = { patientSecretPubKeyHash, storageFileId, keyWrappedForDoctor };
  // While the tile is mounted the file isn't read again as stale, and with gcTime 0 its content
  // leaves the cache once no tile uses it.
  const { data: file, error } = useAnswer('load-appointment-attachment', sealed, {
    doctor,
    enabled: isComplete,
    staleTime: Infinity,
    gcTime: 0,
  });
  // The test of isComplete is needed beside the error: a disabled query yields neither data nor
  // error, so the loader would otherwise turn forever.
  if (error || !isComplete)
    return (
      <Tooltip
        label={t(
          'calendar.waiting.attachmentUnavailableHint',
          '« {{name}} » n’a pas pu être ouvert. La demande peut quand même être traitée.',
          { name },
        )}
      >
        <div className={classes.tile} data-unavailable>
          <FileName>{name}</FileName>
          <Text size="xs">{t('calendar.waiting.attachmentUnavailable', 'Indisponible')}</Text>
        </div>
      </Tooltip>
    );
  // Drops characters such as ";", "," and spaces, which would end or split the header of the data
  // URL. "image/svg+xml" passes unchanged.
  const type = mimeType.replace(/[^\w/+.-]/g, '');
  const url = file && `data:${type};base64,${file.data}`;
  // Starts from the declared type and turns false once the img element fails to load, after which
  // the tile shows the icon and the name.
  const isPicture = type.startsWith('image/') && !isUnknownFormat;
  return (
    <>
      <UnstyledButton
        className={classes.tile}
        title={name}
        aria-label={name}
        disabled={!url}
        onClick={() => setOpen(true)}
      >
        {!url && <Loader size="xs" />}
        {url && isPicture && <img src={url} alt="" onError={() => setUnknownFormat(true)} />}
        {url && !isPicture && (
          <>
            <IconFile size={24} />
            <FileName>{name}</FileName>
          </>
        )}
      </UnstyledButton>
      {isOpen && url && (
        <FilePreviewFrame
          title={name}
          actions={
            <PreviewButton
              icon={IconDownload}
              label={t('historyRowMenu.download', 'Télécharger')}
              onClick={() => savePatientFile(name, blobOf(file.data), doctor).catch(notifyError)}
            />
          }
          onClose={() => setOpen(false)}
        >
          <DocumentPreview bytes={url} name={name} type={extensionOfName(name)} />
        </FilePreviewFrame>
      )}
    </>
  );
}

/** Files of one hospital or phone often differ only at the end of their names. */
const FileName = ({ children }: { children: string }) => (
  <Text size="xs" ta="center" lh={1.2} lineClamp={3} style={{ overflowWrap: 'anywhere' }}>
    {children}
  </Text>
);

/**
 * atob returns one character per byte, so each char code is a byte from 0 to 255: "AQI=" becomes
 * the bytes 1 and 2. It throws on text that isn't base64.
 */
const blobOf = (base64: string) =>
  new Blob([Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))]);

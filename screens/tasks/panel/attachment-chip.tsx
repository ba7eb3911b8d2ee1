/*
 * Shows files as small chips with picture, name and size. One kind stands for a file that is
 * already stored with a task and can be previewed and downloaded from its address; the other for a
 * file still waiting in the browser, shown through a temporary object URL. Both share the
 * thumbnail and the remove button, and whether something is a picture is judged by the ending of
 * its name.
 */
import { ActionIcon, CloseButton, UnstyledButton } from '@mantine/core';
import { IconDownload, IconFile, IconPhoto } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskAttachment, TaskRecord } from '#shared/tasks/task.ts';
import { dateInWords } from '../../data/date-words.ts';
import { fileUrl } from '../../data/operations.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { FilePreviewFrame } from '../../files/preview/preview-frame.tsx';
import { imageTypes } from '../../files/preview/viewers.ts';
import { formatSize } from '../../ui/file-size.ts';
import classes from './panel.module.css';

/**
 * Takes what follows the last dot, in lower case: "Scan.PDF" gives "pdf", "a.tar.gz" gives "gz". A
 * name without a dot, or with nothing after it, gives an empty string.
 */
const extensionOf = (name: string) => /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

/** A file of a task or a comment, with a small picture of it. It opens in the usual preview. */
export function AttachmentChip({
  task: { uuid, doctorCode },
  attachment: { id, name, size, addedByName, createdAt },
  onRemove,
}: {
  task: Pick<TaskRecord, 'uuid' | 'doctorCode'>;
  attachment: TaskAttachment;
  /**
   * Left out where the file can't be removed; the chip then has no remove button.
   */
  onRemove?(): void;
}) {
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  // One address serves the thumbnail, the preview and the download. It needs the doctor's code
  // besides the two ids.
  const url = fileUrl('read-task-attachment', { uuid, attachmentId: id }, doctorCode);
  // Falsy without a creation time, and then dropped from the tooltip like a missing name, so no
  // stray separator remains.
  const added = createdAt && dateInWords(new Date(createdAt), { dateStyle: 'long', timeStyle: 'short' });
  const download = t('historyRowMenu.download', 'Télécharger');
  // The remove button stands beside the opening button and not in it: buttons can't be nested, and
  // a click on it would also open the preview. The preview is mounted only while open. A name
  // without an ending gives it null as the type.
  return (
    <div className={classes.file}>
      <UnstyledButton
        className={classes.fileName}
        title={[name, addedByName, added].filter(Boolean).join(' · ')}
        onClick={() => setIsOpen(true)}
      >
        <Thumbnail {...{ name, url }} />
        <span>{name}</span>
        <small>{formatSize(size)}</small>
      </UnstyledButton>
      {onRemove && <RemoveButton name={name} onClick={onRemove} />}
      {isOpen && (
        <FilePreviewFrame
          title={name}
          subtitle={formatSize(size)}
          actions={
            <ActionIcon component="a" href={url} download={name} aria-label={download} title={download}>
              <IconDownload size={18} />
            </ActionIcon>
          }
          onClose={() => setIsOpen(false)}
        >
          <DocumentPreview bytes={url} name={name} type={extensionOf(name) || null} takesFocus />
        </FilePreviewFrame>
      )}
    </div>
  );
}

/** A file that goes with the comment being written. */
export function ChosenFile({ file, onRemove }: { file: File; onRemove(): void }) {
  // Undefined in the first render, since effects run after it. The thumbnail shows an icon until
  // then.
  const [url, setUrl] = useState<string>();
  useEffect(() => {
    // An object URL keeps the file's data reachable until it is revoked. The cleanup does so when
    // another file comes or the chip goes away; without it, each chosen file would stay in memory
    // as long as the page.
    const made = URL.createObjectURL(file);
    setUrl(made);
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return (
    <div className={classes.file}>
      <span className={classes.fileName}>
        <Thumbnail name={file.name} url={url} />
        <span>{file.name}</span>
        <small>{formatSize(file.size)}</small>
      </span>
      <RemoveButton name={file.name} onClick={onRemove} />
    </div>
  );
}

/**
 * The label read aloud contains the file's name, because several of these buttons can stand side
 * by side.
 */
function RemoveButton({ name, onClick }: { name: string; onClick(): void }) {
  const { t } = useTranslation();
  return (
    <CloseButton
      size="sm"
      title={t('tasks.board.remove', 'Retirer')}
      aria-label={`${t('tasks.board.remove', 'Retirer')} : ${name}`}
      onClick={onClick}
    />
  );
}

/**
 * Falls back step by step: a file icon for anything but a picture, a photo icon while there is no
 * address or after loading has failed, else the picture itself.
 */
function Thumbnail({ name, url }: { name: string; url: string | undefined }) {
  const [isBroken, setIsBroken] = useState(false);
  if (!imageTypes.includes(extensionOf(name))) return <IconFile size={20} />;
  if (!url || isBroken) return <IconPhoto size={20} />;
  // The empty `alt` is intended for a picture whose name is written next to it; a screen reader
  // would otherwise read it twice.
  return (
    <img className={classes.thumbnail} src={url} alt="" loading="lazy" onError={() => setIsBroken(true)} />
  );
}

import { Anchor, Button, CloseButton, FileButton, Group, Text } from '@mantine/core';
import { IconPaperclip } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { TaskAttachment } from '#shared/tasks/task.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { fileUrl, upload, useAction } from '../../data/operations.ts';
import { confirm } from '../../ui/confirm.tsx';
import { formatSize } from '../../ui/file-size.ts';
import type { SectionProps } from './task-panel.tsx';

/** The files that belong to the task itself. */
export function TaskAttachments({ task }: SectionProps) {
  const { t } = useTranslation();
  const { uuid, doctorCode } = task;
  const remove = useAction('remove-task-attachment', {
    done: t('tasks.board.fileRemoved', 'Le fichier est retiré.'),
  });
  const add = async (files: readonly File[]) => {
    for (const file of files)
      await upload('attach-to-task', { uuid, name: file.name }, file, { doctor: doctorCode });
    if (files.length) notifySuccess(t('tasks.board.filesAdded', 'Les fichiers sont joints.'));
  };
  const askRemoval = async ({ id, name }: TaskAttachment) => {
    const isSure = await confirm({
      title: t('tasks.board.confirmRemoveFile', 'Retirer « {{name}} » ?', { name }),
      message: t('tasks.board.confirmRemoveFileText', 'Le fichier est supprimé.'),
      yes: t('tasks.board.remove', 'Retirer'),
    });
    if (isSure) remove.mutate({ uuid, attachmentId: id });
  };
  return (
    <section>
      {task.attachments.map((attachment) => (
        <Group key={attachment.id} justify="space-between" wrap="nowrap">
          <AttachmentLink task={task} attachment={attachment} />
          <CloseButton
            size="sm"
            aria-label={`${t('tasks.board.remove', 'Retirer')} : ${attachment.name}`}
            onClick={() => void askRemoval(attachment)}
          />
        </Group>
      ))}
      <FileButton multiple onChange={(files) => void add(files).catch(notifyError)}>
        {(props) => (
          <Button {...props} size="compact-sm" variant="subtle" leftSection={<IconPaperclip size={14} />}>
            {t('tasks.board.addFile', 'Joindre un fichier')}
          </Button>
        )}
      </FileButton>
    </section>
  );
}

export function AttachmentLink({
  task: { uuid, doctorCode },
  attachment: { id, name, size },
}: {
  task: SectionProps['task'];
  attachment: TaskAttachment;
}) {
  return (
    <Anchor
      href={fileUrl('read-task-attachment', { uuid, attachmentId: id }, doctorCode)}
      download={name}
      size="sm"
      truncate
    >
      {name}{' '}
      <Text span size="xs" c="dimmed">
        {formatSize(size)}
      </Text>
    </Anchor>
  );
}

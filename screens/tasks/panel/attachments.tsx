/*
 * Shows the files of the task, lets more be added, and takes one away with a way back. The list
 * comes from `useRemaining`, which shares the state of `removals`, while newly chosen files go
 * straight to `attachFiles`. A removal opens its notice first and is then registered in
 * `removals`.
 */
import { Button, FileButton } from '@mantine/core';
import { IconPaperclip } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { TaskAttachment } from '#shared/tasks/task.ts';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { attachFiles } from '../data/attach-files.ts';
import { AttachmentChip } from './attachment-chip.tsx';
import { removals, useRemaining } from './removals.ts';
import type { SectionProps } from './task-panel.tsx';

/** The files that belong to the task itself. */
export function TaskAttachments({ task }: SectionProps) {
  const { t } = useTranslation();
  const { doctorCode } = task;
  const attachments = useRemaining(task);
  const remove = (attachment: TaskAttachment) => {
    const hideNotice = notifyWithAction(
      t('tasks.board.toastFileRemoved', 'Fichier retiré : {{name}}', { name: attachment.name }),
      {
        label: t('tasks.board.undo', 'Annuler'),
        // The undo names the removal by doctor and attachment id, the same pair that `add` gets
        // through `task` and `attachment`.
        run: () => removals.undo(doctorCode, attachment.id),
      },
    );
    // Comes after the notice, because the function that hides it is handed over together with the
    // removal.
    removals.add(task, attachment, hideNotice);
  };
  return (
    <section>
      {attachments.map((attachment) => (
        <AttachmentChip key={attachment.id} {...{ task, attachment }} onRemove={() => remove(attachment)} />
      ))}
      <FileButton multiple onChange={(files) => void attachFiles(task, files)}>
        {(props) => (
          <Button {...props} size="compact-sm" variant="subtle" leftSection={<IconPaperclip size={14} />}>
            {t('tasks.board.addFile', 'Joindre un fichier')}
          </Button>
        )}
      </FileButton>
    </section>
  );
}

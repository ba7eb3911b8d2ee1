/*
 * Lists the comments of a task with their files, and below them the field for a new one. Text and
 * files of the unsent comment live in the shared `commentDrafts`, so the field itself only keeps
 * whether it is sending. Typing, pasting, choosing and removing files all go through `write`, and
 * the Enter key and the button both end in `send`.
 */
import { Button, FileButton, Group, Stack, Text, Textarea } from '@mantine/core';
import { IconPaperclip, IconSend } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LONGEST_DESCRIPTION } from '#shared/tasks/task.ts';
import { notifyError } from '../../data/notifications.ts';
import { TaskAvatar } from '../board/task-pieces.tsx';
import { relativeTime } from '../board/times.ts';
import { commentDrafts, useCommentDraft } from '../data/comment-drafts.ts';
import { AttachmentChip, ChosenFile } from './attachment-chip.tsx';
import classes from './panel.module.css';
import type { SectionProps } from './task-panel.tsx';

/** What people have written, and the field to answer. */
export function TaskComments({ task, now, isFileOver }: SectionProps & { isFileOver: boolean }) {
  const { t } = useTranslation();
  return (
    <Stack component="section" gap="sm" aria-label={t('tasks.board.comments', 'Commentaires')}>
      {task.comments.map((comment) => (
        <div key={comment.id} className={classes.comment}>
          <Group gap="xs" mb={4}>
            <TaskAvatar
              size={20}
              {...(comment.kind === 'ai' ? { kind: 'ai' } : { kind: 'person', name: comment.authorName })}
            />
            <Text size="sm" fw={600}>
              {comment.kind === 'ai' ? t('tasks.board.aiFull', 'Assistant IA') : comment.authorName}
            </Text>
            <Text size="xs" c="dimmed" ml="auto">
              {relativeTime(comment.createdAt, now, t)}
            </Text>
          </Group>
          {comment.isHidden ? (
            <Text size="sm" c="dimmed">
              {t('tasks.board.aiHidden', 'Masqué : ce commentaire peut citer le dossier du patient.')}
            </Text>
          ) : (
            comment.text
          )}
          {comment.attachments.map((attachment) => (
            <AttachmentChip key={attachment.id} {...{ task, attachment }} />
          ))}
        </div>
      ))}
      <CommentField {...{ task, isFileOver }} />
    </Stack>
  );
}

/** The text stays with its task until it is sent, also if another task is looked at meanwhile. */
function CommentField({ task, isFileOver }: Pick<SectionProps, 'task'> & { isFileOver: boolean }) {
  const { t } = useTranslation();
  // Read from the shared store by task and not held in component state, so the field follows the
  // `task` prop when another one is opened.
  const { text, files } = useCommentDraft(task);
  const [isSending, setIsSending] = useState(false);
  // Callers pass only the part they change: typing hands over `text` alone, and adding or removing
  // a file hands over `files` alone.
  const write = (draft: Partial<{ text: string; files: File[] }>) => commentDrafts.write(task, draft);

  async function send() {
    // The button shows that it is loading, but the text field stays usable meanwhile, so a second
    // Enter would otherwise send again.
    if (isSending) return;
    setIsSending(true);
    // The failure is told and swallowed here, so the next line runs in both cases and the field
    // can send again.
    await commentDrafts.send(task).catch(notifyError);
    setIsSending(false);
  }
  // Serves as the accessible name as well as the placeholder. While a file is held over, only the
  // placeholder changes, so the name stays stable.
  const label = t('tasks.board.commentPh', 'Commenter');
  return (
    <div>
      {files.map((file, index) => (
        <ChosenFile
          key={`${file.name} ${index}`}
          file={file}
          onRemove={() => write({ files: files.toSpliced(index, 1) })}
        />
      ))}
      <Textarea
        autosize
        minRows={1}
        maxRows={8}
        aria-label={label}
        placeholder={isFileOver ? t('tasks.board.attDrop', 'Déposer pour joindre au commentaire') : label}
        title={t('tasks.board.commentKeys', 'Entrée pour envoyer, Maj+Entrée pour une nouvelle ligne')}
        maxLength={LONGEST_DESCRIPTION}
        value={text}
        onChange={(event) => write({ text: event.currentTarget.value })}
        onPaste={(event) => {
          // The clipboard's file list is copied into a plain array before it joins the draft.
          const pasted = [...event.clipboardData.files];
          // Pasted text has no files and is left to the browser, which inserts it and fires
          // `onChange` as usual.
          if (!pasted.length) return;
          // Some programs put text and a file on the clipboard together. Once the files are taken,
          // the browser must not insert the text as well.
          event.preventDefault();
          write({ files: [...files, ...pasted] });
        }}
        // Escape leaves the field, and not the dialog around it.
        data-mantine-stop-propagation
        onKeyDown={(event) => {
          // After the blur the next line returns, since the key isn't Enter.
          if (event.key === 'Escape') event.currentTarget.blur();
          // Shift+Enter keeps its default and starts a new line. An Enter during composition only
          // confirms the characters of an input method, and would send half a word if it got
          // through.
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
          // Without this the Enter would also add a line break to the text that is being sent.
          event.preventDefault();
          void send();
        }}
      />
      <Group gap="sm" mt="xs" justify="flex-end">
        <FileButton multiple onChange={(added) => write({ files: [...files, ...added] })}>
          {(props) => (
            <Button {...props} size="compact-sm" variant="subtle" leftSection={<IconPaperclip size={14} />}>
              {t('tasks.board.attachCmt', 'Fichier')}
            </Button>
          )}
        </FileButton>
        <Button
          size="compact-sm"
          variant="default"
          leftSection={<IconSend size={14} />}
          loading={isSending}
          disabled={!text.trim() && !files.length}
          onClick={() => void send()}
        >
          {t('tasks.board.send', 'Envoyer')}
        </Button>
      </Group>
    </div>
  );
}

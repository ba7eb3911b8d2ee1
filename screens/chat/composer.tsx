/*
 * Writes new messages, answers and corrections for one conversation. One field serves two texts:
 * the draft and, while `editing` is set, the text of the message under correction. Typed text and
 * attachments go to React state and to the store in outgoing.ts together. `send` either saves the
 * correction through `edit-chat-message` or puts one entry per file into `outgoing` and then
 * empties the draft. Files from the computer and documents from the record meet in `attach`, which
 * applies the limits. The draft is read at mount only, so another conversation needs a fresh
 * mount.
 */
import { Alert, Button, CloseButton, FileButton, Group, Menu, Text, Textarea } from '@mantine/core';
import { IconPaperclip, IconSend } from '@tabler/icons-react';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import {
  type ChatConversation,
  type ChatMessage,
  LONGEST_CHAT_MESSAGE,
  LONGEST_EXCERPT,
  MAX_CHAT_FILE_BYTES,
  MOST_ALBUM_FILES,
  type PracticeRole,
} from '#shared/chat/chat.ts';
import { notifyWarning } from '../data/notifications.ts';
import { useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { RecordAttachmentPicker } from '../mail/compose/record-picker.tsx';
import { useHandOver } from '../patients/open/hand-over.ts';
import { useDoctorName, usePermission } from '../shell/context.ts';
import { formatSize } from '../ui/file-size.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import classes from './chat.module.css';
import {
  type ChatAttachment,
  draftKey,
  type Editing,
  forgetEdit,
  keepDraft,
  keepDraftedFiles,
  keepEdit,
  outgoing,
  readDraft,
  readDraftedFiles,
  readEdits,
} from './outgoing.ts';
import { ChatScopeContext } from './scope.ts';

interface Props {
  doctor: string;
  account: number;
  patientName: string;
  /**
   * Null when no record is linked to the patient. Then documents from the record can't be chosen,
   * and the picker isn't rendered.
   */
  card: ChatConversation['card'];
  /** The newest message that is shown. */
  lastId: number | undefined;
  role: PracticeRole;
  onRole(role: PracticeRole): void;
  replyTo: ChatMessage | null;
  onReplyEnd(): void;
  editing: Editing | null;
  onEditEnd(): void;
}

/** Enter sends, Shift+Enter begins a new line. What is typed or attached stays with its conversation. */
export function ChatComposer(props: Props) {
  const { doctor, account, patientName, card, role, onRole, replyTo, onReplyEnd, editing, onEditEnd } = props;
  const draft = draftKey(doctor, account);
  const { t, i18n } = useTranslation();
  const { isPractice } = use(ChatScopeContext);
  const doctorName = useDoctorName();
  const mayAttachRecord = usePermission('patients.profile');
  // The initialiser runs once. A later change of doctor or account alone would leave the former
  // text in the field.
  const [text, setText] = useState(() => readDraft(draft));
  // Filled by the effect on `editing`, and held apart from `text` so that the draft survives a
  // correction made in between.
  const [edited, setEdited] = useState('');
  const [editedRole, setEditedRole] = useState<PracticeRole>('doctor');
  const [attachments, setAttachments] = useState(() => readDraftedFiles(doctor, account));
  const [isPicking, setPicking] = useState(false);
  // Ends a correction after a save or on cancel. The stored copy goes in both cases, but the
  // parent is told only if this message is the one being edited; otherwise a late answer could
  // close the correction of another message.
  function endEdit(messageId: number) {
    forgetEdit(doctor, account, messageId);
    if (editing?.id === messageId) onEditEnd();
  }
  const save = useAction('edit-chat-message', {
    doctor,
    onSuccess: (_, { messageId }) => endEdit(messageId),
  });
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!editing) return;
    // A correction begun earlier comes back as it was typed. `??` lets an empty stored text count:
    // a body "Bonjour" whose text was wiped out shows an empty field, not "Bonjour" again.
    setEdited(readEdits(doctor, account).find(({ id }) => id === editing.id)?.typed ?? editing.body);
    setEditedRole(editing.role);
  }, [editing]);
  useEffect(() => {
    // Another window shows the same draft. Once one has sent it, the other must not offer it again.
    const follow = ({ key, oldValue, newValue }: StorageEvent) => {
      // The browser fires `storage` only in the other windows. If both hold "Bonjour" and one
      // empties the draft, `oldValue` is "Bonjour" and this field empties too. If this field
      // already holds "Bonsoir", it differs from `oldValue` and is left alone. Null, for an entry
      // that doesn't exist, counts as empty text.
      if (key === draft) setText((held) => (held === (oldValue ?? '') ? (newValue ?? '') : held));
    };
    addEventListener('storage', follow);
    return () => removeEventListener('storage', follow);
  }, [draft]);
  useEffect(() => field.current?.focus(), [editing, replyTo]);
  // Typing goes on at the end of a text that was already there.
  useEffect(() => field.current?.setSelectionRange(text.length, text.length), []);

  const shown = editing ? edited : text;
  function type(typed: string) {
    if (editing) {
      setEdited(typed);
      return keepEdit(doctor, account, editing, typed);
    }
    setText(typed);
    keepDraft(draft, typed);
  }
  // The one way attachments change after mount, so that the list on screen and the stored one
  // agree.
  function keepAttachments(files: readonly ChatAttachment[]) {
    setAttachments(files);
    keepDraftedFiles(doctor, account, files);
  }
  function send() {
    const body = shown.trim();
    if (editing) {
      // A correction can't empty a message. The button is disabled in the same case, but Enter
      // comes here directly.
      if (!body) return;
      const place = { backendPatientId: account, messageId: editing.id, body, lang: i18n.language };
      // A corrected word leaves the author as he is, unless another one is chosen.
      const isOtherRole = editedRole !== editing.role;
      // Nothing is cleared here. The correction ends in `onSuccess`, so a save that fails leaves
      // the text in the field and its stored copy in place.
      save.mutate({
        ...{ ...place, sender_role: editedRole },
        sender_role_override: isOtherRole ? editedRole : undefined,
      });
      return;
    }
    if (!body && !attachments.length) return;
    const common = { senderRole: role, replyTo: replyTo && quoteOf(replyTo), after: props.lastId };
    // One id ties several files together, and the conversation view joins neighbours with the same
    // id in one bubble. A single file or a mere text gets none.
    const mediaGroupId = attachments.length > 1 ? crypto.randomUUID() : undefined;
    // The text stands with the first file.
    const parts = attachments.length ? attachments : [undefined];
    // Text without files still needs one pass, hence the list that holds just `undefined`. With
    // "Voici" and two files, index 0 carries "Voici" and the first file, index 1 an empty body and
    // the second. Each part gets its own `clientMsgId`, by which the view recognises it once it
    // has arrived.
    for (const [index, attachment] of parts.entries())
      outgoing.add(doctor, account, i18n.language, {
        ...common,
        ...{ clientMsgId: crypto.randomUUID(), body: index ? '' : body, attachment, mediaGroupId },
      });
    // Clearing comes after the parts are in `outgoing`. `editing` is null on this path, so `type`
    // empties the draft and its stored copy, not a correction.
    type('');
    keepAttachments([]);
    onReplyEnd();
  }
  function attach(some: readonly ChatAttachment[]) {
    // Documents from the record have no `file`, so there is no size to test here. A file of
    // exactly MAX_CHAT_FILE_BYTES passes.
    const tooLarge = some.filter(({ file }) => file && file.size > MAX_CHAT_FILE_BYTES);
    for (const { name } of tooLarge)
      notifyWarning(t('chat.fileTooLarge', '{{name}} est trop lourd pour la messagerie.', { name }));
    // What is already attached stands first, so the cut to MOST_ALBUM_FILES falls on the end of
    // the new files. The limit holds for the whole list, not for one choice.
    const all = [...attachments, ...some.filter((each) => !tooLarge.includes(each))];
    if (all.length > MOST_ALBUM_FILES)
      notifyWarning(
        t('chat.mostFiles', 'Un envoi compte au plus {{count}} fichiers : les autres ne sont pas joints.', {
          count: MOST_ALBUM_FILES,
        }),
      );
    keepAttachments(all.slice(0, MOST_ALBUM_FILES));
  }
  // A correction goes before an answer: with both under way, the first stop ends the correction
  // and the quoted message stays for the draft.
  const stop = () => (editing ? endEdit(editing.id) : onReplyEnd());
  const secretary = t('chat.senderSecretary', 'Secrétariat');
  const composeAs = t('chat.composeAs', 'En tant que');
  return (
    <div className={classes.composer}>
      {(editing || replyTo) && (
        <Group justify="space-between" wrap="nowrap">
          <Text size="sm" c="dimmed" truncate>
            {editing
              ? t('chat.editingMessage', 'Modification du message')
              : t('chat.replyingTo', 'Réponse à {{author}} : « {{text}} »', {
                  author: replyTo!.senderRole === 'patient' ? patientName : doctorName(doctor),
                  text: replyTo!.body ?? replyTo!.file?.name ?? '',
                })}
          </Text>
          <CloseButton aria-label={t('chat.cancel', 'Annuler')} onClick={stop} />
        </Group>
      )}
      {!editing &&
        attachments.map((attachment) => (
          <Group key={attachment.key} justify="space-between" wrap="nowrap">
            <Text size="sm" truncate>
              {attachment.name}{' '}
              <Text span c="dimmed" size="xs">
                {attachment.file
                  ? `(${t('chat.attachmentFromComputer', 'de cet ordinateur')}) ${formatSize(attachment.file.size)}`
                  : t('chat.attachmentGeneratedDocument', 'du dossier')}
              </Text>
            </Text>
            <CloseButton
              aria-label={t('chat.attachmentRemove', 'Retirer {{name}}', { name: attachment.name })}
              onClick={() => keepAttachments(attachments.filter((other) => other !== attachment))}
            />
          </Group>
        ))}
      <Group align="end" wrap="nowrap" gap="sm">
        {!editing && (
          <FileButton
            multiple
            onChange={(files) =>
              attach(files.map((file) => ({ key: crypto.randomUUID(), name: file.name, file })))
            }
          >
            {({ onClick }) => (
              <Menu position="top-start">
                <Menu.Target>
                  <Button variant="default" px="xs" aria-label={t('chat.attach', 'Joindre')}>
                    <IconPaperclip size={16} />
                  </Button>
                </Menu.Target>
                <Menu.Dropdown>
                  <Menu.Item disabled={!card || !mayAttachRecord} onClick={() => setPicking(true)}>
                    {t('chat.attachFromDossier', 'Un document du dossier')}
                    {!card && (
                      <Text size="xs">
                        {t('chat.attachFromDossierUnavailable', 'Aucune fiche n’est liée à ce patient.')}
                      </Text>
                    )}
                  </Menu.Item>
                  <Menu.Item onClick={onClick}>
                    {t('chat.attachFromComputer', 'Un fichier de cet ordinateur')}
                  </Menu.Item>
                </Menu.Dropdown>
              </Menu>
            )}
          </FileButton>
        )}
        <Textarea
          ref={field}
          flex={1}
          autoFocus
          autosize
          minRows={1}
          maxRows={6}
          maxLength={LONGEST_CHAT_MESSAGE}
          aria-label={t('chat.messagePlaceholder', 'Écrire un message')}
          placeholder={
            attachments.length && !editing
              ? t('chat.attachmentCaptionPlaceholder', 'Ajouter un texte')
              : t('chat.messagePlaceholder', 'Écrire un message')
          }
          value={shown}
          onChange={(event) => type(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key === 'Escape' && (editing || replyTo)) stop();
            // Escape leaves here too. While an input method composes a character, Enter confirms
            // it and must not send half a word.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            // Without this the Enter would also put a line break into the field.
            event.preventDefault();
            send();
          }}
        />
        <Button
          leftSection={<IconSend size={16} />}
          loading={save.isPending}
          disabled={!shown.trim() && (Boolean(editing) || !attachments.length)}
          onClick={send}
        >
          {editing
            ? t('chat.saveEdit', 'Enregistrer')
            : attachments.length
              ? t('chat.sendWithCount', 'Envoyer ({{count}})', { count: attachments.length })
              : t('chat.send', 'Envoyer')}
        </Button>
      </Group>
      {isPractice ? (
        !editing && (
          <Text size="xs" c="dimmed">
            {composeAs} {secretary}
          </Text>
        )
      ) : (
        <Group gap="xs">
          <Text size="xs" c="dimmed">
            {editing ? t('chat.editAs', 'De la part de') : composeAs}
          </Text>
          <SegmentedControl
            size="xs"
            aria-label={composeAs}
            value={editing ? editedRole : role}
            onChange={(chosen) => {
              // The choice belongs to this one message until it is saved. It must not reach
              // `onRole`, which changes the role for what is written next.
              if (editing) return setEditedRole(chosen as PracticeRole);
              onRole(chosen as PracticeRole);
            }}
            data={[
              { value: 'doctor', label: doctorName(doctor) },
              { value: 'secretary', label: secretary },
            ]}
          />
        </Group>
      )}
      {isPicking && card && (
        <RecordAttachmentPicker
          from="get-chat-documents"
          notice={<MissingSignature doctor={doctor} />}
          patient={{ doctor, patientId: card.id, name: card.name, birthDate: card.birthDate }}
          onClose={() => setPicking(false)}
          onAttach={(items) => {
            setPicking(false);
            // `flatMap` converts and filters at once: a document becomes an attachment with a
            // `mark` in place of a `file`, and an item of another kind yields an empty list and
            // drops out.
            attach(
              items.flatMap((item) =>
                item.kind === 'document'
                  ? {
                      ...{ key: crypto.randomUUID(), name: item.name },
                      mark: {
                        kind: item.mark.kind,
                        documentId: item.mark.documentId,
                        addressee: item.mark.addressee,
                        localPatientId: card.id,
                      },
                    }
                  : [],
              ),
            );
          }}
        />
      )}
    </div>
  );
}

/** Documents are printed with the doctor's signature, if there is one. */
function MissingSignature({ doctor }: { doctor: string }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const handOver = useHandOver();
  // Compared with `doctor` on the click: if they are equal, this window goes to the route itself,
  // otherwise the route is handed over for that doctor.
  const own = use(WindowDoctor);
  const mayAdd = usePermission('settings.access');
  const { data } = useAnswer('get-chat-signature-status', {}, { doctor });
  // Only a plain `false` shows the notice. As long as there is no answer, `data` is undefined and
  // nothing flashes up.
  if (data?.hasSignature !== false) return null;
  const route = '/settings/document-signature';
  return (
    <Alert color="yellow">
      <Group justify="space-between">
        {t(
          'chat.signatureMissingBanner',
          'Ce médecin n’a pas encore de signature : les documents partent sans elle.',
        )}
        {mayAdd && (
          <Button
            size="xs"
            variant="default"
            onClick={() => (own === doctor ? void navigate(route) : handOver(doctor, { route }))}
          >
            {t('chat.signatureMissingAction', 'Ajouter la signature')}
          </Button>
        )}
      </Group>
    </Alert>
  );
}

/**
 * Reduces the answered message to its id and an excerpt cut at LONGEST_EXCERPT. A message without
 * a body is quoted by the name of its file, and one with neither by an empty text.
 */
const quoteOf = ({ id, body, file }: ChatMessage) => ({
  id,
  excerpt: (body ?? file?.name ?? '').slice(0, LONGEST_EXCERPT),
});

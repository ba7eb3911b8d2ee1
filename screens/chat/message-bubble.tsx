import { ActionIcon, Anchor, Badge, Button, Group, Loader, Menu } from '@mantine/core';
import { IconDots, IconFile } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ChatMessage, chatReactions, type PracticeRole } from '#shared/chat/chat.ts';
import { groupBy } from '#shared/group-by.ts';
import { fileUrl, useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { formatSize } from '../ui/file-size.ts';
import classes from './chat.module.css';
import { ChatFileDialog } from './file-dialog.tsx';
import { type Outgoing, outgoing } from './outgoing.ts';
import { useDoctorName } from './scope.ts';

interface Props {
  message: ChatMessage;
  /** The messages whose files stand in this bubble, its own included. */
  album: readonly ChatMessage[];
  doctor: string;
  account: number;
  /** As whom the reader writes. */
  role: PracticeRole;
  patientName: string;
  cardId: number | null;
  isHighlighted: boolean;
  quoted: ChatMessage | undefined;
  onQuote(id: number): void;
  onReact(emoji: string | null): void;
  onReply(): void;
  onEdit(): void;
  onDelete(id: number): void;
  onBroadcast(focus: { id: number; isDeleting: boolean }): void;
}

const pictures = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'avif'];

export function MessageBubble(props: Props) {
  const { message, album, doctor, account, patientName, isHighlighted, quoted, onQuote, onBroadcast } = props;
  const { t } = useTranslation();
  const doctorName = useDoctorName();
  const [opened, open] = useState<ChatMessage | null>(null);
  const { body, deletedAt, isBroadcast, broadcastId, senderRole, createdAt, editedAt } = message;
  const isGone = !album.length && (Boolean(deletedAt) || message.decryptFailed || !body);
  const isOwn = senderRole !== 'patient';
  const authorOf = (role: ChatMessage['senderRole']) =>
    role === 'patient' ? patientName : doctorName(doctor);
  const facts = [
    timeOf(createdAt),
    isBroadcast && t('chat.broadcastTag', 'À tous les patients'),
    senderRole === 'secretary' && !isBroadcast && t('chat.senderSecretary', 'Secrétariat'),
    senderRole === 'assistant' && t('chat.senderAssistant', 'Assistant'),
    editedAt && !isGone && t('chat.edited', 'modifié'),
  ].filter(Boolean);
  const text = isGone
    ? deletedAt
      ? t('chat.messageDeleted', 'Message supprimé')
      : t('chat.messageUnavailable', 'Ce message ne peut plus être lu ici.')
    : body;
  return (
    <article
      ref={(bubble) => {
        if (isHighlighted) bubble?.scrollIntoView({ block: 'nearest' });
      }}
      className={`${classes.bubble} ${isBroadcast ? classes.broadcast : ''} ${isGone ? classes.unavailable : ''}`}
      data-own={isOwn || undefined}
      data-role={isBroadcast ? undefined : (senderRole ?? undefined)}
      data-highlighted={isHighlighted || undefined}
    >
      {!isGone && message.replyToMessageId && (
        <button type="button" className={classes.quote} onClick={() => onQuote(message.replyToMessageId!)}>
          <b>{authorOf(quoted?.senderRole ?? null)}</b>
          <br />
          {quoted?.deletedAt
            ? t('chat.messageDeleted', 'Message supprimé')
            : (quoted?.body ?? message.replyToExcerpt ?? quoted?.file?.name)}
        </button>
      )}
      {album.length > 0 && (
        <div className={album.length > 1 ? classes.album : undefined}>
          {album.map((each) => (
            <FileButton
              key={each.id}
              file={each.file!}
              url={fileUrl('get-chat-file', { backendPatientId: account, messageId: each.id }, doctor)}
              onOpen={() => open(each)}
            />
          ))}
        </div>
      )}
      {text}
      {message.isOutdated && (
        <div className={classes.facts}>
          {t('chat.outdated', 'Corrigé depuis : la correction ne peut pas être lue ici.')}
        </div>
      )}
      <div className={classes.facts}>
        {facts.join(' · ')}
        {isBroadcast && broadcastId && !deletedAt && (
          <>
            <Anchor
              component="button"
              size="xs"
              onClick={() => onBroadcast({ id: broadcastId, isDeleting: false })}
            >
              {t('chat.broadcastEdit', 'Modifier')}
            </Anchor>
            <Anchor
              component="button"
              size="xs"
              onClick={() => onBroadcast({ id: broadcastId, isDeleting: true })}
            >
              {t('chat.broadcastDelete', 'Supprimer')}
            </Anchor>
          </>
        )}
        <Reactions {...props} />
        {!deletedAt && !isBroadcast && <Actions {...props} isOwn={isOwn} />}
      </div>
      {opened && <ChatFileDialog {...props} message={opened} onClose={() => open(null)} />}
    </article>
  );
}

function timeOf(moment: string | null): string {
  // The service gives UTC without saying so.
  const date = new Date(`${(moment ?? '').replace(' ', 'T').replace(/Z$/, '')}Z`);
  if (Number.isNaN(date.getTime())) return '';
  const isToday = date.toDateString() === new Date().toDateString();
  const time = date.toTimeString().slice(0, 5);
  return isToday ? time : `${date.toLocaleDateString('fr-FR')} ${time}`;
}

function FileButton({
  file,
  url,
  onOpen,
}: {
  file: NonNullable<ChatMessage['file']>;
  url: string;
  onOpen(): void;
}) {
  const [isBroken, setBroken] = useState(false);
  if (pictures.includes(file.extension?.toLowerCase() ?? '') && !isBroken)
    return (
      <button type="button" className={classes.picture} aria-label={file.name} onClick={onOpen}>
        <img src={url} alt="" loading="lazy" onError={() => setBroken(true)} />
      </button>
    );
  return (
    <Button
      variant="default"
      leftSection={<IconFile size={16} />}
      maw="100%"
      title={file.name}
      onClick={onOpen}
    >
      {file.name} · {formatSize(file.size)}
    </Button>
  );
}

function Reactions({ message, role, onReact }: Props) {
  const byEmoji = groupBy(message.reactions, ({ emoji }) => emoji);
  return [...byEmoji].map(([emoji, given]) => {
    const isMine = given.some(({ reactor }) => reactor === role);
    return (
      <Badge
        key={emoji}
        component="button"
        size="sm"
        variant={isMine ? 'filled' : 'light'}
        aria-pressed={isMine}
        onClick={() => onReact(isMine ? null : emoji)}
        style={{ cursor: 'pointer' }}
      >
        {emoji} {given.length}
      </Badge>
    );
  });
}

function Actions({ message, role, isOwn, onReact, onReply, onEdit, onDelete }: Props & { isOwn: boolean }) {
  const { t } = useTranslation();
  const mine = message.reactions.find(({ reactor }) => reactor === role)?.emoji;
  const { body, file, decryptFailed } = message;
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <ActionIcon size="xs" aria-label={t('chat.messageActions', 'Actions du message')}>
          <IconDots size={14} />
        </ActionIcon>
      </Menu.Target>
      <Menu.Dropdown>
        <Group gap={0} wrap="nowrap">
          {chatReactions.map((emoji) => (
            <Menu.Item
              key={emoji}
              aria-pressed={mine === emoji}
              onClick={() => onReact(mine === emoji ? null : emoji)}
            >
              {emoji}
            </Menu.Item>
          ))}
        </Group>
        <Menu.Item onClick={onReply}>{t('chat.reply', 'Répondre')}</Menu.Item>
        {body && !decryptFailed && (
          <Menu.Item onClick={() => void navigator.clipboard.writeText(body)}>
            {t('chat.copyText', 'Copier le texte')}
          </Menu.Item>
        )}
        {isOwn && body && !file && (
          <Menu.Item onClick={onEdit}>{t('chat.editMessage', 'Modifier')}</Menu.Item>
        )}
        {isOwn && (
          <Menu.Item color="red" onClick={() => onDelete(message.id)}>
            {t('chat.deleteMessage', 'Supprimer')}
          </Menu.Item>
        )}
      </Menu.Dropdown>
    </Menu>
  );
}

/** A message on its way, or one that didn't arrive. */
export function OutgoingBubble({
  message,
  doctor,
  account,
}: {
  message: Outgoing;
  doctor: string;
  account: number;
}) {
  const { t, i18n } = useTranslation();
  const forget = useAction('forget-chat-message', { doctor });
  const { clientMsgId, body, attachment, status, error } = message;
  return (
    <article className={classes.bubble} data-own data-role={message.senderRole}>
      {[attachment?.name, body].filter(Boolean).join('\n')}
      <div className={classes.facts} role="status">
        {status === 'sending' ? (
          <>
            <Loader size={12} /> {t('chat.statusSending', 'Envoi…')}
          </>
        ) : (
          <>
            {t('chat.statusError', 'Pas envoyé.')} {error && errorText(error)}
            <Anchor
              component="button"
              size="xs"
              onClick={() => outgoing.add(doctor, account, i18n.language, message)}
            >
              {t('chat.statusRetry', 'Réessayer')}
            </Anchor>
            <Anchor
              component="button"
              size="xs"
              onClick={() => {
                outgoing.remove(`${doctor}:${account}`, clientMsgId);
                forget.mutate({ clientMsgId });
              }}
            >
              {t('chat.discard', 'Abandonner')}
            </Anchor>
          </>
        )}
      </div>
    </article>
  );
}

/*
 * Draws the bubbles of a conversation: `MessageBubble` for what is stored, `OutgoingBubble` for
 * what is still being sent or has failed. A stored bubble can stand for several messages, when
 * files were sent together, and its reactions are then gathered from the whole album. Quoting,
 * reacting, editing and deleting go up through callbacks, while the bubble itself keeps only which
 * file is open and where its menu was called up. An outgoing bubble talks to the `outgoing` store
 * directly, to retry or to discard.
 */
import { ActionIcon, Anchor, Badge, Button, Group, Loader, Menu, Text } from '@mantine/core';
import { IconDots, IconFile } from '@tabler/icons-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type ChatMessage, chatReactions, type PracticeRole } from '#shared/chat/chat.ts';
import { localDay, parseMoment, printedDay } from '#shared/dates.ts';
import { groupBy } from '#shared/group-by.ts';
import { fetchFile, Refusal } from '../data/bridge.ts';
import { fileUrl, useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { useDoctorName } from '../shell/context.ts';
import { formatSize } from '../ui/file-size.ts';
import classes from './chat.module.css';
import { ChatFileDialog } from './file-dialog.tsx';
import { type Outgoing, outgoing } from './outgoing.ts';
import { rowKey } from './scope.ts';

interface Props {
  message: ChatMessage;
  /** The messages whose files stand in this bubble. */
  album: readonly ChatMessage[];
  doctor: string;
  account: number;
  /** As whom the reader writes. */
  role: PracticeRole;
  patientName: string;
  cardId: number | null;
  /** A message that was looked up. */
  highlighted: number | null;
  /**
   * Undefined when the quoted message isn't at hand. The quote then shows the excerpt kept in the
   * reply. Otherwise the quoted text comes first, then the excerpt, then the file's name.
   */
  quoted: ChatMessage | undefined;
  onQuote(id: number): void;
  /**
   * A null emoji takes the reaction back.
   */
  onReact(messageId: number, emoji: string | null): void;
  onReply(): void;
  onEdit(): void;
  onDelete(id: number): void;
  onBroadcast(focus: { id: number; isDeleting: boolean }): void;
}

/**
 * Compared with a lower-cased extension without its dot, so new entries must be written that way.
 * What is in neither list appears as a button with its name and size.
 */
const pictures = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'avif'];
const scans = ['tif', 'tiff'];
const THUMBNAIL_WIDTH = 480;

export function MessageBubble(props: Props) {
  const { message, album, doctor, account, patientName, highlighted, quoted, onQuote, onBroadcast } = props;
  const { t } = useTranslation();
  const doctorName = useDoctorName();
  // The one message of the album whose file is open. It replaces `message` in the props handed to
  // the dialog, so deleting there concerns that file alone and not the whole bubble.
  const [opened, open] = useState<ChatMessage | null>(null);
  const [menuAt, setMenuAt] = useState<Point | null>(null);
  const bubble = useRef<HTMLElement>(null);
  // A looked-up file may be any one of the album, so all their ids count. With an album of 11, 12
  // and 13, looking up 12 highlights this bubble.
  const isHighlighted = [message, ...album].some(({ id }) => id === highlighted);
  // Runs when the highlight comes or goes, not on each render, so new messages don't pull the
  // reader back here. `nearest` leaves the list still if the bubble is already in full view.
  useEffect(() => {
    if (isHighlighted) bubble.current?.scrollIntoView({ block: 'nearest' });
  }, [isHighlighted]);
  const { body, deletedAt, isBroadcast, broadcastId, senderRole, createdAt, editedAt } = message;
  // Files keep a bubble alive: a picture without a caption has an empty body, yet there is
  // something to show. Only without an album does a deleted, undecryptable or empty message get a
  // substitute text.
  const isGone = !album.length && (Boolean(deletedAt) || message.decryptFailed || !body);
  // Everyone but the patient writes for the practice, also a secretary or an assistant. `authorOf`
  // names them all by the doctor, and `SenderBadge` tells these two roles apart.
  const isOwn = senderRole !== 'patient';
  const authorOf = (role: ChatMessage['senderRole']) =>
    role === 'patient' ? patientName : doctorName(doctor);
  // Missing facts are dropped before joining, so no stray separator appears. An unreadable time
  // gives an empty string and falls out the same way.
  const facts = [
    timeOf(createdAt),
    isBroadcast && t('chat.broadcastTag', 'À tous les patients'),
    editedAt && !isGone && t('chat.edited', 'modifié'),
  ].filter(Boolean);
  // Broadcasts have their own links for editing and deleting, which go by `broadcastId` and not by
  // the message's id.
  const hasActions = !deletedAt && !isBroadcast;
  const text = isGone
    ? deletedAt
      ? isBroadcast
        ? t('chat.broadcastDeleted', 'Message à tous supprimé')
        : t('chat.messageDeleted', 'Message supprimé')
      : t('chat.messageUnavailable', 'Ce message ne peut plus être lu ici.')
    : body;
  return (
    <article
      ref={bubble}
      className={`${classes.bubble} ${isBroadcast ? classes.broadcast : ''} ${isGone ? classes.unavailable : ''}`}
      data-own={(isOwn && !isBroadcast) || undefined}
      data-role={isBroadcast ? undefined : (senderRole ?? undefined)}
      data-highlighted={isHighlighted || undefined}
      onContextMenu={(event) => {
        // Without actions the event is left alone, and the browser's own menu opens as usual.
        if (!hasActions) return;
        event.preventDefault();
        setMenuAt({ x: event.clientX, y: event.clientY });
      }}
    >
      {!isBroadcast && <SenderBadge role={senderRole} />}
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
          <Group gap="sm">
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
          </Group>
        )}
        <Reactions {...props} />
        {hasActions && <Actions {...props} isOwn={isOwn} />}
        {menuAt && <Actions {...props} isOwn={isOwn} at={menuAt} onClose={() => setMenuAt(null)} />}
      </div>
      {opened && <ChatFileDialog {...props} message={opened} onClose={() => open(null)} />}
    </article>
  );
}

function SenderBadge({ role }: { role: ChatMessage['senderRole'] }) {
  const { t } = useTranslation();
  if (role !== 'secretary' && role !== 'assistant') return null;
  const isSecretary = role === 'secretary';
  return (
    <div className={classes.facts}>
      <Badge size="xs" variant="filled" color={isSecretary ? 'violet' : 'teal.9'} aria-hidden>
        {isSecretary ? 'S' : 'AI'}
      </Badge>
      {isSecretary ? t('chat.senderSecretary', 'Secrétariat') : t('chat.senderAssistant', 'Assistant')}
    </div>
  );
}

/**
 * Gives "14:05" for today and puts the day in front for any other date. `toTimeString` starts with
 * hours, minutes and seconds in local time, so its first five characters are the time wanted. A
 * moment that can't be parsed gives an empty string.
 */
function timeOf(moment: string | null): string {
  const date = parseMoment(moment);
  if (!date) return '';
  const time = date.toTimeString().slice(0, 5);
  return localDay(date) === localDay() ? time : `${printedDay(localDay(date))} ${time}`;
}

/** No browser shows a TIFF by itself. */
function FirstPage({ url, onFailed }: { url: string; onFailed(): void }) {
  const place = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    // Aborted when the url changes or the bubble goes. It stops the download, and it also marks a
    // drawing that ends too late.
    const closing = new AbortController();
    async function draw() {
      // The decoder and the file are fetched side by side, and the decoder is loaded only once a
      // scan has to be shown.
      const [{ openTiff }, blob] = await Promise.all([
        import('../files/preview/tiff.ts'),
        fetchFile(url, closing.signal),
      ]);
      const tiff = openTiff(blob);
      try {
        const page = await (await tiff.pages).draw(1, THUMBNAIL_WIDTH);
        // The page may be finished after the url has changed. Without this check an old drawing
        // could replace the new one.
        if (!closing.signal.aborted) place.current?.replaceChildren(page);
      } finally {
        // Closed whether or not the drawing worked, since the opened file is needed for this one
        // page only.
        tiff.close();
      }
    }
    // An abort also ends up here as an error. It must not count as a broken file, or leaving the
    // page would switch the thumbnail to a plain button.
    draw().catch(() => closing.signal.aborted || onFailed());
    return () => closing.abort();
  }, [url]);
  return <span ref={place} />;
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
  // Set when the picture or scan can't be shown. The file then falls back to the named button,
  // from which it can still be opened.
  const [isBroken, setBroken] = useState(false);
  // "JPG" and "jpg" are the same here. A file without an extension gets an empty string, which is
  // in neither list, and so the plain button.
  const extension = file.extension?.toLowerCase() ?? '';
  const isScan = scans.includes(extension);
  if ((isScan || pictures.includes(extension)) && !isBroken)
    return (
      <button type="button" className={classes.picture} aria-label={file.name} onClick={onOpen}>
        {isScan ? (
          <FirstPage url={url} onFailed={() => setBroken(true)} />
        ) : (
          <img src={url} alt="" loading="lazy" onError={() => setBroken(true)} />
        )}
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

/** Each role's reaction, and the message that carries it. Files sent together share theirs. */
function reactionsOf({ message, album }: Pick<Props, 'message' | 'album'>) {
  // An album of one isn't searched: its reactions are read from `message` itself.
  const messages = album.length > 1 ? album : [message];
  const all = messages.flatMap(({ id, reactions }) => reactions.map((each) => ({ ...each, messageId: id })));
  // Keeps the first reaction of each reactor, in album order. If the doctor reacted to both 11 and
  // 12, only the one on 11 remains, and the count shows 1 and not 2.
  return all.filter(({ reactor }, at) => all.findIndex((each) => each.reactor === reactor) === at);
}

function Reactions(props: Props) {
  const { message, role, onReact } = props;
  const reactions = reactionsOf(props);
  // In an album the reader's reaction may stand on another file than the first. If it is on 12, a
  // change must go to 12, or he would end up with two. Without one, the bubble's own message takes
  // it.
  const own = reactions.find(({ reactor }) => reactor === role)?.messageId ?? message.id;
  const byEmoji = groupBy(reactions, ({ emoji }) => emoji);
  return [...byEmoji].map(([emoji, given]) => {
    // Pressing one's own emoji sends null and withdraws it. Pressing another's sends that emoji as
    // the reader's reaction.
    const isMine = given.some(({ reactor }) => reactor === role);
    return (
      <Badge
        key={emoji}
        component="button"
        size="sm"
        variant={isMine ? 'filled' : 'light'}
        aria-pressed={isMine}
        onClick={() => onReact(own, isMine ? null : emoji)}
        style={{ cursor: 'pointer' }}
      >
        {emoji} {given.length}
      </Badge>
    );
  });
}

interface Point {
  x: number;
  y: number;
}
interface ActionsProps extends Props {
  isOwn: boolean;
  /** Where a right click opened the menu. Otherwise a button does. */
  at?: Point;
  onClose?(): void;
}

/**
 * One menu in two forms. With `at` it is opened at once and held open until `onClose`, hanging
 * from a one-pixel element at the pointer. Without it the menu opens and closes by its own button.
 * Editing is offered only for the practice's own text without a file. Deleting is left out for an
 * album of two or more, where each file is deleted from its dialog.
 */
function Actions(props: ActionsProps) {
  const { message, album, role, isOwn, at, onClose, onReact, onReply, onEdit, onDelete } = props;
  const { t } = useTranslation();
  // The same choice as in `Reactions`: the message that already carries the reader's reaction
  // receives the change.
  const mine = reactionsOf(props).find(({ reactor }) => reactor === role);
  const { body, file, decryptFailed } = message;
  return (
    <Menu position={at ? 'bottom-start' : 'bottom-end'} {...(at && { opened: true, onClose })}>
      <Menu.Target>
        {at ? (
          <span style={{ position: 'fixed', left: at.x, top: at.y, width: 1, height: 1 }} />
        ) : (
          <ActionIcon size="xs" aria-label={t('chat.messageActions', 'Actions du message')}>
            <IconDots size={14} />
          </ActionIcon>
        )}
      </Menu.Target>
      <Menu.Dropdown>
        <Group gap={0} wrap="nowrap">
          {chatReactions.map((emoji) => (
            <Menu.Item
              key={emoji}
              aria-pressed={mine?.emoji === emoji}
              bg={mine?.emoji === emoji ? 'var(--mantine-primary-color-light)' : undefined}
              onClick={() => onReact(mine?.messageId ?? message.id, mine?.emoji === emoji ? null : emoji)}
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
        {isOwn && album.length < 2 && (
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
  // The error names what the practice has written since.
  const isOvertaken = error instanceof Refusal && error.code === 'chat_overtaken';
  // For an overtaken message the retry starts from the practice's message named in the refusal. If
  // the text was written after 40 and the refusal names 45, "send anyway" goes out with 45, so
  // that same message doesn't stand in its way again.
  const after = isOvertaken ? Number(error.detail.after) : message.after;
  // After a restart the chosen `File` is gone, so there is nothing left to send and no retry is
  // offered. A document from the record keeps its `mark` and can be sent again.
  const isFileGone = attachment && !attachment.file && !attachment.mark;
  return (
    <article className={classes.bubble} data-own data-role={message.senderRole}>
      {[attachment?.name, body].filter(Boolean).join('\n')}
      <div className={classes.facts} role="status">
        {status === 'sent' ? (
          <Text span size="xs" c="green">
            {t('chat.statusSent', 'Envoyé')}
          </Text>
        ) : status === 'sending' ? (
          <>
            <Loader size={12} />{' '}
            {attachment ? t('chat.statusUploading', 'Envoi du fichier…') : t('chat.statusSending', 'Envoi…')}
          </>
        ) : (
          <>
            {timeOf(message.writtenAt)} {t('chat.statusError', 'Pas envoyé.')} {error && errorText(error)}
            {isFileGone ? (
              t('chat.attachAgain', 'Joignez ce fichier à nouveau.')
            ) : (
              <Anchor
                component="button"
                size="xs"
                onClick={() => outgoing.retry(doctor, account, i18n.language, { ...message, after })}
              >
                {isOvertaken
                  ? t('chat.sendAnyway', 'Envoyer quand même')
                  : t('chat.statusRetry', 'Réessayer')}
              </Anchor>
            )}
            <Anchor
              component="button"
              size="xs"
              onClick={() => {
                // The bubble and its kept copy go at once, without waiting for the answer to
                // `forget`.
                outgoing.remove(rowKey(doctor, account), clientMsgId);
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

/*
 * Shows one conversation with its header, its messages and the composer, and carries out what
 * these ask for. Messages come from `get-chat-messages`, whose `limit` grows to reach earlier
 * ones; what is on its way comes from the `outgoing` store and stands below them until the page
 * contains it. The view holds the state that bubbles and composer share: role, quoted message,
 * message under correction. `fromEnd` records how far the reader is from the bottom, and the
 * scroll effects rely on it. Much of the state is set up at mount, so another conversation needs a
 * fresh mount.
 */
import { Alert, Badge, Button, Menu, Text } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { Fragment, use, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatConversation, ChatMessage, PracticeRole } from '#shared/chat/chat.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { useSlice } from '../data/observable.ts';
import { useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { useOpenPatient } from '../patients/current-patient.ts';
import { useHandOver } from '../patients/open/hand-over.ts';
import { useDoctorName, usePermission } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Answered } from '../ui/pages/states.tsx';
import type { BroadcastFocus } from './broadcasts-dialog.tsx';
import classes from './chat.module.css';
import { ChatComposer } from './composer.tsx';
import { MessageBubble, OutgoingBubble } from './message-bubble.tsx';
import { type Editing, forgetEdit, outgoing, readEdits } from './outgoing.ts';
import { type ChatRow, ChatScopeContext, rowKey, useLastRole } from './scope.ts';

const PAGE = 50;
/** So near to the last message, a reader wants to see the next one. */
const AT_END = 24;
/** How often a service that doesn't answer is asked again. */
const OFFLINE_MS = 30_000;
const HIGHLIGHT_MS = 2500;

interface Props {
  doctor: string;
  account: number;
  /** Undefined for a patient to whom nobody has written yet. */
  row: ChatRow | undefined;
  onBroadcast(focus: BroadcastFocus): void;
}

/** One conversation, the newest message at the bottom. */
export function ConversationView({ doctor, account, row, onBroadcast }: Props) {
  const { t } = useTranslation();
  const { isPractice } = use(ChatScopeContext);
  const [limit, setLimit] = useState(PAGE);
  const page = useAnswer(
    'get-chat-messages',
    { backendPatientId: account, limit },
    // The messages stay while earlier ones are read.
    {
      doctor,
      placeholderData: (before) => before,
      // Asks again after 30 seconds as long as the answer says offline; the first answer that
      // doesn't stops the clock.
      refetchInterval: ({ state }) => (state.data?.isOffline ? OFFLINE_MS : false),
    },
  );
  const linked = useAnswer('get-chat-card', { backendPatientId: account }, { doctor });
  const [lastRole, rememberRole] = useLastRole();
  // In the practice scope one writes as the secretary, and the composer offers no other choice
  // there. Elsewhere the conversation starts with the role last remembered.
  const [role, setRole] = useState<PracticeRole>(isPractice ? 'secretary' : lastRole);
  const [replyTo, setReplyTo] = useState<ChatMessage | null>(null);
  // A correction left unfinished is taken up again on opening; of several, the first that
  // `readEdits` gives.
  const [editing, setEditing] = useState<Editing | null>(() => readEdits(doctor, account)[0] ?? null);
  const [highlighted, setHighlighted] = useState<number | null>(null);
  const key = rowKey(doctor, account);
  const sending = useSlice(outgoing, ({ messages }) => messages[key]) ?? [];
  const remove = useAction('delete-chat-message', {
    doctor,
    onSuccess(_, { messageId }) {
      forgetEdit(doctor, account, messageId);
      setEditing((now) => (now?.id === messageId ? null : now));
    },
  });
  const react = useAction('set-chat-reaction', { doctor });
  // A failure stays silent, as no one pressed a button for this. The effect below tries again when
  // a message arrives or the window becomes visible.
  const read = useAction('mark-chat-read', { doctor, onError: () => {} });

  const messages = page.data?.messages;
  const lastId = messages?.at(-1)?.id;
  /** What has arrived shows as sent until it stands among the messages. */
  const waiting = sending.filter(
    ({ sentId, clientMsgId }) =>
      (!sentId || sentId > (lastId ?? 0)) && !messages?.some((each) => each.clientMsgId === clientMsgId),
  );
  // Drops from the store what the page has caught up with. With `lastId` 40, a message sent as 41
  // stays in `waiting`; once the page ends at 41, it leaves `waiting` and is removed here. An
  // entry without `sentId` stays unless the page already holds its `clientMsgId`.
  useEffect(() => {
    for (const each of sending) if (!waiting.includes(each)) outgoing.remove(key, each.clientMsgId);
  }, [lastId, sending.length]);
  const unread = row?.conversation.doctor_unread_count ?? 0;
  /** Where the reader stood when the conversation was opened: reading it must not move the line. */
  const [firstNew] = useState(() => (unread ? (row?.conversation.doctor_last_read_message_id ?? 0) : null));
  useEffect(() => {
    // Reading counts only while the window is visible. A message that arrives behind another tab
    // is marked when the reader comes back, which is why visibility is listened to.
    const markRead = () => {
      if (unread && lastId && document.visibilityState === 'visible')
        read.mutate({ backendPatientId: account, last_read_message_id: lastId });
    };
    markRead();
    document.addEventListener('visibilitychange', markRead);
    return () => document.removeEventListener('visibilitychange', markRead);
  }, [unread, lastId]);

  const scroller = useRef<HTMLDivElement>(null);
  // Pixels between the visible part and the bottom, 0 at the start. It is a ref, so scrolling
  // causes no new render. Just after new content is laid out it still holds the distance from
  // before, and the effects need that one.
  const fromEnd = useRef(0);
  const firstId = messages?.[0]?.id;
  // Runs before the browser paints, so nothing jumps. At a height of 2000, a view of 500 and
  // `scrollTop` 100, `fromEnd` is 1400. Earlier messages add 1000: 3000 - 500 - 1400 gives 1100,
  // and the same message stays in place.
  useLayoutEffect(() => {
    const { current } = scroller;
    // Earlier messages come in above what is being read, and new ones below the last.
    if (current) current.scrollTop = current.scrollHeight - current.clientHeight - fromEnd.current;
  }, [firstId]);
  // New content is followed only for a reader who was near the end; one who reads further up stays
  // put. The browser clamps `scrollTop`, so setting it to the full height means the bottom.
  useLayoutEffect(() => {
    const { current } = scroller;
    if (current && fromEnd.current < AT_END) current.scrollTop = current.scrollHeight;
  }, [lastId, waiting.length]);
  useEffect(() => {
    // The composer grows with its text and its files.
    const observer = new ResizeObserver(([pane]) => {
      if (pane && fromEnd.current < AT_END) pane.target.scrollTop = pane.target.scrollHeight;
    });
    if (scroller.current) observer.observe(scroller.current);
    return () => observer.disconnect();
  }, []);
  // A full page hints at more: 50 messages at a limit of 50 offer the button, 37 mean the
  // beginning is reached. If there are exactly 50 in all, the next page is no longer than this one
  // and the button goes.
  const hasEarlier = (messages?.length ?? 0) >= limit;
  useEffect(() => {
    if (!highlighted) return;
    // The message that was answered may be long ago.
    if (!messages?.some(({ id }) => id === highlighted) && hasEarlier) return setLimit(limit * 2);
    // Reached once the message is there or the page isn't full. Before that the limit doubles, 50,
    // 100, 200, and each longer page changes `messages` and so runs this effect again.
    const timer = setTimeout(() => setHighlighted(null), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlighted, messages]);

  async function removeMessage(messageId: number) {
    const isSure = await confirm({
      title: t('chat.deleteTitle', 'Supprimer ce message ?'),
      message: t('chat.deleteAbout', 'Le patient ne le verra plus.'),
      yes: t('chat.deleteMessage', 'Supprimer'),
    });
    if (isSure) remove.mutate({ backendPatientId: account, messageId });
  }
  // With 12 as the last read id and messages 10, 12, 15 and 17, the index is 2 and the line stands
  // above 15. If nothing was unread on opening, -1 matches no index.
  const firstNewIndex = firstNew === null ? -1 : (messages ?? []).findIndex(({ id }) => id > firstNew);
  // What the back end kept from an earlier day; what was sent from here is in `waiting`.
  const unsent = (page.data?.unsent ?? []).filter(
    ({ clientMsgId }) => !waiting.some((each) => each.clientMsgId === clientMsgId),
  );
  // The card asked for separately goes first, and the one from the row bridges the wait. Null
  // leaves the header without a birth date and without the button to the record.
  const card = linked.data ?? row?.conversation.card ?? null;
  const patientName = card?.name ?? t('chat.patientFallbackName', 'Patient {{id}}', { id: account });
  return (
    <>
      <Header {...{ doctor, account, row, card, patientName }} />
      {page.data?.isOffline && (
        <Alert color="yellow" m="sm">
          {t('chat.offline', 'Le service ne répond pas : voici les messages déjà lus.')}
        </Alert>
      )}
      <div
        ref={scroller}
        className={classes.messages}
        role="log"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll the messages
        tabIndex={0}
        // A picture takes its place only once it is there.
        onLoadCapture={({ currentTarget }) => {
          // `load` doesn't bubble, so the pane catches it in the capture phase.
          if (fromEnd.current < AT_END) currentTarget.scrollTop = currentTarget.scrollHeight;
        }}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          fromEnd.current = scrollHeight - scrollTop - clientHeight;
        }}
      >
        <Answered by={page}>
          {({ messages }) => (
            <>
              {hasEarlier && (
                <Button variant="subtle" loading={page.isFetching} onClick={() => setLimit(limit + PAGE)}>
                  {t('chat.earlier', 'Messages précédents')}
                </Button>
              )}
              {messages.map((first, index) => {
                if (isFollowing(messages, index)) return null;
                const album = albumFrom(messages, index);
                // If the first file was deleted, the next one left stands for the album, and
                // answer and correction refer to it. A plain text has an empty album and stands
                // for itself.
                const message = album[0] ?? first;
                return (
                  <Fragment key={first.id}>
                    {index === firstNewIndex && (
                      <div className={classes.divider}>
                        {t('chat.newMessagesDivider', 'Nouveaux messages')}
                      </div>
                    )}
                    <MessageBubble
                      {...{ message, album, doctor, account, role, patientName, highlighted }}
                      cardId={card?.id ?? null}
                      quoted={messages.find(({ id }) => id === message.replyToMessageId)}
                      onQuote={setHighlighted}
                      onReact={(messageId, emoji) =>
                        react.mutate({ backendPatientId: account, messageId, emoji, sender_role: role })
                      }
                      onReply={() => setReplyTo(message)}
                      onEdit={() =>
                        setEditing({
                          id: message.id,
                          body: message.body ?? '',
                          role: message.senderRole === 'secretary' ? 'secretary' : 'doctor',
                        })
                      }
                      onDelete={(id) => void removeMessage(id)}
                      onBroadcast={({ id, isDeleting }) => onBroadcast({ id, isDeleting, doctor })}
                    />
                  </Fragment>
                );
              })}
              {[...unsent.map((each) => ({ ...each, status: 'error' as const })), ...waiting].map(
                (message) => (
                  <OutgoingBubble key={message.clientMsgId} {...{ message, doctor, account }} />
                ),
              )}
            </>
          )}
        </Answered>
      </div>
      <ChatComposer
        {...{ doctor, account, card, lastId, role, replyTo, editing, patientName }}
        onRole={(chosen) => {
          // The first call sets the role for this conversation, the second keeps it for those
          // opened later.
          setRole(chosen);
          rememberRole(chosen);
        }}
        onReplyEnd={() => setReplyTo(null)}
        onEditEnd={() => setEditing(null)}
      />
    </>
  );
}

/** Files that were sent together stand in one bubble, that of the first. */
const isFollowing = (messages: readonly ChatMessage[], index: number): boolean => {
  const group = messages[index]!.mediaGroupId;
  // A null group means sent alone; without this test two such neighbours would count as an album.
  // At index 0 there is no predecessor, and the comparison with undefined fails.
  return group !== null && messages[index - 1]?.mediaGroupId === group;
};
function albumFrom(messages: readonly ChatMessage[], index: number): ChatMessage[] {
  // The first index behind the album. For groups null, g, g, null and index 1 it is 3, and the
  // slice takes 1 and 2. An album at the very end gives -1, which must become undefined, as a
  // slice to -1 would cut off its last file.
  const end = messages.findIndex((_, at) => at > index && !isFollowing(messages, at));
  return messages.slice(index, end < 0 ? undefined : end).filter(({ file, deletedAt }) => file && !deletedAt);
}

function Header({
  doctor,
  account,
  row,
  card,
  patientName,
}: Pick<Props, 'doctor' | 'account' | 'row'> & { card: ChatConversation['card']; patientName: string }) {
  const { t } = useTranslation();
  const own = use(WindowDoctor);
  const openPatient = useOpenPatient();
  const handOver = useHandOver();
  const doctorName = useDoctorName();
  const { isPractice } = use(ChatScopeContext);
  const mayOpen = usePermission('patients.profile');
  const dismiss = useAction('dismiss-chat', { doctor });
  const mute = useAction('mute-chat', { doctor });
  const block = useAction('block-chat-patient', { doctor });
  // For a patient without a conversation all four are undefined, so neither the dismiss button nor
  // the badge appears.
  const { awaitsReply, last_message_id, doctor_muted: isMuted, blocked } = row?.conversation ?? {};
  async function changeBlock() {
    // Only blocking asks first. If the patient is blocked already, `||` skips the dialog and he is
    // unblocked at once.
    const isSure =
      blocked ||
      (await confirm({
        title: t('chat.blockTitle', 'Bloquer {{name}} ?', { name: patientName }),
        message: t('chat.blockAbout', 'Cette personne ne pourra plus écrire à ce médecin.'),
        yes: t('chat.block', 'Bloquer'),
      }));
    if (isSure) block.mutate({ backendPatientId: account, blocked: !blocked });
  }
  return (
    <div className={classes.head}>
      <div style={{ flex: 1, minWidth: 0 }}>
        <Text fw={600} truncate title={patientName}>
          {patientName}
        </Text>
        <Text size="xs" c="dimmed">
          {joined(
            ' · ',
            card?.birthDate && printedDay(card.birthDate),
            isPractice ? doctorName(doctor) : null,
          )}
        </Text>
      </div>
      {awaitsReply && last_message_id && (
        <Button
          variant="default"
          loading={dismiss.isPending}
          onClick={() => dismiss.mutate({ backendPatientId: account, last_message_id })}
        >
          {t('chat.dismiss', 'Pas de réponse nécessaire')}
        </Button>
      )}
      {blocked && <Badge color="red">{t('chat.blockedBanner', 'Bloqué')}</Badge>}
      {card && mayOpen && (
        <Button
          variant="default"
          onClick={() =>
            own === doctor ? void openPatient(card.id) : handOver(doctor, { patientId: card.id })
          }
        >
          {t('chat.openRecord', 'Dossier')}
        </Button>
      )}
      {row && (
        <Menu position="bottom-end">
          <Menu.Target>
            <Button variant="default" px="xs" aria-label={t('chat.menu', 'Plus d’actions')}>
              <IconChevronDown size={16} />
            </Button>
          </Menu.Target>
          <Menu.Dropdown>
            <Menu.Item onClick={() => mute.mutate({ backendPatientId: account, muted: !isMuted })}>
              {isMuted
                ? t('chat.unmute', 'Ne plus mettre en sourdine')
                : t('chat.mute', 'Mettre en sourdine')}
            </Menu.Item>
            <Menu.Item color={blocked ? undefined : 'red'} onClick={() => void changeBlock()}>
              {blocked ? t('chat.unblock', 'Débloquer') : t('chat.block', 'Bloquer')}
            </Menu.Item>
          </Menu.Dropdown>
        </Menu>
      )}
    </div>
  );
}

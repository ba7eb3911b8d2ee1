import { Alert, Button, Menu, Text } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { Fragment, use, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage, PracticeRole } from '#shared/chat/chat.ts';
import { useSlice } from '../data/observable.ts';
import { useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { useOpenPatient } from '../patients/current-patient.ts';
import { usePermission } from '../shell/context.ts';
import { confirm } from '../ui/confirm.tsx';
import { Answered } from '../ui/states.tsx';
import classes from './chat.module.css';
import { ChatComposer, type Editing } from './composer.tsx';
import { MessageBubble, OutgoingBubble } from './message-bubble.tsx';
import { outgoing } from './outgoing.ts';
import { type ChatRow, ChatScopeContext, lastRole, useDoctorName } from './scope.ts';

const PAGE = 50;

interface Props {
  doctor: string;
  account: number;
  /** Undefined for a patient to whom nobody has written yet. */
  row: ChatRow | undefined;
  onBroadcast(focus: { id: number; isDeleting: boolean }): void;
}

/** One conversation, the newest message at the bottom. */
export function ConversationView({ doctor, account, row, onBroadcast }: Props) {
  const { t } = useTranslation();
  const { isPractice } = use(ChatScopeContext);
  const [limit, setLimit] = useState(PAGE);
  const page = useAnswer('get-chat-messages', { backendPatientId: account, limit }, { doctor });
  const [role, setRole] = useState<PracticeRole>(isPractice ? 'secretary' : lastRole());
  const [replyTo, setReplyTo] = useState<ChatMessage | null>(null);
  const [editing, setEditing] = useState<Editing | null>(null);
  const [highlighted, setHighlighted] = useState<number | null>(null);
  const waiting = useSlice(outgoing, ({ messages }) => messages[`${doctor}:${account}`]) ?? [];
  const remove = useAction('delete-chat-message', { doctor });
  const react = useAction('set-chat-reaction', { doctor });
  const read = useAction('mark-chat-read', { doctor, onError: () => {} });

  const messages = page.data?.messages;
  const lastId = messages?.at(-1)?.id;
  const unread = row?.conversation.doctor_unread_count ?? 0;
  /** Where the reader stood when the conversation was opened: reading it must not move the line. */
  const [firstNew] = useState(() => (unread ? (row?.conversation.doctor_last_read_message_id ?? 0) : null));
  useEffect(() => {
    const markRead = () => {
      if (unread && lastId && document.visibilityState === 'visible')
        read.mutate({ backendPatientId: account, last_read_message_id: lastId });
    };
    markRead();
    document.addEventListener('visibilitychange', markRead);
    return () => document.removeEventListener('visibilitychange', markRead);
  }, [unread, lastId]);

  const scroller = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  useLayoutEffect(() => {
    const { current } = scroller;
    if (current && isAtEnd.current) current.scrollTop = current.scrollHeight;
  }, [lastId, waiting.length]);

  async function removeMessage(messageId: number) {
    const isSure = await confirm({
      title: t('chat.deleteTitle', 'Supprimer ce message ?'),
      message: t('chat.deleteAbout', 'Le patient ne le verra plus.'),
      yes: t('chat.deleteMessage', 'Supprimer'),
    });
    if (isSure) remove.mutate({ backendPatientId: account, messageId });
  }
  const firstNewIndex = firstNew === null ? -1 : (messages ?? []).findIndex(({ id }) => id > firstNew);
  // What the back end kept from an earlier day; what was sent from here is in `waiting`.
  const unsent = (page.data?.unsent ?? []).filter(
    ({ clientMsgId }) => !waiting.some((each) => each.clientMsgId === clientMsgId),
  );
  const patientName = usePatientName(row, account);
  return (
    <>
      <Header {...{ doctor, account, row, patientName }} />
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
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          isAtEnd.current = scrollHeight - scrollTop - clientHeight < 24;
        }}
      >
        <Answered by={page}>
          {({ messages }) => (
            <>
              {messages.length >= limit && (
                <Button variant="subtle" loading={page.isFetching} onClick={() => setLimit(limit + PAGE)}>
                  {t('chat.earlier', 'Messages précédents')}
                </Button>
              )}
              {messages.map(
                (message, index) =>
                  isFollowing(messages, index) || (
                    <Fragment key={message.id}>
                      {index === firstNewIndex && (
                        <div className={classes.divider}>
                          {t('chat.newMessagesDivider', 'Nouveaux messages')}
                        </div>
                      )}
                      <MessageBubble
                        {...{ message, doctor, account, role, patientName }}
                        album={albumFrom(messages, index)}
                        cardId={row?.conversation.card?.id ?? null}
                        isHighlighted={message.id === highlighted}
                        quoted={messages.find(({ id }) => id === message.replyToMessageId)}
                        onQuote={setHighlighted}
                        onReact={(emoji) =>
                          react.mutate({
                            backendPatientId: account,
                            messageId: message.id,
                            emoji,
                            sender_role: role,
                          })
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
                        onBroadcast={onBroadcast}
                      />
                    </Fragment>
                  ),
              )}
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
        {...{ doctor, account, role, replyTo, editing, patientName }}
        card={row?.conversation.card ?? null}
        onRole={setRole}
        onReplyEnd={() => setReplyTo(null)}
        onEditEnd={() => setEditing(null)}
      />
    </>
  );
}

/** Files that were sent together stand in one bubble, that of the first. */
const isFollowing = (messages: readonly ChatMessage[], index: number): boolean => {
  const group = messages[index]!.mediaGroupId;
  return group !== null && messages[index - 1]?.mediaGroupId === group;
};
function albumFrom(messages: readonly ChatMessage[], index: number): ChatMessage[] {
  const end = messages.findIndex((_, at) => at > index && !isFollowing(messages, at));
  return messages.slice(index, end < 0 ? undefined : end).filter(({ file, deletedAt }) => file && !deletedAt);
}

function usePatientName(row: ChatRow | undefined, account: number): string {
  const { t } = useTranslation();
  return row?.conversation.card?.name ?? t('chat.patientFallbackName', 'Patient {{id}}', { id: account });
}

function Header({
  doctor,
  account,
  row,
  patientName,
}: Pick<Props, 'doctor' | 'account' | 'row'> & { patientName: string }) {
  const { t } = useTranslation();
  const own = use(WindowDoctor);
  const openPatient = useOpenPatient();
  const doctorName = useDoctorName();
  const { isPractice } = use(ChatScopeContext);
  const mayOpen = usePermission('patients.profile');
  const dismiss = useAction('dismiss-chat', { doctor });
  const mute = useAction('mute-chat', { doctor });
  const block = useAction('block-chat-patient', { doctor });
  const { card, awaitsReply, last_message_id, doctor_muted: isMuted, blocked } = row?.conversation ?? {};
  async function changeBlock() {
    const isSure =
      blocked ||
      (await confirm({
        title: t('chat.blockTitle', 'Bloquer {{name}} ?', { name: patientName }),
        message: t('chat.blockAbout', 'Il ne pourra plus écrire à ce médecin.'),
        yes: t('chat.block', 'Bloquer'),
      }));
    if (isSure) block.mutate({ backendPatientId: account, blocked: !blocked });
  }
  return (
    <div className={classes.head}>
      <div style={{ flex: 1, minWidth: 0 }}>
        <Text fw={600} truncate>
          {patientName}
        </Text>
        {isPractice && (
          <Text size="xs" c="dimmed">
            {doctorName(doctor)}
          </Text>
        )}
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
      {card && own === doctor && mayOpen && (
        <Button variant="default" onClick={() => void openPatient(card.id)}>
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
            <Menu.Item color="red" onClick={() => void changeBlock()}>
              {blocked ? t('chat.unblock', 'Débloquer') : t('chat.block', 'Bloquer')}
            </Menu.Item>
          </Menu.Dropdown>
        </Menu>
      )}
    </div>
  );
}

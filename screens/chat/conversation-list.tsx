/*
 * Shows the conversations of the scope as a searchable, virtualised list, and below them patients
 * of the record whom the same search finds. The rows come from `ChatScopeContext`, keep its order
 * and pass two filters: whether an answer is awaited, and the typed words. What remains goes to
 * the virtualizer for drawing and to `useFoundPatients`, which leaves out whoever is already
 * listed. Both parts report a choice as a row key through `onOpen`, and `opened` marks the current
 * one.
 */
import { Badge, Text, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconBan, IconBellOff, IconPointFilled, IconSearch } from '@tabler/icons-react';
import { useVirtualizer } from '@tanstack/react-virtual';
import { use, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '#shared/chat/chat.ts';
import { parseMoment, printedDay } from '#shared/dates.ts';
import { groupsOf } from '#shared/group-by.ts';
import { fold } from '#shared/text.ts';
import { useAnswers } from '../data/operations.ts';
import { formatMailListDate } from '../mail/format.ts';
import { PatientName } from '../patients/search/patient-name.tsx';
import { useDoctorName } from '../shell/context.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { moveFocus } from '../ui/lists/arrow-keys.ts';
import { Empty } from '../ui/pages/states.tsx';
import { PersonAvatar } from '../ui/person-avatar.tsx';
import classes from './chat.module.css';
import { type ChatRow, ChatScopeContext, rowKey } from './scope.ts';

/**
 * Serves as the virtualizer's estimate and as the real height of the button. Rows aren't measured,
 * so two different values would make them overlap or leave gaps.
 */
const ROW_HEIGHT = 58;

interface Props {
  opened: string | undefined;
  onOpen(key: string): void;
}

/** The conversations, those that await an answer first, and patients who have none yet. */
export function ConversationList({ opened, onOpen }: Props) {
  const { t } = useTranslation();
  const { rows, isPractice } = use(ChatScopeContext);
  const doctorName = useDoctorName();
  const [typed, setTyped] = useState('');
  const awaiting = rows.filter(({ conversation }) => conversation.awaitsReply);
  // Decided once, at mount: if nobody waits, the list starts with all. Later the filter stays as
  // chosen, even when the last waiting patient gets an answer.
  const [filter, setFilter] = useState<'unanswered' | 'all'>(awaiting.length ? 'unanswered' : 'all');
  const nameOf = useRowName();
  const words = fold(typed.trim());
  const listed = filter === 'all' ? rows : awaiting;
  // Name and search pass through the same `fold`, and a match anywhere in the name counts. The
  // name may be the fallback, so typing "12" finds a patient without a card who is shown as
  // "Patient 12".
  const shown = words ? listed.filter((row) => fold(nameOf(row)).includes(words)) : listed;
  const scroller = useRef<HTMLElement>(null);
  const list = useVirtualizer({
    count: shown.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    // The row key instead of the index keeps an item's identity when a filter shifts it. The
    // rendering below also compares this key with `opened`.
    getItemKey: (index) => shown[index]!.key,
    overscan: 10,
  });
  const search = t('chat.searchPlaceholder', 'Rechercher un patient');
  const found = useFoundPatients(typed.trim(), shown);
  // Searched among all rows, not just the listed ones, so that a namesake hidden by the filter
  // still counts. The set holds the row objects themselves, which filtering doesn't copy.
  const namesakes = useMemo(() => findNamesakes(rows), [rows]);
  return (
    <div className={classes.list}>
      <div className={classes.tools}>
        <TextInput
          aria-label={search}
          placeholder={search}
          leftSection={<IconSearch size={16} />}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
        <SegmentedControl
          value={filter}
          onChange={(chosen) => setFilter(chosen as typeof filter)}
          data={[
            {
              value: 'unanswered',
              label: t('chat.filterUnanswered', 'Sans réponse ({{count}})', { count: awaiting.length }),
            },
            { value: 'all', label: t('chat.filterAll', 'Toutes') },
          ]}
        />
      </div>
      <nav
        ref={scroller}
        className={classes.rows}
        aria-label={t('chat.conversations', 'Conversations')}
        onKeyDown={(event) => moveFocus(event)}
      >
        <div style={{ position: 'relative', height: list.getTotalSize() }}>
          {list.getVirtualItems().map(({ index, key, start }) => (
            <div key={key} style={{ position: 'absolute', insetInline: 0, top: start }}>
              <Conversation
                row={shown[index]!}
                isOpen={key === opened}
                isNamesake={namesakes.has(shown[index]!)}
                onOpen={onOpen}
              />
            </div>
          ))}
        </div>
        {found.length > 0 && (
          <div className={classes.separator}>{t('chat.searchInDossier', 'Dans les dossiers')}</div>
        )}
        {found.map(({ key, name, birthDate, doctor, id }) => (
          <button
            type="button"
            key={`${doctor} ${id}`}
            className={classes.row}
            disabled={!key}
            aria-current={key === opened || undefined}
            onClick={() => key && onOpen(key)}
          >
            <PersonAvatar name={name} size={32} />
            <span>{name}</span>
            <BirthDate of={birthDate} />
            <Text span size="sm" c="dimmed">
              {isPractice && doctorName(doctor)}
              {!key && <em>{t('chat.noMobileApp', 'N’utilise pas l’application des patients')}</em>}
            </Text>
          </button>
        ))}
        {!shown.length && !found.length && (
          <Empty>
            {filter === 'unanswered' && !words
              ? t('chat.emptyUnanswered', 'Tous les patients ont une réponse.')
              : t('chat.emptyConversations', 'Aucune conversation.')}
          </Empty>
        )}
      </nav>
    </div>
  );
}

function useRowName() {
  const { t } = useTranslation();
  // `||` and not `??`: an empty name on the card gives way to the numbered fallback as well.
  return ({ conversation }: ChatRow) =>
    conversation.card?.name ||
    t('chat.patientFallbackName', 'Patient {{id}}', { id: conversation.patient_id });
}

/** The rows whose patient has the name of another one. */
function findNamesakes(rows: readonly ChatRow[]): ReadonlySet<ChatRow> {
  // Without a card there is neither name nor birth date to compare. The `card!` below and the one
  // in `Conversation` rely on this filter.
  const named = rows.filter(({ conversation }) => conversation.card);
  // The same name is not enough, as one patient may stand under two doctors. Two rows with the
  // same birth date give a set of size 1 and no mark; two different dates give 2, and the whole
  // group is marked. A null date counts as a value of its own.
  const isShared = (group: readonly ChatRow[]) =>
    new Set(group.map(({ conversation }) => conversation.card!.birthDate)).size > 1;
  return new Set(
    groupsOf(named, ({ conversation }) => fold(conversation.card!.name))
      .filter(isShared)
      .flat(),
  );
}

const BirthDate = ({ of: day }: { of: string | null }) => (
  <Text span size="xs" c="dimmed">
    {day && printedDay(day)}
  </Text>
);

interface ConversationProps {
  row: ChatRow;
  isOpen: boolean;
  isNamesake: boolean;
  onOpen(key: string): void;
}

function Conversation({ row, isOpen, isNamesake, onOpen }: ConversationProps) {
  const { t } = useTranslation();
  const { isPractice } = use(ChatScopeContext);
  const doctorName = useDoctorName();
  const { conversation, key, doctor } = row;
  const { awaitsReply, doctor_unread_count: unread, doctor_muted: isMuted, lastMessage } = conversation;
  const name = useRowName()(row);
  return (
    <button
      type="button"
      className={classes.row}
      style={{ height: ROW_HEIGHT }}
      data-awaits={awaitsReply || undefined}
      aria-current={isOpen || undefined}
      onClick={() => onOpen(key)}
    >
      <PersonAvatar name={conversation.card?.name ?? ''} size={32} />
      <span title={name} className={classes.rowName}>
        {awaitsReply && (
          <IconPointFilled
            size={14}
            color="var(--mantine-primary-color-filled)"
            aria-label={t('chat.awaits', 'Attend une réponse')}
          />
        )}
        <PatientName surname={conversation.card?.surname} fullName={name} />
        {isNamesake && <BirthDate of={conversation.card!.birthDate} />}
        {conversation.blocked && <IconBan size={14} aria-label={t('chat.blockedBanner', 'Bloqué')} />}
        {isMuted && <IconBellOff size={14} aria-label={t('chat.muted', 'En sourdine')} />}
      </span>
      <Text span size="xs" c="dimmed">
        {formatMailListDate(
          parseMoment(lastMessage?.createdAt ?? conversation.last_message_at)?.toISOString() ?? null,
        )}
      </Text>
      <Text span size="sm" c="dimmed">
        {isPractice && `${doctorName(doctor)} · `}
        {lastMessage && <Preview message={lastMessage} />}
      </Text>
      {unread > 0 && (
        <Badge size="sm" radius="xl" variant="filled" color={isMuted ? 'gray.7' : 'red.9'}>
          {unread}
        </Badge>
      )}
    </button>
  );
}

/** The last message in a few words, and who wrote it if it was the practice. */
function Preview({ message }: { message: ChatMessage }) {
  const { t } = useTranslation();
  const { body, file, senderRole } = message;
  if (message.isBroadcast) return t('chat.previewBroadcast', 'Message à tous les patients');
  // A message without a role is taken for the patient's, whose empty prefix leaves the author out.
  const prefix = {
    doctor: t('chat.previewPrefixYou', 'Vous : '),
    secretary: t('chat.previewPrefixSecretary', 'Secrétariat : '),
    assistant: t('chat.previewPrefixAssistant', 'Assistant : '),
    patient: '',
  }[senderRole ?? 'patient'];
  // A deletion outranks body and file. Otherwise the text is preferred, and the file's name stands
  // in when the body is empty or null.
  return (
    <>
      {prefix && (
        <span className={classes.sender} data-role={senderRole}>
          {prefix}
        </span>
      )}
      {message.deletedAt
        ? t('chat.messageDeleted', 'Message supprimé')
        : body || (file && t('chat.previewFile', 'Fichier : {{name}}', { name: file.name }))}
    </>
  );
}

/** Patients of the record whom the search finds and who don't stand in the list. */
function useFoundPatients(typed: string, shown: readonly ChatRow[]) {
  const { doctors, rows } = use(ChatScopeContext);
  // The request waits until typing has paused for 200 ms, while the filter on the list follows
  // each keystroke.
  const [q] = useDebouncedValue(typed, 200);
  // One request per doctor, and none below two characters.
  const answers = useAnswers(
    'find-chat-patients',
    q.length > 1 ? doctors.map((doctor) => ({ doctor, input: { q } })) : [],
  );
  // The answers stand in the order of `doctors`, so the index tells whose patient a card is. An
  // answer still under way counts as empty.
  const cards = answers.flatMap(({ data = [] }, index) =>
    data.map((card) => ({ card, doctor: doctors[index]! })),
  );
  return cards.flatMap(({ card: { id, account, name, birthDate }, doctor }) => {
    // A patient is matched within one doctor only, by the card or by the account, since a row may
    // have no card yet.
    const known = rows.find(
      ({ doctor: at, conversation }) =>
        at === doctor && (conversation.card?.id === id || conversation.patient_id === account),
    );
    // An existing conversation brings its key; otherwise an account is enough to build one. With
    // null there is nothing to open, and the button is disabled.
    const key = known?.key ?? (account ? rowKey(doctor, account) : null);
    // A patient is left out only if his row is listed. One hidden by the "unanswered" filter
    // appears here with the key of his conversation, so a search still reaches him.
    return known && shown.includes(known) ? [] : { key, name, birthDate, doctor, id };
  });
}

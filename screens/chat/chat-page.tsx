/*
 * Shows the patient chat for one doctor or for the whole practice, with the list of conversations
 * beside the open one. `ChatPage` waits for the scope and passes it down through a context, which
 * the conversations and the dialogs read. A conversation is identified by a string of the form
 * `doctor:account`; it is held in state and also in the module's `lastOpened`, so it outlives the
 * page. Another page can ask for a patient through the location state, and his account must then
 * be looked up before his conversation can open.
 */
import { Alert, Button, Menu, Text } from '@mantine/core';
import { IconBan, IconDotsVertical, IconSpeakerphone } from '@tabler/icons-react';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { makeRequest, useAnswer, WindowDoctor } from '../data/operations.ts';
import { NeedsOnlineAgenda } from '../invitations/online-agenda-only.tsx';
import { CorrespondenceTabs } from '../mail/correspondence.tsx';
import { useDoctorName } from '../shell/context.ts';
import { WorkspacePage } from '../ui/pages/layouts.tsx';
import { Answered, Empty, type QueryState } from '../ui/pages/states.tsx';
import { BlockedPatientsDialog } from './blocked-dialog.tsx';
import { type BroadcastFocus, BroadcastsDialog } from './broadcasts-dialog.tsx';
import classes from './chat.module.css';
import { ConversationList } from './conversation-list.tsx';
import { ConversationView } from './conversation-view.tsx';
import { type ChatScope, ChatScopeContext, rowKey, useDoctorChats, usePracticeChats } from './scope.ts';

/**
 * Each page is a component of its own so that it calls the same scope hook on every render, as
 * React requires.
 */
export const DoctorChatPage = () => <ChatPage scope={useDoctorChats()} of="doctor" />;
export const PracticeChatPage = () => <ChatPage scope={usePracticeChats()} of="practice" />;

/** Remembered while the window is open, so that a look at the agenda loses nothing. */
const lastOpened: Record<string, string | undefined> = {};

function ChatPage({ scope, of }: { scope: QueryState<ChatScope>; of: 'doctor' | 'practice' }) {
  const { t } = useTranslation();
  // Null keeps the dialog closed, `'all'` opens it from the menu without a focus, and an object
  // opens it on the broadcast that was clicked.
  const [broadcasts, setBroadcasts] = useState<BroadcastFocus | 'all' | null>(null);
  const [showsBlocked, setShowsBlocked] = useState(false);
  // The router gives each navigation a new key, even to the same path. Used as the key of
  // `Conversations`, it remounts them, so a newly asked patient is read instead of the old state
  // being kept.
  const { key } = useLocation();
  const menu = scope.data?.isSetUp && (
    <Menu position="bottom-end">
      <Menu.Target>
        <Button variant="default" px="xs" aria-label={t('chat.menu', 'Plus d’actions')}>
          <IconDotsVertical size={16} />
        </Button>
      </Menu.Target>
      <Menu.Dropdown>
        <Menu.Item leftSection={<IconSpeakerphone size={16} />} onClick={() => setBroadcasts('all')}>
          {t('chat.broadcastsTitle', 'Messages à tous les patients')}
        </Menu.Item>
        {of === 'doctor' && (
          <Menu.Item leftSection={<IconBan size={16} />} onClick={() => setShowsBlocked(true)}>
            {t('chat.blockedPatients', 'Patients bloqués')}
          </Menu.Item>
        )}
      </Menu.Dropdown>
    </Menu>
  );
  // For the practice, the doctor of the last opened conversation is preselected for broadcasts:
  // "AB:17" gives "AB".
  return (
    <WorkspacePage
      actions={
        <>
          <CorrespondenceTabs scope={of} />
          {menu}
        </>
      }
    >
      <Answered by={scope}>
        {(chats) =>
          chats.isSetUp ? (
            <ChatScopeContext value={chats}>
              <Conversations key={key} onBroadcast={setBroadcasts} />
              {broadcasts && (
                <BroadcastsDialog
                  focus={broadcasts === 'all' ? null : broadcasts}
                  preferred={of === 'practice' ? lastOpened.practice?.split(':')[0] : undefined}
                  onClose={() => setBroadcasts(null)}
                />
              )}
              {showsBlocked && <BlockedPatientsDialog onClose={() => setShowsBlocked(false)} />}
            </ChatScopeContext>
          ) : (
            <NeedsOnlineAgenda>
              {t(
                'chat.notSetUp',
                'L’agenda en ligne de ce médecin n’est pas activé sur cet ordinateur : activez-le pour écrire aux patients.',
              )}
            </NeedsOnlineAgenda>
          )
        }
      </Answered>
    </WorkspacePage>
  );
}

/**
 * Another page, such as a task, asks for a patient's conversation with this state. A bare `patientId` would announce a page
 * with his header, which what is typed waits for.
 */
interface Asked {
  chatWith?: { patientId: number; doctorCode: string };
}

function Conversations({ onBroadcast }: { onBroadcast(focus: BroadcastFocus): void }) {
  const { t } = useTranslation();
  const { rows, doctors, isPractice, unreachable, progress } = use(ChatScopeContext);
  const own = use(WindowDoctor);
  const doctorName = useDoctorName();
  // Separates the remembered conversations, so the practice and a doctor's own chat don't reopen
  // each other's.
  const place = isPractice ? 'practice' : (own ?? '');
  const asked = (useLocation().state as Asked | null)?.chatWith;
  // Whoever asks for one patient must not find himself writing to another.
  const [opened, setOpened] = useState(asked?.patientId ? undefined : lastOpened[place]);
  // Both writes are needed: the state renders the conversation now, and the record brings it back
  // after the page was left.
  const open = (key: string) => {
    lastOpened[place] = key;
    setOpened(key);
  };
  // The doctor named in the request comes first, then the window's own, then the first in the
  // scope.
  const askedDoctor = asked?.doctorCode ?? own ?? doctors[0];
  // The 0 only fills the parameter while nobody is asked for, since the query is disabled then.
  const account = useAnswer(
    'get-chat-account',
    { patientId: asked?.patientId ?? 0 },
    { doctor: askedDoctor, enabled: Boolean(asked?.patientId) },
  );
  // Opens the asked conversation once the account is known. Without the `opened` check, a late
  // answer would replace a conversation the user has picked in the meantime.
  useEffect(() => {
    if (account.data && askedDoctor && !opened) open(rowKey(askedDoctor, account.data));
  }, [account.data]);
  // A failed sync is ignored because the stored inbox stays usable. The dependency is the joined
  // codes, so a new array with the same doctors doesn't start another sync.
  useEffect(() => {
    // The live events may be down, and the stored inbox is shown meanwhile.
    for (const doctor of doctors) makeRequest('sync-chat', {}, doctor).catch(() => {});
  }, [doctors.join()]);

  // "AB:17" gives doctor "AB" and account "17", which is turned into a number further down. With
  // nothing opened both are undefined.
  const [doctor, openedAccount] = opened?.split(':') ?? [];
  // Keying the view by `opened` gives each conversation fresh state, so nothing typed for one
  // patient stays there for the next. `row` is undefined if the list doesn't hold the
  // conversation. When an account is found, the middle branch renders nothing, as the effect above
  // is about to open it.
  return (
    <>
      {unreachable.length > 0 && (
        <Alert color="yellow" mb="sm">
          {t('chat.unreachable', 'Messagerie injoignable : {{names}}', {
            names: unreachable.map(doctorName).join(', '),
          })}
        </Alert>
      )}
      {progress !== null && (
        <Text role="status" c="dimmed" size="sm">
          {t('chat.firstSync', 'Première lecture : {{count}} messages', { count: progress })}
        </Text>
      )}
      <div className={classes.columns} data-fills-page>
        <ConversationList opened={opened} onOpen={open} />
        <section className={classes.pane} aria-label={t('chat.conversation', 'Conversation')}>
          {doctor && openedAccount ? (
            <ConversationView
              key={opened}
              doctor={doctor}
              account={Number(openedAccount)}
              row={rows.find(({ key }) => key === opened)}
              onBroadcast={onBroadcast}
            />
          ) : asked?.patientId ? (
            <Answered
              by={account}
              empty={<Empty>{t('chat.noMobileApp', 'N’utilise pas l’application des patients')}</Empty>}
            >
              {() => null}
            </Answered>
          ) : (
            <Empty>{t('chat.choose', 'Choisissez une conversation.')}</Empty>
          )}
        </section>
      </div>
    </>
  );
}

import { createContext, use, useDeferredValue, useMemo } from 'react';
import type { ChatConversation, PracticeRole } from '#shared/chat/chat.ts';
import { useAnswer, WindowDoctor } from '../data/operations.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import type { QueryState } from '../ui/pages/states.tsx';

export interface ChatRow {
  key: string;
  doctor: string;
  conversation: ChatConversation;
}

/** The chats of the window's doctor, or those of the whole practice. */
export interface ChatScope {
  isPractice: boolean;
  doctors: string[];
  rows: ChatRow[];
  isSetUp: boolean;
  /** How many messages the first sync has read so far. */
  progress: number | null;
  /** The doctors whose chat is missing although this person may use it. */
  unreachable: string[];
}

export const ChatScopeContext = createContext<ChatScope>({
  isPractice: false,
  doctors: [],
  rows: [],
  isSetUp: true,
  progress: null,
  unreachable: [],
});

export const rowKey = (doctor: string, account: number): string => `${doctor}:${account}`;
const rowsOf = (doctor: string, conversations: readonly ChatConversation[]): ChatRow[] =>
  conversations.map((conversation) => ({
    key: rowKey(doctor, conversation.patient_id),
    doctor,
    conversation,
  }));

const FIRST_ROWS = 100;

export function useDoctorChats(): QueryState<ChatScope> {
  const doctor = use(WindowDoctor) ?? '';
  const query = useAnswer('get-chat-inbox', { limit: FIRST_ROWS });
  // The newest are there at once, while thousands of others are read.
  const isLong = query.data?.conversations.length === FIRST_ROWS;
  const whole = useAnswer('get-chat-inbox', {}, { enabled: isLong });
  const inbox = useDeferredValue((isLong && whole.data) || query.data, query.data);
  const data = useMemo(
    () =>
      inbox && {
        ...{
          isPractice: false,
          doctors: [doctor],
          rows: rowsOf(doctor, inbox.conversations),
          unreachable: [],
        },
        ...{ isSetUp: inbox.isSetUp, progress: inbox.progress },
      },
    [inbox, doctor],
  );
  return { ...query, data };
}

/** What says that this person has no chat there, rather than that it is missing. */
const silent = ['permission_denied', 'missing_user_password', 'invalid_user_password', 'chat_not_set_up'];

export function usePracticeChats(): QueryState<ChatScope> {
  const query = useAnswer('get-practice-chat', {});
  const found = query.data;
  const data = useMemo(() => {
    if (!found) return undefined;
    const chats = found.answers.filter(({ answer }) => answer.isSetUp);
    const rows = chats.flatMap(({ doctor, answer }) => rowsOf(doctor, answer.conversations));
    const at = ({ conversation }: ChatRow) => (conversation.last_message_at ?? '').replace('T', ' ');
    return {
      isPractice: true,
      doctors: chats.map(({ doctor }) => doctor),
      rows: rows.sort((one, other) => (at(one) < at(other) ? 1 : -1)),
      isSetUp: chats.length > 0,
      progress: null,
      unreachable: found.failed.filter(({ code }) => !silent.includes(code)).map(({ doctor }) => doctor),
    };
  }, [found]);
  return { ...query, data };
}

/** Without users, nobody may: the permission is given to named people. */
export const useMayChat = (): boolean => usePermission('chat.access');

export function useHasChat(): boolean {
  return useAnswer('has-chat', {}, { enabled: useMayChat() }).data ?? false;
}
export function useChatUnread(): number {
  return useAnswer('count-chat-unread', {}, { enabled: useMayChat() }).data ?? 0;
}
export const useHasPracticeChat = (): boolean => useAnswer('has-practice-chat', {}).data ?? false;
export const usePracticeChatUnread = (): number => useAnswer('count-practice-chat-unread', {}).data ?? 0;

/** As whom the signed-in person last wrote, and a function that remembers another choice. */
export function useLastRole(): [PracticeRole, (role: PracticeRole) => void] {
  const key = `chat-role ${useInstallation().user?.userId ?? ''}`;
  const role = localStorage.getItem(key) === 'secretary' ? 'secretary' : 'doctor';
  return [role, (chosen) => localStorage.setItem(key, chosen)];
}

import i18next from 'i18next';
import { Observable } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { askBeforeClose, askBeforeFilesAreLost } from '../../ui/unsaved.ts';
import { type Compose, filesIn } from '../compose/compose.ts';
import { type ListSpec, MessageListStore, type MessageRow } from './list-store.ts';

export const ALL_BOXES = 'all';
export const noFilters = { unread: false, patients: false, flagged: false };

export interface SessionState {
  /** A source's key, or all of them. */
  box: string;
  /** From `folderKey`. */
  folder: string;
  query: string;
  /** A search looks through the whole mailbox unless this is set. */
  searchesFolder: boolean;
  filters: typeof noFilters;
  selected: string[];
  opened: MessageRow | null;
  compose: Compose | null;
  /** The message is being sent or stored. */
  isBusy: boolean;
  /** By message key and part id: the patient in whose record an attachment was saved. */
  saved: Record<string, string>;
}

/** What the mailbox page shows. It outlives the page, and the message being written also survives a reload. */
export class MailSession extends Observable<SessionState> {
  #list: MessageListStore | undefined;

  constructor(private readonly key: string) {
    super({
      box: ALL_BOXES,
      folder: 'inbox',
      query: '',
      searchesFolder: false,
      filters: noFilters,
      selected: [],
      opened: null,
      compose: JSON.parse(sessionStorage.getItem(key) ?? 'null'),
      isBusy: false,
      saved: {},
    });
    askBeforeClose(
      () => this.state.compose?.isChanged && i18next.t('mail.notSent', 'Un e-mail n’est pas encore envoyé.'),
    );
    askBeforeFilesAreLost(() => filesIn(this.state.compose).map(({ name }) => name));
  }

  set(changes: Partial<SessionState>): void {
    this.update(changes);
    if ('compose' in changes) sessionStorage.setItem(this.key, JSON.stringify(changes.compose));
  }

  listOf(spec: ListSpec): MessageListStore {
    if (!this.#list || JSON.stringify(spec) !== JSON.stringify(this.#list.spec))
      this.#list = new MessageListStore(spec, makeRequest);
    return this.#list;
  }
}

const sessions = new Map<string, MailSession>();

/** Each user has a session for each scope. */
export function sessionOf(doctor: string | undefined, userId: number | null | undefined): MailSession {
  const key = `mail:${doctor ?? 'practice'}:${userId ?? ''}`;
  if (!sessions.has(key)) sessions.set(key, new MailSession(key));
  return sessions.get(key)!;
}

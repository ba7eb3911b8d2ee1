import i18next from 'i18next';
import { keepInSession, readKept } from '../../data/kept-observable.ts';
import { Observable } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { askBeforeClose, askBeforeFilesAreLost } from '../../ui/pages/unsaved.ts';
import { type Compose, filesIn } from '../compose/compose.ts';
import { closeIfGone, storeAside } from '../compose/submit.ts';
import { type ListSpec, MessageListStore, type MessageRow } from './list-store.ts';

export const ALL_BOXES = 'all';
export const noFilters = { unread: false, patients: false, flagged: false };

/** A message that another one has taken the place of. It goes once it is sent, or stored as a draft. */
export interface Aside {
  compose: Compose;
  isSending?: boolean;
  hasFailed?: boolean;
}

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
  aside: readonly Aside[];
  /** The open message is being sent. */
  isBusy: boolean;
  /** Why the open message wasn't sent. */
  sendFailure: unknown;
  /** By message key and part id: the patient in whose record an attachment was saved. */
  saved: Record<string, string>;
}

/** What the mailbox page shows. It outlives the page, and what was written also survives a reload. */
export class MailSession extends Observable<SessionState> {
  #list: MessageListStore | undefined;
  /** Who has used it since the page was loaded. Null if he hasn't typed his password. */
  person: string | null | undefined;

  constructor(private readonly key: string) {
    super({
      box: ALL_BOXES,
      folder: 'inbox',
      query: '',
      searchesFolder: false,
      filters: noFilters,
      selected: [],
      opened: null,
      compose: readKept<Compose>(key),
      // Nobody knows whether a message has left whose sending a reload has interrupted.
      aside: (readKept<Aside[]>(`${key}:aside`) ?? []).map(({ compose, isSending }) =>
        isSending ? { compose, isSending, hasFailed: true } : { compose },
      ),
      isBusy: false,
      sendFailure: null,
      saved: {},
    });
    askBeforeClose(
      () =>
        (this.state.compose?.isChanged || this.state.aside.some(({ isSending }) => isSending)) &&
        i18next.t('mail.notSent', 'Un e-mail n’est pas encore envoyé.'),
    );
    askBeforeClose(
      () =>
        this.state.aside.some(({ isSending }) => !isSending) &&
        i18next.t('mail.draftNotYetSaved', 'Un brouillon n’est pas encore enregistré.'),
    );
    askBeforeFilesAreLost(() =>
      [this.state.compose, ...this.state.aside.map(({ compose }) => compose)]
        .flatMap(filesIn)
        .map(({ name }) => name),
    );
  }

  /** Its author is here: what a reload has interrupted is stored, and what he has finished elsewhere is closed. */
  resume(person: string | null): void {
    const isFirst = this.person === undefined;
    this.person = person;
    if (!isFirst) return;
    for (const { compose, isSending } of this.state.aside) if (!isSending) storeAside(this, compose.id);
    // An unreachable mailbox can't tell, and the message stays open.
    closeIfGone(this).catch(console.error);
  }

  /** Whoever hasn't typed his password finds it open. */
  get isAnybodys(): boolean {
    return this.key.endsWith(':');
  }

  /** Resolves once nothing is on its way to a mailbox. */
  settled(): Promise<void> {
    return new Promise((settle) => {
      const check = () => {
        if (this.state.isBusy || this.state.aside.some(({ hasFailed }) => !hasFailed)) return;
        unsubscribe();
        settle();
      };
      const unsubscribe = this.subscribe(check);
      check();
    });
  }

  set(changes: Partial<SessionState>): void {
    this.update(changes);
    if (changes.compose !== undefined) keepInSession(this.key, changes.compose);
    if (changes.aside) keepInSession(`${this.key}:aside`, changes.aside);
  }

  listOf(spec: ListSpec): MessageListStore {
    if (!this.#list || JSON.stringify(spec) !== JSON.stringify(this.#list.spec))
      this.#list = new MessageListStore(spec, makeRequest);
    return this.#list;
  }
}

const sessions = new Map<string, MailSession>();

function sessionAt(key: string): MailSession {
  if (!sessions.has(key)) sessions.set(key, new MailSession(key));
  return sessions.get(key)!;
}

// Whoever closes the window is asked about everybody's mails.
for (const place of Object.keys(sessionStorage))
  if (place.startsWith('mail:')) sessionAt(place.replace(/:aside$/, ''));

export const mailSessionsOf = (person: string | null): MailSession[] =>
  [...sessions.values()].filter((session) => session.person === person);

/** Each user has a session for each scope. In the practice's, he is known by the password that he typed. */
export function useMailSession(doctor: string | undefined): MailSession {
  const { user, person } = useInstallation();
  const session = sessionAt(
    doctor ? `mail:${doctor}:${user?.userId ?? ''}` : `mail:practice:${person ?? ''}`,
  );
  session.resume(person);
  return session;
}

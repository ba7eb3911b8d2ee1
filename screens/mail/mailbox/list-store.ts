import type {
  GmailCategory,
  MessageFlags,
  MessagePage,
  MessageRef,
  MessageSummary,
} from '#shared/mail/mail.ts';
import { Refusal } from '../../data/bridge.ts';
import { Observable } from '../../data/observable.ts';
import type { makeRequest } from '../../data/operations.ts';

/** One folder of one mailbox. */
export interface ListPart {
  doctor: string;
  accountId: number;
  folder: string;
  gmailCategory?: GmailCategory;
}

export interface ListSpec {
  parts: ListPart[];
  query: string;
  unread: boolean;
  flagged: boolean;
}

export interface MessageRow extends MessageSummary {
  key: string;
  doctor: string;
}

interface PartState {
  part: ListPart;
  rows: MessageRow[];
  /** Undefined before the first page, null after the last. */
  cursor?: string | null;
  isLoading?: boolean;
  /** A change came while a page was loading. */
  isOutdated?: boolean;
  error?: Error;
}

/** A change that shows before the server has confirmed it. */
interface Edit {
  keys: Set<string>;
  flags: Partial<MessageFlags>;
  confirmedAt?: number;
}

export interface ListState {
  rows: MessageRow[];
  isLoading: boolean;
  /** The parts of which nothing is there yet. */
  awaited: ListPart[];
  hasMore: boolean;
  errors: { part: ListPart; error: Error }[];
}

const FLAGS_AT_ONCE = 500;
const MOST_EDITS = 200;

/** Merges the pages of several folders into one list, newest first. Another spec gets another store. */
export class MessageListStore extends Observable<ListState> {
  readonly #parts: PartState[];
  readonly #previews = new Map<string, string>();
  #edits: Edit[] = [];
  /** Orders the requests against the confirmations of edits. */
  #clock = 0;

  constructor(
    readonly spec: ListSpec,
    private readonly request: typeof makeRequest,
  ) {
    super({ rows: [], isLoading: spec.parts.length > 0, awaited: [], hasMore: false, errors: [] });
    this.#parts = spec.parts.map((part) => ({ part, rows: [] }));
  }

  /** Loads the first page again, and keeps the older rows that were loaded. */
  async refresh(matches: (part: ListPart) => boolean = () => true): Promise<void> {
    await Promise.all(this.#parts.filter(({ part }) => matches(part)).map((state) => this.#load(state)));
  }

  /** Loads the next page of the parts that limit the list. */
  async loadMore(): Promise<void> {
    const unfinished = this.#unfinished();
    const edge = Math.max(...unfinished.map(edgeOf));
    const limiting = unfinished.filter((state) => edgeOf(state) === edge && !state.isLoading);
    await Promise.all(limiting.map((state) => this.#load(state, state.cursor)));
  }

  /** Reads the flags of the loaded rows again, and drops the messages that are gone. */
  async syncFlags(matches: (part: ListPart) => boolean = () => true): Promise<void> {
    for (const state of this.#parts.filter(({ part }) => matches(part))) {
      for (const [folder, rows] of byFolder(state.rows)) {
        for (let at = 0; at < rows.length; at += FLAGS_AT_ONCE)
          await this.#readFlags(state, folder, rows.slice(at, at + FLAGS_AT_ONCE));
      }
    }
  }

  /** Shows a change at once, and takes it back if `work` fails. */
  async edit(keys: readonly string[], flags: Partial<MessageFlags>, work: Promise<unknown>): Promise<void> {
    const edit: Edit = { keys: new Set(keys), flags };
    this.#edits = [...this.#edits.slice(-MOST_EDITS), edit];
    this.#publish();
    try {
      await work;
      edit.confirmedAt = ++this.#clock;
      for (const state of this.#parts) state.rows = edited(state.rows, [edit]);
    } catch (error) {
      this.#edits = this.#edits.filter((other) => other !== edit);
      throw error;
    } finally {
      this.#publish();
    }
  }

  async #load(state: PartState, cursor?: string | null): Promise<void> {
    if (state.isLoading) {
      state.isOutdated = true;
      return;
    }
    Object.assign(state, { isLoading: true, isOutdated: false });
    this.#publish();
    const { doctor, ...part } = state.part;
    const { query, unread, flagged } = this.spec;
    const askedAt = ++this.#clock;
    try {
      const page = await this.request(
        'mail-messages',
        { ...part, query, unread, flagged, cursor, previews: false },
        doctor,
      );
      const rows = this.#sinceAsked(
        page.items.map((item) => ({ ...item, doctor, key: messageKey(doctor, item.ref) })),
        askedAt,
      );
      Object.assign(state, cursor ? appended(state, rows, page) : this.#refreshed(state, rows, page), {
        error: undefined,
      });
      if (page.previewsPending) void this.#readPreviews(state.part, rows);
    } catch (error) {
      if (cursor && isStale(error)) Object.assign(state, { rows: [], cursor: undefined, isOutdated: true });
      // A refresh in the background never replaces a list by an error.
      else if (cursor || state.rows.length === 0) state.error = error as Error;
    }
    state.isLoading = false;
    if (state.isOutdated) return this.#load(state);
    if (state.cursor && !state.error && state.rows.length === 0) return this.#load(state, state.cursor);
    this.#publish();
  }

  #refreshed(
    state: PartState,
    fresh: MessageRow[],
    { cursor }: MessagePage,
  ): Pick<PartState, 'rows' | 'cursor'> {
    const old = state.rows;
    if (old.length && !fresh.length && cursor) return state;
    const keys = new Set(fresh.map(({ key }) => key));
    const overlap = cursor ? old.findLastIndex(({ key }) => keys.has(key)) : -1;
    const tail = overlap < 0 ? [] : old.slice(overlap + 1);
    // A row that no longer passes the filter, because it was just read, stays where it is.
    const isFiltered = this.spec.unread || this.spec.flagged;
    const kept = isFiltered
      ? old.slice(0, cursor ? overlap + 1 : undefined).filter(({ key }) => !keys.has(key))
      : [];
    return { rows: [...fresh, ...kept, ...tail], cursor: tail.length ? state.cursor : cursor };
  }

  async #readFlags(state: PartState, folder: string, rows: MessageRow[]): Promise<void> {
    const { doctor, accountId } = state.part;
    const askedAt = ++this.#clock;
    try {
      const ids = rows.map(({ ref }) => ref.id);
      const { flags } = await this.request('mail-list-flags', { accountId, folder, ids }, doctor);
      const asked = new Set(rows.map(({ key }) => key));
      const read = state.rows.flatMap((row) =>
        asked.has(row.key) ? withFlags(row, flags[row.ref.id] ?? { deleted: true }) : row,
      );
      state.rows = this.#sinceAsked(read, askedAt);
      this.#publish();
    } catch (error) {
      if (isStale(error)) await this.#load(state);
    }
  }

  async #readPreviews({ doctor, accountId }: ListPart, rows: MessageRow[]): Promise<void> {
    for (const [folder, missing] of byFolder(rows.filter(({ key }) => !this.#previews.has(key)))) {
      for (const { key } of missing) this.#previews.set(key, '');
      const ids = missing.map(({ ref }) => ref.id);
      const answer = await this.request('mail-previews', { accountId, folder, ids }, doctor).catch(
        () => null,
      );
      for (const { key, ref } of missing) {
        if (answer) this.#previews.set(key, answer.previews[ref.id] ?? '');
        else this.#previews.delete(key);
      }
      this.#publish();
    }
  }

  /** An answer that was asked for before an edit was confirmed must not undo it. */
  #sinceAsked = (rows: MessageRow[], askedAt: number) =>
    edited(
      rows,
      this.#edits.filter(({ confirmedAt = 0 }) => confirmedAt > askedAt),
    );

  #unfinished = () => this.#parts.filter(({ cursor, error, rows }) => cursor && !error && rows.length > 0);

  #publish(): void {
    const unfinished = this.#unfinished();
    const shown = this.#parts.flatMap((state) => {
      // Older rows wait until the other parts have loaded that far.
      const edge = Math.max(...unfinished.filter((other) => other !== state).map(edgeOf));
      return state.rows.filter((row) => timeOf(row) >= edge);
    });
    const pending = this.#edits.filter(({ confirmedAt }) => !confirmedAt);
    this.update({
      rows: edited(shown, pending)
        .map((row) => ({ ...row, preview: row.preview || (this.#previews.get(row.key) ?? '') }))
        .sort((a, b) => timeOf(b) - timeOf(a) || (a.key < b.key ? -1 : 1)),
      isLoading: this.#parts.some(({ isLoading }) => isLoading),
      awaited: this.#parts.flatMap(({ part, isLoading, cursor }) =>
        isLoading && cursor === undefined ? part : [],
      ),
      hasMore: unfinished.length > 0,
      errors: this.#parts.flatMap(({ part, error }) => (error ? { part, error } : [])),
    });
  }
}

export const messageKey = (doctor: string, { accountId, folder, id }: MessageRef) =>
  `${doctor}:${accountId}:${folder}:${id}`;
const timeOf = ({ date }: MessageRow) => Date.parse(date ?? '') || 0;
/** The time of the oldest loaded row. A row without a date says nothing about it. */
const edgeOf = ({ rows }: PartState) =>
  rows.reduce((edge, row) => Math.min(edge, timeOf(row) || edge), Infinity);
const isStale = (error: unknown) => error instanceof Refusal && error.code === 'mail_stale';

const withFlags = (row: MessageRow, { deleted, ...flags }: Partial<MessageFlags>) =>
  deleted ? [] : [{ ...row, ...flags }];

const edited = (rows: MessageRow[], edits: readonly Edit[]) =>
  edits.reduce(
    (before, { keys, flags }) => before.flatMap((row) => (keys.has(row.key) ? withFlags(row, flags) : row)),
    rows,
  );

function appended({ rows }: PartState, more: MessageRow[], { cursor }: MessagePage) {
  const keys = new Set(rows.map(({ key }) => key));
  return { rows: [...rows, ...more.filter(({ key }) => !keys.has(key))], cursor };
}

function byFolder(rows: readonly MessageRow[]) {
  const folders = new Set(rows.map(({ ref }) => ref.folder));
  return [...folders].map((folder) => [folder, rows.filter(({ ref }) => ref.folder === folder)] as const);
}

import { ImapFlow } from 'imapflow';
import { isKeyringSilent } from '../../../core/data/sealed.ts';
import { loginOf, tlsFor } from '../../accounts/credentials.ts';
import { fail, failedWith, MailError } from '../../mail-error.ts';
import type { AccountState } from '../account-state.ts';

/**
 * Lists and changes go through "main", and messages through "reader", so that a slow search doesn't hold up reading.
 * "watch" stays in the inbox for the server's notices. A symbol names a connection for one large download.
 */
export type Channel = 'main' | 'reader' | 'watch' | symbol;

const IDLE_MS = 5 * 60_000;

/** The connections of one account, each opened on first use. */
export class ImapConnections {
  readonly #clients = new Map<Channel, Promise<ImapFlow>>();
  readonly #idleTimers = new Map<Channel, NodeJS.Timeout>();
  #isClosed = false;

  constructor(
    private readonly state: AccountState,
    private readonly onWatchLost: () => void,
  ) {}

  /** Repeatable work runs once more if a connection that was kept open turns out to be dead. */
  async use<Result>(
    channel: Channel,
    work: (client: ImapFlow) => Promise<Result>,
    { isRepeatable = true } = {},
  ): Promise<Result> {
    const isReused = this.#clients.has(channel);
    const opening = this.#clientOf(channel);
    const client = await opening;
    clearTimeout(this.#idleTimers.get(channel));
    try {
      return await work(client);
    } catch (error) {
      if (client.usable) throw toMailError(error, false);
      // Another caller of the dead connection may have opened the next one already.
      if (this.#clients.get(channel) === opening) this.#drop(channel);
      if (isReused && isRepeatable) return await this.use(channel, work, { isRepeatable: false });
      throw new MailError('offline', (error as Error).message);
    } finally {
      clearTimeout(this.#idleTimers.get(channel));
      if (typeof channel === 'symbol' || this.#isClosed) this.#drop(channel);
      else if (channel !== 'watch')
        this.#idleTimers.set(channel, setTimeout(() => this.#drop(channel), IDLE_MS).unref());
    }
  }

  close(): void {
    this.#isClosed = true;
    for (const channel of this.#clients.keys()) this.#drop(channel);
  }

  #drop(channel: Channel): void {
    clearTimeout(this.#idleTimers.get(channel));
    this.#clients.get(channel)?.then(
      (client) => client.close(),
      () => {},
    );
    this.#clients.delete(channel);
  }

  #clientOf(channel: Channel): Promise<ImapFlow> {
    const known = this.#clients.get(channel);
    if (known) return known;
    const opening = this.#open();
    const forget = () => {
      if (this.#clients.get(channel) === opening) this.#clients.delete(channel);
      if (channel === 'watch' && !this.#isClosed && !this.state.broken) this.onWatchLost();
    };
    this.#clients.set(channel, opening);
    opening.then((client) => client.on('close', forget), forget);
    return opening;
  }

  async #open(): Promise<ImapFlow> {
    const { state } = this;
    if (state.broken) throw state.broken;
    try {
      const client = await connectImap(state);
      client.on('exists', () => state.changed('content'));
      client.on('expunge', () => state.changed('content'));
      client.on('flags', () => state.changed('flags'));
      return client;
    } catch (error) {
      if (isKeyringSilent(error)) throw error;
      const { authenticationFailed, serverResponseCode, responseStatus } = error as ImapError;
      const failure = toMailError(error, !responseStatus);
      // Providers lock an account after a few wrong passwords.
      if (authenticationFailed && responseStatus && serverResponseCode !== 'UNAVAILABLE')
        state.broken = new MailError(
          state.account.provider === 'gmail' ? 'reauthorize' : 'mailbox',
          failure.text,
        );
      else if (failedWith(failure, 'reauthorize')) state.broken = failure;
      throw state.broken ?? failure;
    }
  }
}

/** The login never travels in the clear: without implicit TLS, the server must offer STARTTLS. */
async function connectImap(state: AccountState): Promise<ImapFlow> {
  const { provider, imap_host, imap_port, imap_secure } = state.account;
  const server =
    provider === 'gmail' ? { host: 'imap.gmail.com', port: 993 } : { host: imap_host, port: imap_port };
  const { host, port } = server;
  if (!host || !port) fail('mailbox', 'IMAP configuration is incomplete');
  const auth = await loginOf(state);
  const attempt = async (secure: boolean) => {
    const client = new ImapFlow({
      ...{ host, port, auth, secure },
      doSTARTTLS: secure ? undefined : true,
      tls: tlsFor(host),
      logger: false,
      autoIdleDelay: 250,
      connectionTimeout: 15_000,
      greetingTimeout: 15_000,
      socketTimeout: 60_000,
    });
    client.on('error', (error: ImapError) => console.warn('[mail] imap connection error:', error.code));
    await client.connect().catch((error) => {
      client.close();
      throw error;
    });
    return client;
  };
  if (imap_secure === 0) return attempt(false);
  return attempt(true).catch(async (error: ImapError) => {
    // The server greeted in plain text.
    if (!/^ERR_SSL_(WRONG_VERSION_NUMBER|PACKET_LENGTH_TOO_LONG)$/.test(error.code ?? '')) throw error;
    const client = await attempt(false);
    state.account.imap_secure = 0;
    state.db.run`UPDATE email_accounts SET imap_secure = 0 WHERE id = ${state.account.id}`;
    return client;
  });
}

interface ImapError extends Error {
  code?: string;
  responseStatus?: string;
  responseText?: string;
  serverResponseCode?: string;
  authenticationFailed?: boolean;
  mailboxMissing?: boolean;
}

function toMailError(error: unknown, isOffline: boolean): MailError {
  if (error instanceof MailError) return error;
  const { responseText, serverResponseCode, mailboxMissing, message } = error as ImapError;
  if (mailboxMissing || serverResponseCode === 'NONEXISTENT') return new MailError('not_found');
  return new MailError(isOffline ? 'offline' : 'mailbox', responseText || message);
}

/** Runs `work` while the connection is in this folder. */
export async function inFolder<Result>(
  client: ImapFlow,
  path: string,
  work: (folder: OpenFolder) => Promise<Result>,
): Promise<Result> {
  const lock = await client.getMailboxLock(path);
  try {
    const validity = String((client.mailbox || fail('offline')).uidValidity);
    const uidOf = (id: string) => {
      const [, of, uid] = /^(\d+):(\d{1,10})$/.exec(id) ?? fail('invalid');
      return of === validity ? Number(uid) : fail('stale');
    };
    return await work({ client, path, uidOf, idOf: (uid) => `${validity}:${uid}` });
  } finally {
    lock.release();
  }
}

export interface OpenFolder {
  client: ImapFlow;
  path: string;
  /** An id holds the folder's UIDVALIDITY: after a renumbering, its UID would name another message. */
  idOf(uid: number): string;
  uidOf(id: string): number;
}

/** The client library reports a refused command by returning nothing. */
export const completed = <Result>(result: Result | false | undefined): Result =>
  result || fail('mailbox', 'The server did not complete the command');

export const BY_UID = { uid: true };

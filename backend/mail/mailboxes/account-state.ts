import type { EmailAccount } from '#shared/mail/mail.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import type { MailError } from '../mail-error.ts';

const DEBOUNCE_MS = 150;

/** What is remembered of an account while its mailbox is open. */
export class AccountState {
  /** The server refused the login. No other is tried until the account is checked or changed. */
  broken: MailError | null = null;
  unread: { at: number; count: Promise<number> } | null = null;
  #pending: { flagsOnly: boolean; timer: NodeJS.Timeout } | null = null;

  constructor(
    readonly doctor: DoctorCode,
    readonly account: EmailAccount,
  ) {}

  get db(): Database {
    return databaseOf(this.doctor);
  }

  /** A burst of changes is announced once. */
  changed(what: 'content' | 'flags'): void {
    this.unread = null;
    this.#pending ??= { flagsOnly: true, timer: setTimeout(() => this.#announce(), DEBOUNCE_MS).unref() };
    if (what === 'content') this.#pending.flagsOnly = false;
  }

  #announce(): void {
    const flagsOnly = this.#pending?.flagsOnly ?? false;
    this.#pending = null;
    announce('mail', this.doctor, { accountId: this.account.id, flagsOnly });
  }
}

import { setTimeout as sleep } from 'node:timers/promises';
import type { Site } from '#desktop/desktop.ts';
import type { CodeAnswer, CodeMailbox, CodeMailboxes, CodeMailboxIssue } from './code-mailboxes.ts';
import { type PageState, pageState, sendCode, sendLoginForm } from './sign-in-page.ts';

export interface Credentials {
  username: string;
  password: string;
}

interface Options {
  /** Without them, the program only types the code that arrives. */
  credentials: Credentials | null;
  mailboxes: CodeMailboxes;
  onIssue(issue: CodeMailboxIssue | null): void;
  /** The program leaves the page to the user. */
  onStopped(step: 'login' | 'code', reason: string): void;
}

const PAGE_MS = 15_000;
const MARKS_MS = 8000;
const CODE_MS = 3 * 60_000;
const LOOK_BACK_MS = 10 * 60_000;
/** Between two questions to one mailbox. */
const PAUSE_MS = 4000;

/**
 * Signs in to the eHealth agency for one window: it sends the login form, waits for the code in the doctor's mailboxes,
 * and types it. Each page begins a new generation, at which the work for the former one ends.
 */
export class EsanteSignIn {
  readonly #options: Options;
  #generation = 0;
  #isFormSent = false;
  readonly #typed = new Set<string>();
  readonly #issues = new Map<number, CodeMailboxIssue>();
  /** The newest mail of each mailbox before the code was asked for, by which the code is known to be new. */
  #marks: Promise<Map<number, string>> | undefined;
  /** Questions that were asked as soon as the code was on its way. */
  readonly #early = new Map<number, Promise<CodeAnswer>>();
  #lastMail: { mailbox: number; ref: string } | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  pageReady(): number {
    this.#options.onIssue(null);
    return ++this.#generation;
  }

  isCurrent(generation: number): boolean {
    return generation === this.#generation;
  }

  /** Must run before the code is asked for. */
  loginPageCommitted(): void {
    this.#marks ??= this.#collectMarks();
  }

  async drive(site: Site, generation: number): Promise<void> {
    const deadline = Date.now() + PAGE_MS;
    while (this.isCurrent(generation) && Date.now() < deadline) {
      const state = await site.run<PageState>(pageState()).catch(() => 'pending');
      if (!this.isCurrent(generation)) return;
      if (state === 'code') return this.#enterCode(site, generation);
      if (state === 'loginForm') {
        this.loginPageCommitted();
        const { credentials } = this.#options;
        if (credentials && !this.#isFormSent) return this.#sendForm(site, generation, credentials);
      }
      await sleep(100);
    }
  }

  signedIn(): void {
    this.#marks = undefined;
    this.#early.clear();
    const mail = this.#lastMail;
    this.#lastMail = undefined;
    if (mail) this.#options.mailboxes.remove(mail.mailbox, mail.ref).catch(() => {});
  }

  detach(): void {
    this.#generation++;
  }

  async #sendForm(site: Site, generation: number, { username, password }: Credentials): Promise<void> {
    this.#isFormSent = true;
    const marks = await this.#knownMarks();
    if (!this.isCurrent(generation)) {
      this.#isFormSent = false;
      return;
    }
    const answer = await site.run<string>(sendLoginForm(username, password)).catch(reasonOf);
    if (answer !== 'sent') {
      this.#isFormSent = false;
      this.#options.onStopped('login', answer);
      return;
    }
    for (const { id } of await this.#usable()) {
      const question = this.#options.mailboxes.code(id, questionFor(marks.get(id), Date.now()));
      // The failure is looked at once the page asks for the code.
      question.catch(() => {});
      this.#early.set(id, question);
    }
  }

  async #enterCode(site: Site, generation: number): Promise<void> {
    this.#lastMail = undefined;
    const early = new Map(this.#early);
    this.#early.clear();
    const start = Date.now();
    const [mailboxes, marks] = await Promise.all([this.#options.mailboxes.list(), this.#knownMarks()]);
    const wait = { isOver: false };
    const isOpen = () => !wait.isOver && this.isCurrent(generation) && Date.now() < start + CODE_MS;
    await Promise.all(
      mailboxes.map(async (mailbox) => {
        const known = this.#issues.get(mailbox.id);
        if (known) return this.#options.onIssue(known);
        const found = await this.#awaitCode(mailbox, marks.get(mailbox.id), early.get(mailbox.id), isOpen);
        if (!found || !isOpen()) return;
        wait.isOver = true;
        await this.#typeCode(site, mailbox.id, found);
      }),
    );
  }

  /** Asks a mailbox until it has a code that wasn't typed yet. */
  async #awaitCode(
    mailbox: CodeMailbox,
    mark: string | undefined,
    early: Promise<CodeAnswer> | undefined,
    isOpen: () => boolean,
  ): Promise<{ code: string; ref?: string } | undefined> {
    let question = questionFor(mark, Date.now());
    let coming = early;
    while (isOpen()) {
      const asked = Date.now();
      const isEarly = Boolean(coming);
      const answer = await (coming ?? this.#options.mailboxes.code(mailbox.id, question)).catch(
        (error: unknown) => this.#fail(mailbox, error),
      );
      coming = undefined;
      if (answer === undefined) return;
      const { code = null, receivedAt = null, next, ref } = answer ?? {};
      const arrived = Date.parse(receivedAt ?? '');
      const isNew = question.after !== undefined || !(arrived < Date.parse(question.since));
      if (code && isNew && !this.#typed.has(code)) return { code, ref };
      if (question.after && next) question = { ...question, after: next };
      if (code && this.#typed.has(code) && arrived) {
        question = { ...question, since: new Date(arrived + 1).toISOString() };
        if (!question.after) continue;
      }
      if (!isEarly) await sleep(Math.max(0, asked + PAUSE_MS - Date.now()));
    }
  }

  async #typeCode(site: Site, mailbox: number, { code, ref }: { code: string; ref?: string }): Promise<void> {
    this.#typed.add(code);
    this.#options.onIssue(null);
    const answer = await site.run<string>(sendCode(code)).catch(reasonOf);
    if (answer === 'typed') return;
    if (answer !== 'sent') return this.#options.onStopped('code', answer);
    if (!ref) return;
    this.#lastMail = { mailbox, ref };
    await this.#options.mailboxes.markSeen(mailbox, ref).catch(() => {});
  }

  async #collectMarks(): Promise<Map<number, string>> {
    const marks = new Map<number, string>();
    const ofMailbox = async (mailbox: CodeMailbox) => {
      const mark = await this.#options.mailboxes
        .mark(mailbox.id)
        .catch((error: unknown) => this.#fail(mailbox, error));
      if (mark) marks.set(mailbox.id, mark);
    };
    const all = this.#usable().then((mailboxes) => Promise.all(mailboxes.map(ofMailbox)));
    await Promise.race([all, sleep(MARKS_MS, undefined, { ref: false })]);
    return marks;
  }

  async #knownMarks(): Promise<Map<number, string>> {
    return (await this.#marks) ?? new Map();
  }

  async #usable(): Promise<CodeMailbox[]> {
    return (await this.#options.mailboxes.list()).filter(({ id }) => !this.#issues.has(id));
  }

  #fail({ id, email }: CodeMailbox, error: unknown): undefined {
    const issue = { email, reason: this.#options.mailboxes.reasonOf(error) };
    this.#issues.set(id, issue);
    this.#options.onIssue(issue);
    this.#options.onStopped('code', issue.reason);
  }
}

/** With a mark, the mailbox answers what came after it, and otherwise what came since a time. */
const questionFor = (after: string | undefined, now: number) => ({
  after,
  since: new Date(now - LOOK_BACK_MS).toISOString(),
});

const reasonOf = (error: Error) => error.message;

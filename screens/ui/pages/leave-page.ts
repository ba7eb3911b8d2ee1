import i18next from 'i18next';
import { useEffect, useEffectEvent, useLayoutEffect } from 'react';
import { type Blocker, type Location, useBlocker, useLocation } from 'react-router';
import {
  drawnPatient,
  goOnTyping,
  isPageLeft,
  isPatientComing,
  leaveQuestion,
  noteNavigation,
  notePage,
  stayOncePaused,
  stayOnPage,
} from './awaited-page.ts';
import { askToGiveUp, forgetUnsaved, isUnsaved, nameLostWithWindow, nameWaitingFiles } from './unsaved.ts';

export interface Leaving {
  /** The window is closing, not only changing its page. */
  isClosing: boolean;
  /** The patient's tab closes with the page, so nothing will remind the user of what he leaves for later. */
  isTabClosing: boolean;
  /** An invoice is made next, so its patient's visit is over. Without an id, it is for whoever is open. */
  invoice: { patientId?: number | null } | null;
  /** Raises the window before a question, which may otherwise go unseen. */
  showWindow(): void;
  /** Aborted once the user stays or chooses anew, while a guard is still busy or asks. */
  signal: AbortSignal;
}
type LeaveGuard = (leaving: Leaving) => Promise<boolean>;
type LeaveNeed = (leaving: Pick<Leaving, 'invoice'>) => boolean;
/** Each guard, and whether it has anything to do before a change of page. */
const guards = new Map<LeaveGuard, LeaveNeed>();

/**
 * Runs before every way off the page, and can save or ask. The user stays if it resolves to false. While `isNeeded` says
 * no, a change of page needn't wait for it.
 */
export function useLeaveGuard(guard: LeaveGuard, isNeeded: LeaveNeed = () => true): void {
  const latest = useEffectEvent(guard);
  const latestNeed = useEffectEvent(isNeeded);
  useEffect(() => {
    const registered: LeaveGuard = (leaving) => latest(leaving);
    guards.set(registered, (leaving) => latestNeed(leaving));
    return () => void guards.delete(registered);
  }, []);
}

let departure = new AbortController();
/** Aborted once the user stays on the page, or chooses anew. */
export const leavingSignal = (): AbortSignal => departure.signal;
let checking: Promise<boolean> | null = null;

/** The patients whose invoice is being begun: the user has answered about their visit. */
const invoicing = new Set<number | null | undefined>();
const isAnswered = ({ invoice }: Partial<Leaving>): boolean => !!invoice && invoicing.has(invoice.patientId);

/** Runs the guards once, however many ways off the page are tried meanwhile. */
function runGuards(leaving: Partial<Leaving>): Promise<boolean> {
  if (isAnswered(leaving)) return Promise.resolve(true);
  const { signal } = departure;
  const given = { isClosing: false, isTabClosing: false, invoice: null, showWindow() {}, signal, ...leaving };
  checking ??= (async () => {
    for (const guard of [...guards.keys()]) {
      if (await guard(given)) continue;
      // The answer must not cancel a later choice.
      if (!signal.aborted) cancelLeaving();
      return false;
    }
    return true;
  })().finally(() => {
    checking = null;
  });
  return checking;
}

/** The navigation that waits for an answer or a save, as the router told it last. */
let held: Blocker | null = null;
/** Where the last navigation leads, unless the user has chosen to stay since. The router tells it later. */
let wanted: Location | null = null;
let mayLeave = false;
let isAsking = false;

/** Drops a navigation that still waits for an answer or a save. Name the patient on screen if he was chosen again. */
export function cancelLeaving(patientId?: number): void {
  dropLeaving();
  stayOnPage(patientId);
}

/** The patient who was chosen last can't be opened. */
export function loseChoice(patientId: number): void {
  dropLeaving();
  stayOncePaused(patientId);
}

function dropLeaving(): void {
  leaveQuestion();
  departure.abort();
  departure = new AbortController();
  held?.reset?.();
  held = null;
  wanted = null;
}

/** Settled once the search is closed that somebody has opened on his way off the page. */
let searching: Promise<void> | null = null;

/** Takes back the question that is asked on the way off the page. */
let makeRoom = () => {};

/** A question would cover the search and take its keys. It makes room, and comes again once the user has done. */
export function askAfter(search: Promise<void>): void {
  searching = search;
  // While React still draws the search, the question can't hear that it has to close.
  queueMicrotask(() => makeRoom());
}

/** For a question that comes by itself. `ask` closes it once its signal is aborted. False if the user stays on the page. */
export async function askOnLeaving(
  { signal }: Leaving,
  ask: (signal: AbortSignal) => Promise<boolean>,
): Promise<boolean> {
  while (!signal.aborted) {
    await searching;
    const question = new AbortController();
    makeRoom = () => question.abort();
    signal.addEventListener('abort', makeRoom);
    const answer = !signal.aborted && (await ask(question.signal));
    if (!question.signal.aborted) return answer;
  }
  return false;
}

/**
 * Closes the question on the way to another page, as Escape does, for somebody who chooses anew by key. False if the user
 * isn't on his way, so that the open dialog is another one.
 */
export function takeBackQuestion(): boolean {
  if (held?.state !== 'blocked' && !isPatientComing()) return false;
  dropLeaving();
  return true;
}

/** Asks once, however often a later navigation replaces the one that waits. The last choice wins. */
function goOnOrAsk(): void {
  if (held?.state !== 'blocked') mayLeave = false;
  else if (!wanted) held.reset();
  else if (held.location !== wanted) return;
  else if (mayLeave) held.proceed();
  else if (!isAsking) {
    isAsking = true;
    const { signal } = departure;
    void mayLeavePage({ invoice: invoiceAt(held.location) }).then((answer) => {
      isAsking = false;
      mayLeave = answer && !signal.aborted;
      if (mayLeave) goOnTyping();
      else if (!signal.aborted) cancelLeaving();
      // A choice that was made since is asked about anew.
      goOnOrAsk();
    });
  }
}

/** Returns false if the user stays with what he typed. */
export async function discardForClose(showWindow: () => void): Promise<boolean> {
  const named = nameLostWithWindow();
  if (isUnsaved() || named.length) {
    showWindow();
    if (!(await askToGiveUp({ named }))) return false;
  }
  return runGuards({ isClosing: true, showWindow });
}

/** A reload asks only about forms and chosen files, since drafts survive it. */
export async function discardForReload(): Promise<boolean> {
  const named = nameWaitingFiles();
  if (isUnsaved()) return askToGiveUp({ named });
  const title = i18next.t('ui.giveUpFilesTitle', 'Abandonner ces fichiers ?');
  return !named.length || askToGiveUp({ named, title });
}

let isCleared = false;

/** For a step that must know before it navigates. After true, the navigation that follows at once isn't held back. */
export async function mayLeavePage(
  leaving: Partial<Pick<Leaving, 'isTabClosing' | 'invoice'>> = {},
): Promise<boolean> {
  const { signal } = departure;
  if (isUnsaved() && !(await askToGiveUp({ signal }))) return false;
  if (!(await runGuards(leaving)) || signal.aborted) return false;
  forgetUnsaved();
  isCleared = true;
  setTimeout(() => {
    isCleared = false;
  });
  return true;
}

/** For an invoice that is made over the page. Returns false if the user goes on with the visit. */
export const mayInvoice = (patientId: number | null | undefined): Promise<boolean> =>
  runGuards({ invoice: { patientId } });

/**
 * Begins an invoice whose acts depend on what the user answers about the visit, which may be of another day. Nothing that
 * `begin` opens asks about it again. Resolves to its result.
 */
export async function beginInvoice(patientId: number, begin: () => Promise<unknown>): Promise<unknown> {
  // An impatient second click must not begin another one.
  if (!(await mayInvoice(patientId)) || invoicing.has(patientId)) return;
  invoicing.add(patientId);
  return begin().finally(() => invoicing.delete(patientId));
}

/** The invoice that is made on a page. An estimate isn't one. */
const invoiceAt = ({ pathname, state }: Location): Leaving['invoice'] =>
  pathname.startsWith('/invoices/invoice-') && pathname !== '/invoices/invoice-devis'
    ? { patientId: state?.patientId }
    : null;

/** Holds back links, the way back and the choice of another doctor. Call it once, inside the router. */
export function useUnsavedGuard(): void {
  const { key, pathname } = useLocation();
  const blocker = useBlocker(({ nextLocation, historyAction }) => {
    wanted = nextLocation;
    noteNavigation(nextLocation.state?.patientId, historyAction === 'REPLACE');
    // Back at once on a page that was already being left, before the next one was drawn: there is nothing to ask.
    const isBack = nextLocation.pathname === pathname && nextLocation.state?.patientId === drawnPatient();
    if (isBack && historyAction !== 'POP' && isPageLeft()) return false;
    const leaving = { invoice: invoiceAt(nextLocation) };
    const isAsked = () => !isAnswered(leaving) && [...guards.values()].some((isNeeded) => isNeeded(leaving));
    return !isCleared && (isUnsaved() || isAsked());
  });
  useEffect(() => {
    held = blocker;
    goOnOrAsk();
  }, [blocker]);
  useLayoutEffect(() => notePage(key), [key]);
}

import i18next from 'i18next';
import {
  createContext,
  createElement,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react';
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
import { confirm } from './confirm.tsx';

/** The forms with typed work that only their own button saves, and whether it is still there. */
const unsaved = new Map<object, () => boolean>();
const isUnsaved = (): boolean => [...unsaved.values()].some((isHeld) => isHeld());

/** Work that outlives its page, but not its window. */
const untilClose = new Set<() => ReactNode>();

type Forms = Map<object, { isBusy: boolean; isHeld(): boolean }>;
const always = () => true;

/** The dialog around a component, with its changed and busy forms. Once closed, it fades out for a moment. */
export const DialogForms = createContext<{ forms: Forms; isOpen: boolean } | null>(null);

/**
 * While `isChanged`, leaving the form, its dialog, its page or its window asks first. While `isBusy`, its text is on its
 * way: the dialog stays, and the page may move on. `Form` and `Dialog` call this; use it for what stands in neither.
 * `isHeld` is asked on leaving, for a text that may have gone meanwhile.
 */
export function useUnsaved(isChanged: boolean, isBusy = false, isHeld = always) {
  const form = useRef({}).current;
  const page = useRef({ forms: new Map() as Forms, isOpen: true }).current;
  const { forms, isOpen } = use(DialogForms) ?? page;
  // Before anything can navigate.
  useLayoutEffect(() => {
    if (!isOpen || !(isChanged || isBusy)) return;
    forms.set(form, { isBusy, isHeld });
    if (!isBusy) unsaved.set(form, isHeld);
    return () => {
      forms.delete(form);
      unsaved.delete(form);
    };
  }, [form, forms, isOpen, isChanged, isBusy, isHeld]);
  return { giveUp: () => giveUp(forms) };
}

/** Asks whether what these forms hold may be lost. False if the user goes on typing, or if one of them is busy. */
export async function giveUp(forms: Forms): Promise<boolean> {
  const states = [...forms.values()];
  if (states.some(({ isBusy }) => isBusy)) return false;
  if (states.some(({ isHeld }) => isHeld()) && !(await askToGiveUp())) return false;
  for (const form of forms.keys()) unsaved.delete(form);
  return true;
}

/**
 * Asks before the window closes while `nameUnsaved` returns something: what would be lost, which may stand on another
 * page than the one that is open. Returns an unsubscribe function.
 */
export function askBeforeClose(nameUnsaved: () => ReactNode): () => void {
  untilClose.add(nameUnsaved);
  return () => void untilClose.delete(nameUnsaved);
}

/** The files that were chosen on this computer and still wait: not even a reload keeps them. */
const waitingFiles = new Set<() => readonly string[]>();

/**
 * Asks before the window closes or reloads while `listNames` returns the names of chosen files that haven't left yet.
 * Returns an unsubscribe function.
 */
export function askBeforeFilesAreLost(listNames: () => readonly string[]): () => void {
  waitingFiles.add(listNames);
  return () => void waitingFiles.delete(listNames);
}

function nameWaitingFiles(): string[] {
  const names = [...waitingFiles].flatMap((listNames) => listNames()).join(', ');
  return names
    ? [i18next.t('ui.filesWaiting', 'Pas encore envoyé ni enregistré : {{names}}', { names })]
    : [];
}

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
export function useLeaveGuard(guard: LeaveGuard, isNeeded: LeaveNeed = always): void {
  const latest = useEffectEvent(guard);
  const latestNeed = useEffectEvent(isNeeded);
  useEffect(() => {
    const registered: LeaveGuard = (leaving) => latest(leaving);
    guards.set(registered, (leaving) => latestNeed(leaving));
    return () => void guards.delete(registered);
  }, []);
}

let departure = new AbortController();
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
  makeRoom();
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
  const elsewhere = [...[...untilClose].map((nameUnsaved) => nameUnsaved()), ...nameWaitingFiles()].filter(
    Boolean,
  );
  if (isUnsaved() || elsewhere.length) {
    showWindow();
    if (!(await askToGiveUp(elsewhere))) return false;
  }
  return runGuards({ isClosing: true, showWindow });
}

/** A reload asks only about forms and chosen files, since drafts survive it. */
export async function discardForReload(): Promise<boolean> {
  const files = nameWaitingFiles();
  if (isUnsaved()) return askToGiveUp(files);
  return !files.length || askToGiveUp(files, i18next.t('ui.giveUpFilesTitle', 'Abandonner ces fichiers ?'));
}

let isCleared = false;

/** For a step that must know before it navigates. After true, the navigation that follows at once isn't held back. */
export async function mayLeavePage(
  leaving: Partial<Pick<Leaving, 'isTabClosing' | 'invoice'>> = {},
): Promise<boolean> {
  const { signal } = departure;
  if (isUnsaved() && !(await askToGiveUp())) return false;
  if (!(await runGuards(leaving)) || signal.aborted) return false;
  unsaved.clear();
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
 * `begin` opens asks about it again.
 */
export async function beginInvoice(patientId: number, begin: () => Promise<unknown>): Promise<void> {
  // An impatient second click must not begin another one.
  if (!(await mayInvoice(patientId)) || invoicing.has(patientId)) return;
  invoicing.add(patientId);
  await begin().finally(() => invoicing.delete(patientId));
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

let asking: Promise<boolean> | null = null;

/** One question at a time, however often somebody wants to leave. */
export function askToGiveUp(
  named: readonly ReactNode[] = [],
  title = i18next.t('ui.giveUpTitle', 'Abandonner ce que vous avez saisi ?'),
): Promise<boolean> {
  asking ??= confirm({
    title,
    message: named.length > 0 && named.map((name, index) => createElement('div', { key: index }, name)),
    yes: i18next.t('ui.giveUp', 'Abandonner'),
    no: i18next.t('ui.keepEditing', 'Continuer la saisie'),
    signal: departure.signal,
  }).finally(() => {
    asking = null;
  });
  return asking;
}

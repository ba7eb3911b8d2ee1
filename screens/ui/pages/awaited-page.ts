import i18next from 'i18next';
import { notifyWarning } from '../../data/notifications.ts';

/**
 * Between two pages, what is typed belongs to the one that comes. Until a field of that page has the focus, an invisible
 * one has it, and takes keys, accents and pasted text like any other. Then its text moves on at once.
 *
 * The router's guard reports each navigation, so whoever adds a way to a patient only needs to navigate.
 */
interface Awaited {
  /** A patient's id, what a shortcut opens next, or the field behind a dialog. */
  what: number | 'next' | 'behind';
  isGoal(focused: Element): boolean;
  /** The patient's header that was drawn as the wait began. */
  header: Element | null;
  /** The router has begun to open the page. */
  isOpening?: boolean;
  /** It has drawn the page since, or what stands in its place. */
  isDrawn?: boolean;
  /** The page can't come. */
  isLost?: boolean;
}
let awaited: Awaited | null = null;

/** How long a page may take to focus a field, once it is drawn and nothing is asked any more. */
const MAX_WAIT_MS = 10_000;
/** Who hasn't typed for so long reads what the screen says. */
const PAUSE_MS = 1000;
/** By then, a screen reader has followed the focus. */
const SPOKEN_MS = 500;
let timer = 0;
let typedAt = 0;
/** When the last key but Enter was pressed: one of a word, or any that followed without a pause, such as an arrow. */
let wordKeyAt = 0;

/** What had the focus as the wait began. */
let before: Element | null = null;

/** The field of a page in which somebody typed last. */
let lastField: HTMLElement | null = null;

let choices = 0;

/** The key of the page that is drawn, in the router's history. */
let drawnKey: string | null = null;

/** The root component calls it after each change of page. */
export function notePage(key: string): void {
  drawnKey = key;
  if (awaited?.isOpening && !awaited.isLost) {
    awaited.isDrawn = true;
    startTimer();
  }
  const patientId = patientOnScreen();
  if (!awaited || !patientId || awaited.what !== patientId) return;
  // A field that was there before doesn't take the focus anew: the page has changed only in part, or the user is back at it
  // before another one was drawn.
  if (!lastField?.isConnected && awaited.header !== patientHeader()) return;
  awaited.isGoal = (focused) => isOnPageOf(patientId, focused);
  focusPage();
}

/** Whether the router has gone on, and the next page is still being drawn. */
export const isPageLeft = (): boolean => (history.state?.key ?? 'default') !== drawnKey;

const patientHeader = () => document.querySelector<HTMLElement>('[data-patient-header]');

/** Whose page is drawn, even if it is being left. The page's header names him. */
export function drawnPatient(): number | null {
  const header = patientHeader();
  return header && Number(header.dataset.patientHeader);
}

/** Who is on screen. The active tab only follows it. */
export const patientOnScreen = (): number | null => (isPageLeft() ? null : drawnPatient());

/** Whether somebody was chosen who isn't on screen yet. A shortcut would still act on the patient before him. */
export const isPatientComing = (shown = patientOnScreen()): boolean =>
  typeof awaited?.what === 'number' && awaited.what !== shown;

/** Whether a dialog takes the keys. One that is closed still fades out while the page has the focus again. */
export const isDialogOpen = (): boolean => isAsked() && !document.activeElement?.closest('main');

/** Whether somebody types in a dialog, such as the search. A button that comes under it must not take his Enter. */
export const isTypingInDialog = (): boolean =>
  isTextField(document.activeElement) && !!document.activeElement?.closest('[aria-modal=true]');

/** Whether the next letter goes into a text, be it one for a page that hasn't come yet. A password is none. */
export const isTypingText = (): boolean =>
  isWaitingFocused() ||
  (isTextField(document.activeElement) && !document.activeElement?.matches('[type=password]'));

/** Awaits a patient's page. The returned function tells whether he still is the last choice, once his card has come. */
export function awaitPatient(patientId: number): () => boolean {
  const choice = ++choices;
  // It may be another page about the patient on screen.
  const isNew = patientId === patientOnScreen() ? isNewFromNow() : () => true;
  wait(patientId, (focused) => isOnPageOf(patientId, focused) && isNew(focused));
  return () => choice === choices;
}

/** Awaits the page or dialog that a shortcut opens. */
export function awaitNextField(): void {
  const isNew = isNewFromNow();
  // A page that was chosen before may still come first, such as the print of an invoice.
  const isOfPageBefore = (focused: Element) => isInPage(focused) && isPageLeft();
  wait(
    'next',
    (focused) => isNew(focused) && !isOfPageBefore(focused) && !focused.matches('[type=password]'),
  );
}

/** Awaits the end of a dialog that comes over the page by itself, for somebody who types on without looking. */
export function awaitFieldBehindDialog(): void {
  const field = document.activeElement;
  if (!awaited && isTextField(field)) wait('behind', (focused) => focused === field);
}

/** Takes what was typed for the awaited page before it was awaited. */
export function typeAhead(text: string): void {
  if (awaited) waiting.value += text;
  else nameLost(text);
}

/** The router's guard calls it before each navigation. Nobody is taken away from a field in which he types. */
export function noteNavigation(patientId: number | undefined, isRedirect: boolean): void {
  const focused = document.activeElement;
  if (!patientId) {
    // Nobody has chosen a redirect, but it may lead away from the awaited page.
    if (isRedirect && !awaited?.isOpening) return;
    choices++;
    if (awaited?.what !== 'next') giveUp();
    // The page only focuses its first field if nobody has the focus, but a link of the rail would keep it.
    if (focused instanceof HTMLElement && isInPage(focused) && !focused.closest('main')) focused.blur();
    return;
  }
  const isOnScreen = patientId === patientOnScreen();
  // The keys have their place already: they wait for this page or for a dialog, or go into a field that stays, which is
  // one of the patient on screen or of a dialog.
  const isTyping = awaited
    ? isOnScreen || awaited.what === patientId || awaited.what === 'next'
    : isTextField(focused) && (isOnScreen || !isInPage(focused));
  if (!isTyping) awaitPatient(patientId);
  if (awaited?.what === patientId) awaited.isOpening = true;
}

/** The user stays where he is, and types on there. Name the patient if he was chosen again: his page may still load. */
export function stayOnPage(patientId?: number): void {
  choices++;
  const focused = document.activeElement;
  if (!awaited && isTextField(focused) && isInPage(focused)) return;
  if (!patientId) giveUp();
  else if (awaited?.what !== patientId) wait(patientId, (focused) => isOnPageOf(patientId, focused));
  focusPage();
}

/** The patient can't come. Who is still typing for him isn't interrupted: he stays where he is once he pauses. */
export function stayOncePaused(patientId: number): void {
  if (awaited?.what !== patientId) return;
  awaited.isLost = true;
  startTimer(PAUSE_MS);
}

/** After a question, the keys belong to the awaited page again, or to the one on which the user has stayed. */
export function goOnTyping(): void {
  const focused = document.activeElement;
  // Somebody already types in a dialog, such as the patient search.
  if (isTextField(focused) && !isInPage(focused)) return;
  leaveQuestion();
  if (awaited) takeKeys();
  else if (!isInPage(focused)) focusPage();
}

/** The buttons of a question that was answered or taken back. It fades out, and may take the focus once more. */
let fading = new Set<Element>();
let fadesSince = 0;
const FADE_MS = 500;
const isFading = (element: Element): boolean => fading.has(element) && Date.now() < fadesSince + FADE_MS;

/** No key is one for the open question any more. */
export function leaveQuestion(): void {
  fading = new Set(document.querySelectorAll('[aria-modal=true]:not(:has(input, textarea)) button'));
  fadesSince = Date.now();
}

/** Call it before a question, which may take over the buttons of the one before. */
export const expectAnswer = (): void => fading.clear();

function takeKeys(): void {
  waiting.focus({ preventScroll: true });
  startTimer();
}

/** Where a dialog that opens now returns the focus. */
export const focusedBefore = (): Element | null => (isWaitingFocused() ? before : document.activeElement);

/** Gives the focus back to the element that had it, or to the first field of a page that has come since. */
export function focusPage(last: HTMLElement | null = lastField): void {
  const first = document.querySelector<HTMLElement>('main [data-first-field] :is(input, textarea)');
  const focused = document.activeElement;
  const next = last?.isConnected ? last : first;
  if (next) next.focus({ preventScroll: true });
  // A page that is still loading only takes the focus if nobody has it, not even a dialog that fades out.
  else if (focused instanceof HTMLElement && focused !== document.body) focused.blur();
}

function wait(what: Awaited['what'], isGoal: Awaited['isGoal']): void {
  before = focusedBefore();
  giveUp();
  awaited = { what, isGoal, header: patientHeader() };
  waiting.ariaLabel = i18next.t('ui.typedAhead', 'Texte pour la page suivante');
  // It comes first, so that Tab leads into the page.
  document.body.shadowRoot!.prepend(waiting);
  typedAt = Date.now();
  takeKeys();
}

function startTimer(after = MAX_WAIT_MS): void {
  clearTimeout(timer);
  timer = window.setTimeout(() => {
    // However long the server is silent, nothing that is typed for a patient may stand with the one before.
    const isOnWay = isPatientComing() && !awaited?.isDrawn && !awaited?.isLost;
    if (isAsked() || isOnWay) startTimer(after);
    else if (Date.now() < typedAt + PAUSE_MS) startTimer(PAUSE_MS);
    else if (awaited?.isLost) stayOnPage();
    else {
      giveUp();
      if (document.activeElement === document.body) focusPage();
    }
  }, after);
}

const giveUp = (): void => nameLost(endWait());

function endWait(): string {
  const text = waiting.value;
  clearTimeout(timer);
  awaited = null;
  waiting.value = '';
  // With the focus it would take the next keys.
  if (isWaitingFocused()) waiting.remove();
  // A screen reader doesn't name the new focus if the field that had it before is gone by then.
  else timer = window.setTimeout(() => waiting.remove(), SPOKEN_MS);
  return text;
}

/** Tells the user which text has found no place. */
export function nameLost(typed: string): void {
  const text = typed.trim();
  if (text)
    notifyWarning(i18next.t('ui.typedInVain', 'Ce texte n’a été noté nulle part : « {{text}} »', { text }));
}

/** Types the waiting text into the field that has the focus, before any other key. */
async function moveOn(field: HTMLElement): Promise<void> {
  // An impatient Enter must not send a form that was there before.
  const maySend = awaited?.what !== 'behind';
  // The Enter that led here may have been pressed twice.
  const text = endWait().replace(/^\n+/, '');
  for (const [index, line] of (field instanceof HTMLInputElement ? text.split('\n') : [text]).entries()) {
    if (index > 0 && maySend) {
      // Each step needs the render of the one before it. A key that comes between a code and its Enter would change it.
      await null;
      const focused = document.activeElement;
      focused?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
      await null;
      if (document.activeElement === focused) await nextTask();
    }
    if (line && !document.execCommand('insertText', false, line)) nameLost(line);
  }
}

const nextTask = () => new Promise((resolve) => setTimeout(resolve));

function onFocus({ target }: FocusEvent): void {
  if (!(target instanceof HTMLElement) || target === document.body) return;
  if (isTextField(target) && target.closest('main')) lastField = target;
  // Others still have to hear of this focus, and no key comes before.
  queueMicrotask(() => {
    if (target !== document.activeElement) return;
    if (isFading(target)) {
      if (awaited) waiting.focus({ preventScroll: true });
      focusPage();
    } else if (!awaited) {
      return;
    } else if (awaited.isGoal(target)) {
      if (isTextField(target)) void moveOn(target);
      // A list takes letters itself. On a patient's page, they still wait for a field.
      else if (isInPage(target) && awaited.what === 'next') giveUp();
    } else if (isInPage(target) && !isPageFree()) {
      // A dialog that closes gives the focus back to the page that is being left.
      waiting.focus({ preventScroll: true });
    }
  });
}

/** A question that goes takes the focus with it, after the page under it has looked whether anybody has it. */
function onFocusOut({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget || !(awaited || (target as Element).closest('[aria-modal=true]'))) return;
  setTimeout(() => {
    if (document.activeElement !== document.body || isWaitingFocused()) return;
    if (awaited && !isPageFree()) waiting.focus({ preventScroll: true });
    if (awaited || !isAsked()) focusPage();
  });
}

/** The awaited patient's page is there, and can be used until somebody types for a field that it doesn't have yet. */
const isPageFree = (): boolean => awaited?.what === patientOnScreen() && !waiting.value;

/** While a question or a button has the focus, it gets its answer, and all other keys wait. */
function onKeyDown(event: KeyboardEvent): void {
  const focused = document.activeElement;
  // On a slow computer, a key may be handled long after it was pressed.
  const isTypingOn = event.timeStamp < wordKeyAt + PAUSE_MS;
  if (event.key !== 'Enter' && (isTypingOn || isTypingKey(event))) wordKeyAt = event.timeStamp;
  if (!awaited || !isTypingKey(event)) return;
  typedAt = Date.now();
  if (isWaitingFocused()) return;
  // A list chooses by letters.
  if (isTextField(focused) || focused?.matches('select')) return;
  const isAnswer = event.key === 'Enter' || (event.key === ' ' && !waiting.value);
  // Enter right behind a word waits with it, and presses no button of the page, such as a way to pay.
  const isOfWord = isTypingOn && isInPage(focused) && waiting.value.trim();
  if (isAnswer && !isOfWord && (isInPage(focused) || (focused?.matches('a, :enabled') && !isFading(focused))))
    return;
  event.stopPropagation();
  if (event.key === ' ') {
    // As the key goes up, it would press the button.
    event.preventDefault();
    waiting.value += ' ';
    return;
  }
  // The browser types the key into the field that has the focus after this event.
  waiting.focus({ preventScroll: true });
  if (!(focused instanceof HTMLElement) || focused === document.body) return;
  const typed = new AbortController();
  const goBack = ({ isComposing }: Event & { isComposing?: boolean }) => {
    if (isComposing) return;
    typed.abort();
    // A field may have come since somebody clicked on the page.
    if (isInPage(focused)) focusPage();
    if (awaited && isWaitingFocused()) focused.focus({ preventScroll: true });
  };
  for (const type of ['input', 'compositionend', 'keyup'])
    waiting.addEventListener(type, goBack, { signal: typed.signal });
}

/** Who clicks on the page means what he clicks, unless a patient whom he has chosen is coming. */
function onPointerDown({ target }: PointerEvent): void {
  if ((typeof awaited?.what === 'string' || awaited?.isLost) && isInPage(target as Element)) giveUp();
}

/** A page that is reloaded or closed under a dialog saves what its fields hold. */
function onBeforeUnload(): void {
  if (awaited?.what === 'behind') (before as HTMLElement).focus({ preventScroll: true });
}

function isTypingKey({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if ((ctrlKey || metaKey) && key.toLowerCase() === 'v') return true;
  // Windows reports AltGr as Ctrl and Alt together.
  if (metaKey || ctrlKey !== altKey) return false;
  return key.length === 1 || ['Enter', 'Backspace', 'Dead', 'Process'].includes(key);
}

const isWaitingFocused = (): boolean => document.body.shadowRoot!.activeElement === waiting;

const isTextField = (element: Element | null): boolean => !!element?.matches(':read-write');

const isAsked = (): boolean => document.querySelector('[aria-modal=true]') !== null;

const isInPage = (element: Element | null): boolean => !!document.getElementById('root')?.contains(element);

const isOnPageOf = (patientId: number, element: Element): boolean =>
  patientId === patientOnScreen() && !!element.closest('main');

function isNewFromNow(): (element: Element) => boolean {
  const there = new Set(document.querySelectorAll('body *'));
  return (element) => !there.has(element);
}

/**
 * The invisible field lies in the shadow of the body. So nobody seems to have the focus, and the page gives it to its first
 * field. Shortcuts don't hear its letters, and nothing takes it for a field of the page.
 */
const waiting = globalThis.document?.createElement('textarea');
if (waiting) {
  waiting.style.cssText =
    'position: fixed; top: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none';
  waiting.addEventListener('keydown', (event) => isTypingKey(event) && event.stopPropagation());
  // Dictated text comes without a key.
  waiting.addEventListener('input', () => {
    typedAt = Date.now();
  });
  document.body.attachShadow({ mode: 'open' }).append(document.createElement('slot'));
  window.addEventListener('focusin', onFocus, true);
  window.addEventListener('focusout', onFocusOut, true);
  window.addEventListener('keydown', onKeyDown, true);
  window.addEventListener('pointerdown', onPointerDown, true);
  window.addEventListener('beforeunload', onBeforeUnload);
}

import i18next from 'i18next';
import { notifyWarning } from '../../data/notifications.ts';

/** How long a page may take to focus its first field, once its data are there and nothing is asked any more. */
const MAX_WAIT_MS = 10_000;

/** The page or dialog for which keys are kept. */
let awaited: { expect(): void; giveUp(): void; hasData(): boolean; signal: AbortSignal } | undefined;
const isAwaited = () => awaited?.signal.aborted === false;

/** Whether somebody was chosen whose data aren't there yet. A shortcut would still act on the patient before him. */
export const isPatientComing = (): boolean => isAwaited() && !awaited!.hasData();

/**
 * Call it when a shortcut or a choice leads to another page or a dialog. Until that has the focus, what is typed belongs
 * to its first field, and never to the page that is being left, which may be another patient's. `coming` settles once
 * the page's data are there. If the page doesn't come, the user is told what he typed.
 */
export function bufferTypeAhead(coming: Promise<unknown> = Promise.resolve()): void {
  awaited?.giveUp();
  let lastKey = '';
  const { keys, replay, stop, signal } = bufferKeys(({ key, target }) => {
    // A question gets only its answer, and a space may be part of a text that is typed blind.
    const isAnswer = key === 'Enter' || (key === ' ' && (lastKey === 'Tab' || !textOf(keys)));
    const isChoice = (target as Element).matches('[role=dialog] :is(button, input):enabled');
    return !(isAnswer && isChoice) || isTextField(target as Element);
  });
  // A dialog that closes returns the focus to what is being left.
  const left = new Set<EventTarget | null>(document.querySelectorAll('body *'));

  const giveUp = () => {
    if (signal.aborted) return;
    stop();
    const text = textOf(keys);
    if (text)
      notifyWarning(i18next.t('ui.typedInVain', 'Ce texte n’a été noté nulle part : « {{text}} »', { text }));
  };
  const fail = () => {
    if (signal.aborted) return;
    giveUp();
    // Who types on without looking doesn't mean the page that he wanted to leave.
    const focused = document.activeElement;
    if (focused instanceof HTMLElement && left.has(focused)) focused.blur();
  };
  let timer = 0;
  let hasData = false;
  const expect = () => {
    if (signal.aborted) return;
    hasData = true;
    clearTimeout(timer);
    timer = window.setTimeout(() => (isInDialog(document.activeElement) ? expect() : fail()), MAX_WAIT_MS);
  };
  coming.then(expect, fail);

  const onFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || left.has(target)) return;
    if (isInDialog(target)) {
      // A question, or a dialog that hasn't got its fields yet.
      if (target.matches('button, [type=radio], [tabindex="-1"]')) return;
      // Somebody has gone on to a field of the question, or is asked for a password.
      if (lastKey === 'Tab' || target.matches('[type=password]')) return giveUp();
    }
    // The Enter that led here may have been pressed twice, and no text begins with an empty line.
    if (target instanceof HTMLTextAreaElement) while (keys[0] === 'Enter') keys.shift();
    void replay().then(giveUp);
  };
  const onPointerDown = ({ target }: PointerEvent) => {
    if (!isInDialog(target as Element) || isTextField(target as Element)) giveUp();
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    lastKey = key;
  };
  window.addEventListener('focusin', onFocus, { capture: true, signal });
  window.addEventListener('pointerdown', onPointerDown, { capture: true, signal });
  window.addEventListener('keydown', onKeyDown, { capture: true, signal });
  awaited = { expect, giveUp, hasData: () => hasData, signal };
}

/** Goes on with it once a question has been answered. For a patient's page, it may also begin then. */
export function bufferAfterQuestion(isPatients: boolean): void {
  if (!isAwaited() && !isPatients) return;
  // The page only takes the focus if nobody has it.
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && isInDialog(focused)) focused.blur();
  if (isAwaited()) awaited!.expect();
  else bufferTypeAhead();
}

/** Call it when the user stays where he is. He is told what he typed for the other page. */
export const giveUpTypeAhead = (): void => awaited?.giveUp();

/**
 * Call it when a dialog comes over the page by itself. Somebody who types without looking loses nothing: the returned
 * function, called once the dialog closes, puts his keys into the field that he was typing in.
 */
export function keepTypingUnderDialog(): () => void {
  const field = document.activeElement;
  // What is typed for another page goes on waiting for that.
  if (isAwaited() || !isTextField(field)) return () => {};
  // An impatient Enter must not send a form later on.
  const isText = ({ key }: KeyboardEvent) => key !== 'Enter' || field instanceof HTMLTextAreaElement;
  const { replay, replayAtOnce, stop, signal } = bufferKeys(
    (event) => !(event.target instanceof HTMLButtonElement) && isText(event),
  );
  // A page that is reloaded or closed under the dialog saves what its fields hold.
  window.addEventListener('beforeunload', () => replayAtOnce(field), { signal });
  return () =>
    void setTimeout(() => {
      field.focus({ preventScroll: true });
      if (document.activeElement === field) void replay(field).then(stop);
      else stop();
    });
}

let current: AbortController | undefined;

function bufferKeys(isBuffered: (event: KeyboardEvent) => boolean) {
  current?.abort();
  const buffering = new AbortController();
  current = buffering;
  const { signal } = buffering;
  const stop = () => buffering.abort();
  const keys: string[] = [];
  let replaying: Promise<void> | undefined;

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted || !isTyping(event) || !isBuffered(event)) return;
    event.preventDefault();
    event.stopPropagation();
    keys.push(event.key);
  };
  const replayAll = async (field?: Element) => {
    while (keys.length) {
      // Each key needs the render of the one before it.
      await new Promise((resolve) => setTimeout(resolve));
      if (signal.aborted || (field && document.activeElement !== field)) return;
      const key = keys.shift()!;
      if (!replayKey(key)) return void keys.unshift(key);
    }
  };
  /** Types the keys into the field that has the focus, and ends if that isn't the given one any more. */
  const replay = (field?: Element) => (replaying ??= replayAll(field));
  /** Types the keys into a field behind the dialog, which gets the focus back. */
  const replayAtOnce = (field: HTMLElement) => {
    const focused = document.activeElement;
    field.focus({ preventScroll: true });
    while (keys.length && document.activeElement === field && replayKey(keys.shift()!));
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  };
  window.addEventListener('keydown', onKeyDown, { capture: true, signal });
  return { keys, replay, replayAtOnce, stop, signal };
}

function isTyping({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  // Windows reports AltGr as Ctrl and Alt together.
  if (metaKey || ctrlKey !== altKey) return false;
  return key.length === 1 || key === 'Enter' || key === 'Backspace';
}

/** Returns false outside a text field: a key that was typed blind must not answer a question or choose a payment. */
function replayKey(key: string): boolean {
  const field = document.activeElement;
  if (!isTextField(field)) return false;
  if (!field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))
    return true;
  if (key === 'Backspace') document.execCommand('delete');
  else if (key !== 'Enter') document.execCommand('insertText', false, key);
  else if (field instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak');
  return true;
}

function textOf(keys: readonly string[]): string {
  let text = '';
  for (const key of keys)
    text = key === 'Backspace' ? text.slice(0, -1) : text + (key === 'Enter' ? '\n' : key);
  return text.trim();
}

const isInDialog = (element: Element | null): boolean => !!element?.closest('[role=dialog]');

const isTextField = (element: Element | null): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLTextAreaElement ||
  (element instanceof HTMLInputElement && !['radio', 'checkbox', 'button'].includes(element.type));

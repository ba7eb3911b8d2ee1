const MAX_WAIT_MS = 10_000;

/**
 * Call it when a shortcut leads to another page. What is typed before that page has the focus goes into its first
 * field, and never into the page that is being left, which may be another patient's. Returns a function that stops it.
 */
export function bufferTypeAhead(): () => void {
  const { keys, replay, stop, signal } = bufferKeys(() => true);
  // A dialog that closes returns the focus to the page that is being left.
  const left = new Set<EventTarget | null>(document.querySelectorAll('main *'));
  const onFocus = ({ target }: FocusEvent) => {
    if (left.has(target)) return;
    // The Enter that led here may have been pressed twice, and no text begins with an empty line.
    if (target instanceof HTMLTextAreaElement) while (keys[0] === 'Enter') keys.shift();
    void replay();
  };
  window.addEventListener('focusin', onFocus, { capture: true, signal });
  window.addEventListener('pointerdown', stop, { capture: true, signal });
  setTimeout(stop, MAX_WAIT_MS);
  return stop;
}

/** Does the same once a question has been answered, unless keys are being kept already. */
export function bufferAfterQuestion(): void {
  if (current?.signal.aborted === false) return;
  // The page only takes the focus if nobody has it.
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && focused.closest('[role=dialog]')) focused.blur();
  bufferTypeAhead();
}

/**
 * Call it when a dialog comes over the page by itself. Somebody who types without looking loses nothing: the returned
 * function, called once the dialog closes, puts his keys into the field that he was typing in.
 */
export function keepTypingUnderDialog(): () => void {
  const field = document.activeElement;
  if (!isTextField(field)) return () => {};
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
      if (document.activeElement === field) void replay(field);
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
  let isReplaying = false;

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted || !isTyping(event) || !isBuffered(event)) return;
    event.preventDefault();
    event.stopPropagation();
    keys.push(event.key);
  };
  /** Types the keys into the field that has the focus, and stops if that isn't the given one any more. */
  const replay = async (field?: Element) => {
    if (isReplaying) return;
    isReplaying = true;
    while (keys.length) {
      // Each key needs the render of the one before it.
      await new Promise((resolve) => setTimeout(resolve));
      if (signal.aborted || (field && document.activeElement !== field) || !replayKey(keys.shift()!)) break;
    }
    stop();
  };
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

const isTextField = (element: Element | null): element is HTMLInputElement | HTMLTextAreaElement =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;

const MAX_WAIT_MS = 3_000;

/**
 * Call it when a shortcut leads to another page. What is typed before that page has the focus goes into its first
 * field, and never into the page that is being left, which may be another patient's.
 */
export function bufferTypeAhead(): void {
  current?.abort();
  const buffering = new AbortController();
  current = buffering;
  const options = { capture: true, signal: buffering.signal };
  const stop = () => buffering.abort();
  const keys: string[] = [];
  let isReplaying = false;

  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.isTrusted || !isTyping(event)) return;
    event.preventDefault();
    event.stopPropagation();
    keys.push(event.key);
  };
  const replay = async () => {
    if (isReplaying) return;
    isReplaying = true;
    while (keys.length) {
      // Each key needs the render of the one before it.
      await new Promise((resolve) => setTimeout(resolve));
      if (buffering.signal.aborted || !replayKey(keys.shift()!)) break;
    }
    stop();
  };
  window.addEventListener('keydown', onKeyDown, options);
  window.addEventListener('focusin', replay, options);
  window.addEventListener('pointerdown', stop, options);
  setTimeout(stop, MAX_WAIT_MS);
}

let current: AbortController | undefined;

function isTyping({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  // Windows reports AltGr as Ctrl and Alt together.
  if (metaKey || ctrlKey !== altKey) return false;
  return key.length === 1 || key === 'Enter' || key === 'Backspace';
}

/** Returns false outside a text field: a key that was typed blind must not answer a question or choose a payment. */
function replayKey(key: string): boolean {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return false;
  if (!field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })))
    return true;
  if (key === 'Backspace') document.execCommand('delete');
  else if (key !== 'Enter') document.execCommand('insertText', false, key);
  else if (field instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak');
  return true;
}

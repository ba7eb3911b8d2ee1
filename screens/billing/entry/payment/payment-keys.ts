import { leavingSignal } from '../../../ui/pages/leave-page.ts';

/**
 * Whoever pays by heart presses the arrow keys or Tab, and Enter, before the ways to pay are there. If the first were lost,
 * his Enter would press another button. So all are kept until the buttons can take them. Any other key or a click ends this.
 */
let kept: string[] = [];
let end: AbortController | null = null;
/** The dialog from which the payment is opened, such as an incoming document. */
let opener: Element | null = null;

/** Keeps the keys while `open` leads to the classic payment. It resolves to true once that opens, and else to nothing. */
export async function keepPaymentKeys(open: () => Promise<unknown>): Promise<void> {
  ignoreSecondPress();
  if (!end) {
    end = new AbortController();
    opener = dialogOf(document.activeElement);
    const options = { capture: true, signal: end.signal };
    window.addEventListener('keydown', onKeyDown, options);
    const onMouseDown = (event: MouseEvent) => event.detail > 1 || isAnswer(event) || dropPaymentKeys();
    window.addEventListener('mousedown', onMouseDown, options);
    leavingSignal().addEventListener('abort', dropPaymentKeys, { signal: end.signal });
  }
  let isOpening: unknown;
  try {
    isOpening = await open();
  } finally {
    if (!isOpening) dropPaymentKeys();
  }
}

/**
 * A double click is one press, also on an answer that is given on the way. Its second press would hit what has opened
 * meanwhile, and take the focus from the ways to pay.
 */
function ignoreSecondPress(): void {
  const next = new AbortController();
  const onPress = (event: MouseEvent) => {
    if (event.detail > 1) {
      event.preventDefault();
      event.stopPropagation();
    } else if (event.type === 'mousedown' && !(end && isAnswer(event))) next.abort();
  };
  for (const type of ['mousedown', 'click'] as const)
    window.addEventListener(type, onPress, { capture: true, signal: next.signal });
}

export function dropPaymentKeys(): void {
  kept = [];
  end?.abort();
  end = null;
}

/** Presses the kept keys, beginning at the button that has the focus. */
export function pressPaymentKeys(buttons: Element | null): void {
  const keys = kept;
  dropPaymentKeys();
  // A dialog may have come over them.
  if (!buttons?.contains(document.activeElement)) return;
  for (const key of keys) {
    const button = document.activeElement as HTMLElement;
    if (key === 'Enter') button.click();
    else if (key === 'Tab') focusNext(buttons.parentElement!, button);
    else button.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  }
}

/** Only a key that was really pressed moves the focus by Tab. */
function focusNext(payment: Element, button: HTMLElement): void {
  const all = [...payment.querySelectorAll<HTMLElement>('button:enabled')];
  all[all.indexOf(button) + 1]?.focus();
}

/**
 * What is asked on the way, such as whether to save the visit, still gets its answer. Whoever pressed Tab before may have
 * meant that, so he chooses the way to pay anew.
 */
function isAnswer({ target }: Event): boolean {
  const dialog = dialogOf(target as Element);
  const isIt =
    !!dialog &&
    dialog !== opener &&
    !dialog.querySelector('[data-fills-page]') &&
    (target as Element).matches('button:enabled, button:enabled *');
  if (isIt && kept.includes('Tab')) kept = [];
  return isIt;
}

const dialogOf = (element: Element | null): Element | null => element?.closest('[aria-modal=true]') ?? null;

function onKeyDown(event: KeyboardEvent): void {
  const { key } = event;
  if (isAnswer(event)) return;
  // Without a key that leads to another way to pay, Enter was pressed once too often, and ← leads through the acts.
  if (key === 'Enter' && !kept.length) return;
  const isPlain = !(event.ctrlKey || event.altKey || event.metaKey || event.shiftKey);
  const isForPayment =
    ['ArrowRight', 'ArrowDown', 'Tab'].includes(key) ||
    (kept.length > 0 && ['ArrowLeft', 'Enter'].includes(key));
  if (isPlain && isForPayment) {
    event.preventDefault();
    event.stopPropagation();
    // The first Enter pays. A second one must not close the window that is still loading.
    if (!kept.includes('Enter')) kept.push(key);
  } else dropPaymentKeys();
}

import { notifications } from '@mantine/notifications';
import i18next from 'i18next';
import type { ReactNode } from 'react';
import { errorText } from './refusals.ts';
import { markRefusedField } from './refused-field.ts';

/** Confirms an action in the status line. */
export function notifySuccess(message: string): void {
  notifications.hide(lastDone);
  lastDone = notifications.show({ color: 'green', message });
}
let lastDone = '';

/** Shows that an action succeeded but needs a follow-up. It stays until it is closed, which the result does too. */
export function notifyWarning(message: ReactNode): () => void {
  const id = notifications.show({ color: 'yellow', message, autoClose: false, role: 'alert' });
  warnings.push(id);
  return () => void notifications.hide(id);
}
let warnings: string[] = [];

/** Call it once an account is closed: its warnings may name patients, and quote what was typed about them. */
export function hideWarnings(): void {
  for (const id of warnings) notifications.hide(id);
  warnings = [];
}

/** Shows that an action failed, long enough to be read. */
export const notifyError = (error: unknown): void =>
  notifyFailure(i18next.t('ui.failed', 'Cela n’a pas fonctionné'), error);

/** The same, with a title that names the action. */
export function notifyFailure(title: string, error: unknown): void {
  const field = markRefusedField(error, i18next.t('refusals.notValid', 'N’est pas valable'));
  const message = field
    ? i18next.t('refusals.fieldNotValid', '« {{field}} » n’est pas valable.', { field })
    : errorText(error);
  // The same message is shown only once, and anew after each attempt: the first one's time may be nearly over.
  notifications.hide(failures.get(message) ?? '');
  const shown = notifications.show({ color: 'red', title, message, autoClose: 10_000, role: 'alert' });
  failures.set(message, shown);
}
const failures = new Map<string, string>();

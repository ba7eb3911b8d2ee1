import { notifications } from '@mantine/notifications';
import i18next from 'i18next';
import { errorText } from './refusals.ts';

/** Confirms an action in the status line. */
export function notifySuccess(message: string): void {
  notifications.hide(lastDone);
  lastDone = notifications.show({ color: 'green', message });
}
let lastDone = '';

/** An action has done its work, but something that belongs to it still has to be seen to. */
export function notifyWarning(message: string): void {
  notifications.show({ color: 'yellow', message, autoClose: false, role: 'alert' });
}

/** An action failed: stays long enough to be read. */
export function notifyError(error: unknown): void {
  const message = errorText(error);
  notifications.show({
    // What fails for one reason is told once.
    id: message,
    color: 'red',
    title: i18next.t('ui.failed', 'Cela n’a pas fonctionné'),
    message,
    autoClose: 10_000,
    role: 'alert',
  });
}

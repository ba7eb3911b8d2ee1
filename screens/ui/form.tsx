import { Button, Group, Stack } from '@mantine/core';
import { type FormEvent, type KeyboardEvent, type ReactNode, useId, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { MainAction } from './main-action.tsx';
import { useRequiredFields } from './required-fields.ts';

interface Props {
  /** The submit button's label: a verb. */
  submit: string;
  /** Red, for what can't be undone. */
  isFinal?: boolean;
  onSubmit(): void;
  /** False disables the submit button. For an empty field use `required`, which says what is missing. */
  isComplete?: boolean;
  /** Blocks a second submit and cancelling while the request runs. */
  isBusy?: boolean;
  /** The page's main form: its buttons go to the top right of the page. */
  isPage?: boolean;
  onCancel?(): void;
  /** Further buttons, before "Annuler". */
  beside?: ReactNode;
  children: ReactNode;
}

/**
 * Fields that are submitted together. Enter submits (Ctrl+Enter in a text area), Escape cancels, and a `required`
 * field that is empty holds the form back.
 */
export function Form({
  submit,
  isFinal,
  onSubmit,
  isComplete = true,
  isBusy = false,
  isPage = false,
  onCancel,
  beside,
  children,
}: Props) {
  const { t } = useTranslation();
  const id = useId();
  const form = useRef<HTMLFormElement>(null);
  const checkRequired = useRequiredFields(form);
  const send = (event: FormEvent) => {
    event.preventDefault();
    // React events bubble from a dialog to the form that opened it.
    event.stopPropagation();
    if (!isBusy && checkRequired() && isComplete) onSubmit();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLFormElement>) => {
    const target = event.target as HTMLElement;
    if (event.defaultPrevented || !event.currentTarget.contains(target)) return;
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      event.stopPropagation();
      // After the render: a date or time field has only just passed on what was typed, or found it unreadable.
      queueMicrotask(() => form.current?.requestSubmit());
    } else if (event.key === 'Enter' && target instanceof HTMLSelectElement) {
      // The browser would open the list instead.
      event.preventDefault();
      event.currentTarget.requestSubmit();
    }
    // An open list of options and a dialog handle Escape themselves.
    const isTaken = target.closest('[role=dialog], [aria-expanded=true], [data-expanded]');
    if (event.key === 'Escape' && !isTaken && !isBusy) onCancel?.();
  };
  const buttons = (
    <Group justify="end" gap="sm">
      {beside}
      {onCancel && (
        <Button variant="default" disabled={isBusy} onClick={onCancel}>
          {t('ui.cancel', 'Annuler')}
        </Button>
      )}
      <Button
        type="submit"
        form={id}
        color={isFinal ? 'red' : undefined}
        disabled={!isComplete}
        loading={isBusy}
      >
        {submit}
      </Button>
    </Group>
  );
  return (
    <form ref={form} id={id} noValidate onSubmit={send} onKeyDown={onKeyDown}>
      <Stack gap="lg">
        {children}
        {isPage ? <MainAction>{buttons}</MainAction> : buttons}
      </Stack>
    </form>
  );
}

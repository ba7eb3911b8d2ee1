import { Button, Group, Stack } from '@mantine/core';
import {
  type FormEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../../data/notifications.ts';
import { queryClient } from '../../data/operations.ts';
import { MainAction } from '../pages/main-action.tsx';
import { useSaveBeforeClose } from '../pages/save-before-close.ts';
import { useUnsaved } from '../pages/unsaved.ts';
import { useRequiredFields } from './required-fields.ts';

interface Props {
  /** The submit button's label: a verb. */
  submit: string;
  /** Red, for what can't be undone. */
  isFinal?: boolean;
  /**
   * Returns the promise of the request, such as `save.mutateAsync(card)`: the form is busy until it settles. Then the
   * form counts as saved, unless the promise was rejected or resolved to false.
   */
  onSubmit(): unknown;
  /** False disables the submit button. For an empty field use `required`, which says what is missing. */
  isComplete?: boolean;
  /** Another button of the page is the next step, and the filled one. */
  isMinor?: boolean;
  /** Something else than `onSubmit` is running, such as a deletion: nothing can be submitted or cancelled. */
  isBusy?: boolean;
  /**
   * Typing, ticking and choosing from a list count by themselves, so that leaving the form asks first. Pass this for
   * choices without an input event: colours, sorted rows, what a further dialog returns.
   */
  isChanged?: boolean;
  /** False where nothing would be lost: passwords, searches, texts that are kept as drafts. */
  guard?: boolean;
  /** The page's main form: its buttons go to the top right of the page. */
  isPage?: boolean;
  onCancel?(): void;
  /** What the button of `onCancel` does, where "Annuler" could be misread. */
  no?: string;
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
  isMinor = false,
  isBusy: isOtherBusy = false,
  isChanged = false,
  guard = true,
  isPage = false,
  onCancel,
  no,
  beside,
  children,
}: Props) {
  const { t } = useTranslation();
  const id = useId();
  const form = useRef<HTMLFormElement>(null);
  const checkRequired = useRequiredFields(form);
  useFirstFocus(form);
  const { isSending, send } = useSending();
  const isBusy = isOtherBusy || isSending;
  const [isTyped, setTyped] = useState(false);
  const inputs = useRef(0);
  const { giveUp } = useUnsaved(guard && (isChanged || isTyped), guard && isBusy);
  const cancel = onCancel && (async () => (await giveUp()) && onCancel());

  const onFormSubmit = async (event: FormEvent) => {
    event.preventDefault();
    // React events bubble from a dialog to the form that opened it.
    event.stopPropagation();
    if (isBusy || !checkRequired() || !isComplete) return;
    const sent = inputs.current;
    if ((await send(onSubmit)) && inputs.current === sent) setTyped(false);
  };
  const onInput = (event: SyntheticEvent<HTMLFormElement>) => {
    const dialog = (event.target as HTMLElement).closest('[aria-modal=true]');
    if (dialog && !dialog.contains(event.currentTarget)) return;
    inputs.current++;
    setTyped(true);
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
    if (event.key === 'Escape' && !isTaken && !isBusy) void cancel?.();
  };
  const buttons = (
    <Group justify="end" gap="sm" data-form-buttons>
      {beside}
      {cancel && (
        <Button variant="default" disabled={isBusy} onClick={cancel}>
          {no ?? t('ui.cancel', 'Annuler')}
        </Button>
      )}
      <Button
        type="submit"
        form={id}
        color={isFinal ? 'red' : undefined}
        variant={isMinor ? 'default' : 'filled'}
        disabled={!isComplete}
        loading={isBusy}
      >
        {submit}
      </Button>
    </Group>
  );
  return (
    <form
      ref={form}
      id={id}
      data-form
      noValidate
      onSubmit={onFormSubmit}
      onKeyDown={onKeyDown}
      onInput={onInput}
      // The options of a list stand elsewhere in the page, but React's events reach the form.
      onClick={(event) => (event.target as HTMLElement).closest('[role=option]') && onInput(event)}
    >
      <Stack gap="lg">
        {children}
        {isPage ? <MainAction>{buttons}</MainAction> : buttons}
      </Stack>
    </form>
  );
}

const FIELD = ['input:not([type=hidden])', 'textarea', 'select'].map((tag) => `${tag}:enabled`).join();

/** In a dialog, the focus would land on its close button. */
function useFirstFocus(form: RefObject<HTMLFormElement | null>): void {
  useLayoutEffect(() => {
    const dialog = form.current?.closest('[role=dialog]');
    if (!dialog || dialog.querySelector('[data-autofocus]')) return;
    const field = form.current!.querySelector<HTMLElement>(FIELD);
    field?.setAttribute('data-autofocus', 'true');
    // The dialog has given away the focus already, if the form had to wait for its data.
    if (dialog.querySelector('.mantine-Modal-close:focus')) field?.focus();
  }, [form]);
}

/** Runs one submission at a time. It resolves to whether the form is saved. */
function useSending() {
  const [isSending, setSending] = useState(false);
  const running = useRef<Promise<unknown>>(undefined);
  useSaveBeforeClose(async () => running.current);
  const send = async (submit: () => unknown): Promise<boolean> => {
    if (running.current) return false;
    const answer = submit();
    if (!(answer instanceof Promise)) return false;
    running.current = answer;
    setSending(true);
    try {
      return (await answer) !== false;
    } catch (error) {
      if (!isTold(error)) notifyError(error);
      return false;
    } finally {
      running.current = undefined;
      setSending(false);
    }
  };
  return { isSending, send };
}

/** An action tells its failure itself. */
const isTold = (error: unknown): boolean =>
  queryClient
    .getMutationCache()
    .getAll()
    .some(({ state }) => state.error === error);

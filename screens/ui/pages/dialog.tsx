import { Button, type ButtonProps, Modal, type ModalProps } from '@mantine/core';
import { createContext, type ReactNode, use, useLayoutEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useTypedText } from '../forms/typed-text.ts';
import { focusedBefore, focusPage } from './awaited-page.ts';
import { MainActionSlot } from './main-action.tsx';
import { DialogForms, giveUp, useUnsaved } from './unsaved.ts';

/** The widths of dialogs. */
export const dialogSizes = {
  /** A question, or a few short fields one below the other. */
  question: '28rem',
  /** Rows of fields, a text, a list to choose from. */
  form: '42rem',
  /** Two columns of fields, a table. */
  wide: '60rem',
  /** A page of paper beside its settings, long lines of acts. */
  sheet: '80rem',
};

/** A share of the window is for what can use any room, such as a chart. */
export type DialogSize = keyof typeof dialogSizes | `${number}%`;

interface Props extends Omit<ModalProps, 'opened' | 'onClose' | 'returnFocus' | 'size'> {
  size?: DialogSize;
  /** True by default, for a dialog that is rendered only while it is open. */
  opened?: boolean;
  /** Without it, the user can't dismiss the dialog. It is called once nothing that he typed would be lost. */
  onClose?(): void;
  /**
   * What stands outside a `Form` has been changed, and closing would lose it. Without this, text that was typed there
   * counts. Pass false for filters, and for what is kept elsewhere or saved at once.
   */
  isChanged?: boolean;
  /** Closing has to wait, for something outside a `Form`. */
  isBusy?: boolean;
}

/**
 * A modal dialog. Escape closes only the one that has the focus, and asks first if something typed would be lost. A
 * click outside does nothing unless `closeOnClickOutside` is set.
 */
export function Dialog({
  size = 'question',
  opened = true,
  onClose,
  isChanged,
  isBusy = false,
  children,
  'aria-label': label,
  ...modal
}: Props) {
  const { t } = useTranslation();
  const root = useRef<HTMLDivElement>(null);
  const forms = useRef(new Map()).current;
  const typed = useTypedText();
  const opener = useReturnOfFocus(opened, root);
  useHeldFocus(opened, root, opener);
  const close = async () => {
    const focused = document.activeElement;
    const isOnTop = focused === document.body || root.current?.contains(focused);
    if (isOnTop && (await giveUp(forms))) onClose?.();
  };
  return (
    <Modal
      withCloseButton={onClose !== undefined}
      closeButtonProps={{ 'aria-label': t('ui.close', 'Fermer') }}
      closeOnClickOutside={false}
      attributes={{ content: { 'aria-label': label } }}
      {...modal}
      size={size in dialogSizes ? dialogSizes[size as keyof typeof dialogSizes] : size}
      ref={root}
      opened={opened}
      onClose={close}
      returnFocus={false}
      onInput={typed.onInput}
    >
      <DialogForms value={useMemo(() => ({ forms, isOpen: opened }), [forms, opened])}>
        <Unsaved
          isChanged={isChanged ?? typed.isTyped}
          isHeld={isChanged ? undefined : typed.isHeld}
          isBusy={isBusy}
        />
        <CloseDialog value={close}>
          <MainActionSlot value={undefined}>{children}</MainActionSlot>
        </CloseDialog>
      </DialogForms>
    </Modal>
  );
}

const CloseDialog = createContext(() => {});

/** Closes the dialog around the component as Escape does. */
export const useDialogClose = (): (() => void) => use(CloseDialog);

/** The same as a button. In a `Form`, `onCancel` brings its own. */
export function DialogCloseButton(button: ButtonProps & { children: ReactNode }) {
  return <Button {...button} onClick={useDialogClose()} />;
}

function Unsaved(props: { isChanged: boolean; isBusy: boolean; isHeld?(): boolean }) {
  useUnsaved(props.isChanged, props.isBusy, props.isHeld);
  return null;
}

/** Returns the focus to where it was, however the dialog closed, unless something else has taken it. */
function useReturnOfFocus(opened: boolean, root: { current: HTMLElement | null }): Opener {
  const opener = useRef<HTMLElement | null>(null);
  const wasOpened = useRef(false);
  if (opened && !wasOpened.current) {
    const focused = focusedBefore();
    opener.current = openerOf(focused === document.body ? busyButton : focused);
  }
  wasOpened.current = opened;
  useLayoutEffect(() => {
    if (!opened) return;
    return () =>
      queueMicrotask(() => {
        const focused = document.activeElement;
        if (focused === document.body || root.current?.contains(focused)) focusPage(opener.current);
      });
  }, [opened, root]);
  return opener;
}

interface Opener {
  current: HTMLElement | null;
}

/** A button that shows a spinner before its dialog is disabled meanwhile, and loses the focus by that. */
let busyButton: Element | null = null;
globalThis.document?.addEventListener('focusin', () => {
  busyButton = null;
});
globalThis.document?.addEventListener('focusout', ({ target }) => {
  busyButton = target instanceof HTMLButtonElement && target.disabled ? target : null;
});

/**
 * Takes the focus back from a page that loads under the dialog, so that a password never lands in its first field. That
 * field gets it once the dialog closes.
 */
function useHeldFocus(opened: boolean, root: { current: HTMLElement | null }, opener: Opener): void {
  useLayoutEffect(() => {
    if (!opened) return;
    let last: HTMLElement | null = null;
    let timer = 0;
    const takeBack = () => {
      const page = document.getElementById('root');
      const taken = document.activeElement;
      if (!page?.contains(taken)) return;
      if (!page.contains(opener.current)) opener.current = openerOf(taken);
      const first = root.current?.querySelector<HTMLElement>('[data-autofocus]');
      (last?.isConnected ? last : first)?.focus();
    };
    const hold = ({ target }: FocusEvent) => {
      if (target instanceof HTMLElement && root.current?.contains(target)) last = target;
      // Whoever closes the dialog may choose the next field first.
      else timer = window.setTimeout(takeBack);
    };
    document.addEventListener('focusin', hold);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('focusin', hold);
    };
  }, [opened, root, opener]);
}

/** A menu item is gone by then, so use the menu's button. */
function openerOf(focused: Element | null): HTMLElement | null {
  const menu = focused?.closest('[role=menu]')?.getAttribute('aria-labelledby');
  const opener = menu ? document.getElementById(menu) : focused;
  return opener instanceof HTMLElement ? opener : null;
}

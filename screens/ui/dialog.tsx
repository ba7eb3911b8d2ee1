import { Modal, type ModalProps } from '@mantine/core';
import { useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { MainActionSlot } from './main-action.tsx';

interface Props extends Omit<ModalProps, 'opened' | 'onClose' | 'returnFocus'> {
  /** True by default, for a dialog that is rendered only while it is open. */
  opened?: boolean;
  /** Without it, the user can't dismiss the dialog. */
  onClose?(): void;
}

/**
 * A modal dialog. Escape closes only the one that has the focus. A click outside does nothing unless
 * `closeOnClickOutside` is set, so that typed text isn't lost.
 */
export function Dialog({ opened = true, onClose, children, 'aria-label': label, ...modal }: Props) {
  const { t } = useTranslation();
  const root = useRef<HTMLDivElement>(null);
  useReturnOfFocus(opened, root);
  const close = () => {
    const focused = document.activeElement;
    if (focused === document.body || root.current?.contains(focused)) onClose?.();
  };
  return (
    <Modal
      withCloseButton={onClose !== undefined}
      closeButtonProps={{ 'aria-label': t('ui.close', 'Fermer') }}
      closeOnClickOutside={false}
      attributes={{ content: { 'aria-label': label } }}
      {...modal}
      ref={root}
      opened={opened}
      onClose={close}
      returnFocus={false}
    >
      <MainActionSlot value={undefined}>{children}</MainActionSlot>
    </Modal>
  );
}

/** Returns the focus to where it was, however the dialog closed, unless something else has taken it. */
function useReturnOfFocus(opened: boolean, root: { current: HTMLElement | null }): void {
  const opener = useRef<HTMLElement | null>(null);
  const wasOpened = useRef(false);
  if (opened && !wasOpened.current) opener.current = openerOf(document.activeElement);
  wasOpened.current = opened;
  useLayoutEffect(() => {
    if (!opened) return;
    return () =>
      queueMicrotask(() => {
        const focused = document.activeElement;
        if (focused === document.body || root.current?.contains(focused))
          opener.current?.focus({ preventScroll: true });
      });
  }, [opened, root]);
}

/** A menu item is gone by then, so use the menu's button. */
function openerOf(focused: Element | null): HTMLElement | null {
  const menu = focused?.closest('[role=menu]')?.getAttribute('aria-labelledby');
  const opener = menu ? document.getElementById(menu) : focused;
  return opener instanceof HTMLElement ? opener : null;
}

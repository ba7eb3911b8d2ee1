import { Modal, type ModalProps } from '@mantine/core';
import { useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { MainActionSlot } from './main-action.tsx';

interface Props extends Omit<ModalProps, 'opened' | 'onClose' | 'returnFocus'> {
  /** A dialog that is only drawn while it is open needn't say so. */
  opened?: boolean;
  /** Without it, the dialog stays until what it asks for is done. */
  onClose?(): void;
}

/**
 * A window over the page. Escape reaches all that are open; only the one that has the focus closes, and a click beside
 * it loses nothing that was typed, unless `closeOnClickOutside` says that there is nothing to lose.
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

/** Leads back to where the user was, however the dialog went, unless something else has taken the focus by then. */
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

/** An entry of a menu is gone by then; the button of its menu isn't. */
function openerOf(focused: Element | null): HTMLElement | null {
  const menu = focused?.closest('[role=menu]')?.getAttribute('aria-labelledby');
  const opener = menu ? document.getElementById(menu) : focused;
  return opener instanceof HTMLElement ? opener : null;
}

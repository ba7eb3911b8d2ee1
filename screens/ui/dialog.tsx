import { Modal, type ModalProps } from '@mantine/core';
import { useRef } from 'react';

/** A Modal over which another one may open. Escape reaches all of them; only the one that has the focus closes. */
export function Dialog({ onClose, ...modal }: ModalProps) {
  const root = useRef<HTMLDivElement>(null);
  const close = () => {
    const focused = document.activeElement;
    if (focused === document.body || root.current?.contains(focused)) onClose();
  };
  return <Modal {...modal} ref={root} onClose={close} />;
}

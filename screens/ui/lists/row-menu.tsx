import { Menu, type MenuProps } from '@mantine/core';
import {
  type ComponentProps,
  cloneElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';

interface Props extends Omit<MenuProps, 'id' | 'opened' | 'onChange'> {
  button: ReactElement<ComponentProps<'button'>>;
  /** The menu's items. */
  children: ReactNode;
}

/** The menu of a row in a list. A closed menu costs as much as the rest of its row, so it is drawn once it is opened. */
export function RowMenu({ button, children, ...menu }: Props) {
  const id = useId();
  const ref = useRef<HTMLButtonElement>(null);
  const [isDrawn, setDrawn] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const toggle = () => {
    // The menu notes where the focus was when it opens, not when it is drawn.
    flushSync(() => setDrawn(true));
    setOpen(!isOpen);
  };
  return (
    <>
      {cloneElement(button, {
        ref,
        id,
        'aria-haspopup': 'menu',
        'aria-expanded': isOpen,
        'aria-controls': isOpen ? `${id}-dropdown` : undefined,
        'data-expanded': isOpen || undefined,
        onClick: toggle,
      } as ComponentProps<'button'>)}
      {isDrawn && (
        <Menu position="bottom-end" {...menu} id={id} opened={isOpen} onChange={setOpen}>
          <Menu.Target>
            <Place of={ref} />
          </Menu.Target>
          <Menu.Dropdown>{children}</Menu.Dropdown>
        </Menu>
      )}
    </>
  );
}

/** Stands for an element that is drawn elsewhere. */
function Place({ of, ref }: { of: { current: HTMLElement | null }; ref?: Ref<HTMLElement> }) {
  useImperativeHandle(ref, () => of.current!, [of]);
  return null;
}

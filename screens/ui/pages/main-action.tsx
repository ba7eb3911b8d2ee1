import { createContext, type ReactNode, use } from 'react';
import { createPortal } from 'react-dom';

/** The element that holds the page's main action: null until it is mounted, undefined outside a page. */
export const MainActionSlot = createContext<HTMLElement | null | undefined>(undefined);

/** Shows its children at the top right of the page. In a dialog they stay in place. */
export function MainAction({ children }: { children: ReactNode }) {
  const slot = use(MainActionSlot);
  if (slot === undefined) return children;
  return slot && createPortal(children, slot);
}

/*
 * Offers a one-item right-click menu for opening a link in a new tab. A right click stores the
 * pointer's position and that link's `open` in one state, so a single rendered `menu` serves every
 * link, and closing it clears both.
 */
import { Menu } from '@mantine/core';
import { IconBrowserPlus } from '@tabler/icons-react';
import { type MouseEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useHeaderDisplay } from './patient-facts.tsx';

/**
 * The right-click menu of patient links, while tabs are switched on. Put `contextMenuFor(open)` on each link as its
 * `onContextMenu`, and render `menu` once.
 */
export function usePatientTabContextMenu() {
  const { t } = useTranslation();
  const { showTabs } = useHeaderDisplay();
  const [shown, setShown] = useState<{ x: number; y: number; open(): void } | null>(null);
  // Gives undefined while tabs are off, which leaves the browser's own menu in place.
  const contextMenuFor = (open: () => void) =>
    showTabs
      ? (event: MouseEvent) => {
          event.preventDefault();
          event.stopPropagation();
          setShown({ x: event.clientX, y: event.clientY, open });
        }
      : undefined;
  // `clientX` and `clientY` count from the viewport, hence the `fixed` one-pixel span as the
  // menu's target.
  const menu = shown && (
    <Menu opened position="bottom-start" offset={2} zIndex={1000} onClose={() => setShown(null)}>
      <Menu.Target>
        <span style={{ position: 'fixed', left: shown.x, top: shown.y, width: 1, height: 1 }} />
      </Menu.Target>
      <Menu.Dropdown
        onClick={(event) => event.stopPropagation()}
        onContextMenu={(event) => event.preventDefault()}
      >
        <Menu.Item leftSection={<IconBrowserPlus size={16} />} onClick={shown.open}>
          {t('patientTabs.openInNewTab', 'Ouvrir dans un nouvel onglet')}
        </Menu.Item>
      </Menu.Dropdown>
    </Menu>
  );
  return { contextMenuFor, menu };
}

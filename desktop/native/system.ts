/*
 * Connects the application with the theme, tray, drives, login item and session of the system,
 * mostly through the helper. Single questions go to it as requests, and lasting ones as watches
 * that call back. The listeners to the theme and the Linux tray's menu function are kept for as
 * long as the returned object lives. Failures that no caller waits for are written to the console.
 */
import macosIcon from '../../resources/VuzoTray.png?inline';
import darkIcon from '../../resources/vuzo-tray-win-dark.ico?inline';
import lightIcon from '../../resources/vuzo-tray-win-light.ico?inline';
import type { SystemLinks, TrayEntry } from '../desktop.ts';
import type { Helper } from './helper.ts';
import { openAtLogin } from './login-item.ts';

/**
 * Keeps what follows the first comma: `data:image/png;base64,AAAA` gives `AAAA`.
 */
const base64 = (dataAddress: string) => dataAddress.slice(dataAddress.indexOf(',') + 1);
const icons = { dark: base64(darkIcon), light: base64(lightIcon), macos: base64(macosIcon) };

export function systemLinks(helper: Helper, applicationName: string, startFolder: string): SystemLinks {
  const themeListeners = new Set<(dark: boolean) => void>();
  let watchesTheme = false;
  let changeMenu: ((menu: readonly TrayEntry[]) => void) | null = null;
  const showPanelIcon = async (menu: readonly TrayEntry[]) => {
    // Once the icon is shown, later calls only change its menu, so the choice between dark and
    // light is made once.
    if (changeMenu) return changeMenu(menu);
    const { showLinuxTray } = await import('./linux-tray.ts');
    // GNOME's panel is dark in every theme.
    const isDark =
      /GNOME/i.test(process.env.XDG_CURRENT_DESKTOP ?? '') || (await helper.request('isDark', {}));
    changeMenu = await showLinuxTray(
      applicationName,
      Buffer.from(isDark ? icons.dark : icons.light, 'base64'),
      menu,
    );
  };
  return {
    isDark: () => helper.request('isDark', {}),
    onThemeChange(listener) {
      // One watch serves all listeners. It stays when the last one leaves, so a later listener
      // only joins the set.
      if (!watchesTheme) {
        watchesTheme = true;
        helper
          .watch('watchTheme', {}, (dark) => {
            for (const tell of themeListeners) tell(dark);
          })
          .catch(report);
      }
      themeListeners.add(listener);
      return () => themeListeners.delete(listener);
    },
    removableDrives: () => helper.request('removableDrives', {}),
    findProgram: (wanted) => helper.request('findProgram', wanted),
    openAtLogin: (wanted) => openAtLogin(helper, applicationName, startFolder, wanted),
    showTray: async (menu) => {
      if (process.platform === 'linux') return showPanelIcon(menu);
      // The helper knows only the labels and answers with a position, so 1 runs `menu[1]`. A
      // position outside the menu does nothing.
      await helper.watch(
        'showTray',
        { title: applicationName, labels: menu.map(({ label }) => label), icons },
        (chosen) => menu[chosen]?.run(),
      );
    },
    onSessionEnd(save) {
      // A failed saving is reported and then counts as done, so the session's end is requested in
      // either case and the shutdown isn't held up by an error.
      const saveFirst = () =>
        save()
          .catch(report)
          .then(() => helper.request('endSession', {}))
          .catch(report);
      helper.watch('watchSession', {}, saveFirst).catch(report);
    },
    keepAwake: (isWanted) => helper.watch('keepAwake', { isWanted }, () => {}),
  };
}

function report(error: Error) {
  console.error('[desktop]', error.message);
}

import type { Desktop, DesktopWindow } from '#desktop/desktop.ts';

let toolkit: Desktop | undefined;

export function setDesktop(desktop: Desktop): void {
  toolkit = desktop;
}

/** The desktop toolkit, for features that print, ask for a file or open a window. */
export function desktop(): Desktop {
  if (!toolkit) throw new Error('the desktop toolkit has not started');
  return toolkit;
}

/** The window from which a call came. Undefined for a page in an external browser. */
export const callingWindow = ({ window }: { window: string | null }): DesktopWindow | undefined =>
  desktop()
    .windows.list()
    .find(({ key }) => key === window);

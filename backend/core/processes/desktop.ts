import { type Desktop, type DesktopWindow, MissingPackageError } from '#desktop/desktop.ts';
import { Refusal } from '../refusal.ts';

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

/** What the user can mend himself, by installing a program. */
export const refusalOfDesktop = (error: unknown): Refusal | undefined =>
  error instanceof MissingPackageError
    ? new Refusal('package_missing', { name: error.packageName })
    : undefined;

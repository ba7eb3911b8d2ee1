import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from './extensions.tsx';

/** The left of the header, while a doctor's account is open. */
export const headerItems = extensionPoint<Slot>();

/** The right of the header, before the language menu. */
export const headerMenus = extensionPoint<Slot>();

/** Notices at the lower end of the rail, while a doctor's account is open. */
export const railNotices = extensionPoint<Slot>();

/** Fills the window while no doctor's account is open. */
export const startScreen = extensionPoint<Slot>();

/** Dialogs and notices that stay mounted as long as the window. */
export const windowOverlays = extensionPoint<Slot>();

/** Dialogs and notices that are mounted afresh whenever an account is opened or closed. */
export const accountOverlays = extensionPoint<Slot>();

/** Loads in idle time what the first use would otherwise wait for, such as the prices of all acts. */
export const readsAhead = extensionPoint<(doctor: string) => Promise<unknown>>();

/** What the progress bar says while a feature's share of the demo practice is created. */
export const demoSteps = extensionPoint<{ step: string; label: Text }>();

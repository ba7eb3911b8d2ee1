import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** What lies over the calendars, such as the patient for whom a time is being chosen. */
export const calendarOverlays = extensionPoint<Slot>();

import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Further sections of the interface settings page. */
export const interfaceSections = extensionPoint<Slot>();

/** A section of the alerts page. It is shown, and counted on the rail, while `useCount` returns more than 0. */
export type Alert = Slot & {
  useCount(): number;
  /** Its place on the page. Those without one follow. */
  order?: number;
  /** Shows the section also while there is nothing to count. */
  useIsShown?(): boolean;
};
export const alerts = extensionPoint<Alert>();

import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Further sections of the interface settings page. */
export const interfaceSections = extensionPoint<Slot>();

import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';

/** Further tabs of the board's settings. `tab` names one in the page's address. */
export const taskSettingsTabs = extensionPoint<Slot & { tab: string; label: Text }>();

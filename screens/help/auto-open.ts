import { useEffect } from 'react';
import { help } from './help.ts';

/** While `isActive`, the help doesn't open by itself. If it was about to, it does afterwards. */
export function useHelpAutoOpenBlock(isActive: boolean): void {
  useEffect(() => {
    if (!isActive) return;
    help.pushAutoOpenBlock();
    return () => help.popAutoOpenBlock();
  }, [isActive]);
}

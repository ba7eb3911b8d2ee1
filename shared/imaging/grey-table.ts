/*
 * Turns a window of values into a lookup from each 16-bit sample to a brightness. The view comes
 * from one of the two functions at the end, for the file's own settings or for a display state
 * that falls back on them.
 */
import type { DisplayState, GreyScale } from './decoded-image.ts';

/** How greys are shown. */
export interface GreyView {
  center: number;
  width: number;
  gamma: number;
  invert: boolean;
}

/** The brightness of each possible sample, from 0 to 255. */
export function greyTable({ slope, intercept, drawn }: GreyScale, view: GreyView): Uint8Array {
  const { center, gamma, invert } = view;
  const width = view.width || 1;
  const low = center - width / 2;
  return Uint8Array.from({ length: 65_536 }, (_, sample) => {
    if (sample === drawn) return 255;
    // With a center of 100 and a width of 50, `low` is 75. A value of 85 then has the share 0.2
    // and becomes 51, or 204 if inverted.
    const share = Math.min(Math.max((sample * slope + intercept - low) / width, 0), 1);
    const shown = invert ? 1 - share : share;
    return Math.round((gamma === 1 ? shown : shown ** (1 / gamma)) * 255);
  });
}

/** The file's own window, or else all of its values. */
export const viewOfFile = ({ center, width, min, max, isInverted }: GreyScale): GreyView => ({
  center: center ?? (min + max) / 2,
  width: width ?? Math.max(max - min, 1),
  gamma: 1,
  invert: isInverted,
});

export const viewOfState = (grey: GreyScale, { lower, upper, gamma, invert }: DisplayState): GreyView => {
  const own = viewOfFile(grey);
  // One limit alone is ignored, and the file's own window stands.
  const hasWindow = lower !== null && upper !== null;
  const width = hasWindow ? Math.max(upper - lower, 1) : own.width;
  return { width, center: hasWindow ? lower + width / 2 : own.center, gamma: gamma || 1, invert };
};

export type RangeDirection = 'high' | 'low' | 'abnormal';

const HIGH = /^(h+u?|high|haut|\++|>+)$/i;
const LOW = /^(l+u?|low|bas|-+|<+)$/i;
const NORMAL = /^(n|normal|0)?$/i;

/** Reads a laboratory's alarm code. An unknown code is abnormal: a needless mark does less harm than a missing one. */
export function classifyLabAlarm(alarm: string | null | undefined): {
  isOutOfRange: boolean;
  rangeDirection?: RangeDirection;
} {
  const code = alarm?.trim() ?? '';
  if (NORMAL.test(code)) return { isOutOfRange: false };
  return {
    isOutOfRange: true,
    rangeDirection: HIGH.test(code) ? 'high' : LOW.test(code) ? 'low' : 'abnormal',
  };
}

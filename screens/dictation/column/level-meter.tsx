/*
 * Draws the microphone level as bars. Level updates go from the engine straight into the bars'
 * styles through a ref, so that frequent changes cause no React render.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useDictation } from '../engine/use-dictation.ts';
import classes from './dictation-column.module.css';

/**
 * One weight per bar, highest in the middle. At level 0 each bar is 2 pixels high; from one ninth
 * upwards the heights stay at 10, 13, 16, 13 and 10.
 */
const WEIGHTS = [0.6, 0.8, 1, 0.8, 0.6];

/** Five bars that rise with the voice. */
export function DictationLevelMeter() {
  const { t } = useTranslation();
  const dictation = useDictation();
  const bars = useRef<HTMLSpanElement>(null);
  useEffect(
    () =>
      dictation.onLevel((level) => {
        barHeights(level).forEach((height, index) => {
          // The children are in the order of the weights. The ref is null when nothing is mounted,
          // and the level is then ignored.
          const bar = bars.current?.children[index] as HTMLElement | undefined;
          if (bar) bar.style.height = `${height}px`;
        });
      }),
    [dictation],
  );
  return (
    <span ref={bars} className={classes.meter} title={t('aiDictation.column.meter', 'Niveau du microphone')}>
      {WEIGHTS.map((_, index) => (
        <span key={index} />
      ))}
    </span>
  );
}

/** In pixels. */
export const barHeights = (level: number): number[] =>
  WEIGHTS.map((weight) => Math.round(2 + Math.min(1, 9 * level) * weight * 14));

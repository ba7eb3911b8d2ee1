import { useLocalStorage } from '@mantine/hooks';
import type { KeyboardEvent, PointerEvent } from 'react';
import { useTranslation } from 'react-i18next';
import classes from './panel.module.css';

const NARROWEST = 368;
const STEP = 24;

/** The width of the panel, which is kept, and the edge by which it is changed. The board keeps its room in any case. */
export function usePanelWidth() {
  const { t } = useTranslation();
  const [width, setWidth] = useLocalStorage({
    key: 'tasks-panel-width',
    defaultValue: 448,
    getInitialValueInEffect: false,
  });
  const widen = (to: number) => setWidth(Math.max(NARROWEST, Math.min(to, window.innerWidth)));
  const edge = (
    // biome-ignore lint/a11y/useSemanticElements: a separator that moves has no element of its own.
    <div
      className={classes.edge}
      role="separator"
      aria-orientation="vertical"
      aria-label={t('tasks.board.panelWidth', 'Largeur du panneau')}
      aria-valuenow={width}
      aria-valuemin={NARROWEST}
      tabIndex={0}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={(event: PointerEvent<HTMLElement>) => {
        const { currentTarget, pointerId, clientX } = event;
        const panel = currentTarget.nextElementSibling;
        if (panel && currentTarget.hasPointerCapture(pointerId))
          widen(panel.getBoundingClientRect().right - clientX);
      }}
      onKeyDown={({ key }: KeyboardEvent) => {
        if (key === 'ArrowLeft') widen(width + STEP);
        if (key === 'ArrowRight') widen(width - STEP);
      }}
    />
  );
  return { edge, style: { flex: `0 1 ${width}px` } };
}

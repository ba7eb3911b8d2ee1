import { ActionIcon, Button, Group, Loader, Text, Tooltip, UnstyledButton } from '@mantine/core';
import { IconSparkles } from '@tabler/icons-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useSlice } from '../../data/observable.ts';
import type { FillControlProps } from '../../record/extension-points.ts';
import { useCanFill, useFills } from '../engine/use-dictation.ts';
import classes from './fill-control.module.css';
import { type Cue, keyOf } from './fills.ts';

/** In milliseconds: how long a note stays, with something to undo or without, and after the pointer has left it. */
const SHOWN_FOR = { undo: 8_000, plain: 3_500, left: 2_500 };

/** Fills a block from what was dictated for its patient. While it runs, the same button stops it. */
export function FillControl({ target, title, isLabelled }: FillControlProps) {
  const { t } = useTranslation();
  const fills = useFills();
  const canFill = useCanFill(target.patientId);
  const key = keyOf(target);
  const isBusy = useSlice(fills, ({ running }) => key in running);
  const cue = useSlice(fills, ({ cues }) => cues[key]);
  const latest = useRef(target);
  latest.current = target;
  useEffect(() => {
    const forward: typeof target = {
      ...latest.current,
      owner: () => latest.current.owner(),
      read: () => latest.current.read(),
      apply: (...answer) => latest.current.apply(...answer),
    };
    return fills.show(forward);
  }, [fills, key]);
  // The host redraws with each change of the block.
  useEffect(() => fills.check(target));

  if (!canFill && !isBusy && !cue) return null;
  const label = isBusy ? t('aiDictation.fill.busyTitle', 'Arrêter le remplissage') : title;
  const button = {
    'aria-label': label,
    'aria-busy': isBusy,
    // The editor that is being filled keeps the focus.
    onMouseDown: (event: React.MouseEvent) => event.preventDefault(),
    onClick: () => (isBusy ? fills.stop(key) : void fills.fill(latest.current)),
  };
  const mark = isBusy ? <Loader size={14} /> : <IconSparkles size={16} />;
  return (
    <Group gap="xs" wrap="nowrap" className={classes.control}>
      {cue && <FillCue cue={cue} clear={(id) => fills.clearCue(key, id)} />}
      {isLabelled ? (
        <Button {...button} variant="default" size="compact-sm" leftSection={mark}>
          {label}
        </Button>
      ) : (
        <Tooltip label={label}>
          <ActionIcon {...button} size="sm">
            {mark}
          </ActionIcon>
        </Tooltip>
      )}
    </Group>
  );
}

/** Says what a fill has done, and takes it back. */
function FillCue({ cue, clear }: { cue: Cue; clear(id: string): void }) {
  const { t } = useTranslation();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const closeIn = (delay: number) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => clear(cue.id), delay);
  };
  useEffect(() => {
    closeIn(cue.undo ? SHOWN_FOR.undo : SHOWN_FOR.plain);
    return () => clearTimeout(timer.current);
  }, [cue.id]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pointer over it only keeps it open
    <div
      className={classes.cue}
      onMouseEnter={() => clearTimeout(timer.current)}
      onMouseLeave={() => closeIn(SHOWN_FOR.left)}
      onMouseDown={(event) => event.preventDefault()}
    >
      <Text span role="status" title={cue.text}>
        {cue.text || t('aiDictation.cue.filled', 'Rempli')}
      </Text>
      {cue.undo && (
        <UnstyledButton
          onClick={({ currentTarget }) => {
            // The focus stays near when the note goes.
            if (currentTarget === document.activeElement)
              currentTarget
                .closest(`.${classes.control}`)
                ?.querySelector<HTMLElement>('[aria-busy]')
                ?.focus();
            clear(cue.id);
            cue.undo!();
          }}
        >
          {t('aiDictation.cue.undo', 'Annuler')}
        </UnstyledButton>
      )}
    </div>
  );
}

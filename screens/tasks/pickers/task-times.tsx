import { Button } from '@mantine/core';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { RepeatRule } from '#shared/tasks/task.ts';
import { relativeTime, repetitionInWords } from '../board/times.ts';
import { duePresets, firstTimeOf, laterPresets } from './when.ts';
import { WhenPicker } from './when-picker.tsx';

interface Props {
  value: string | null;
  now: number;
  onChange(at: string | null): void;
}

/** By when a task is to be done. */
export function DueField({ value, now, onChange }: Props) {
  const { t } = useTranslation();
  return (
    <WhenPicker
      presets={duePresets}
      defaultTime="18:00"
      clearLabel={t('tasks.board.dueClear', 'Sans échéance')}
      {...{ value, onChange }}
      target={(open) => (
        <Button variant="default" onClick={open}>
          {value
            ? t('tasks.board.dueTitle', 'À faire pour {{d}}', { d: relativeTime(value, now, t) })
            : t('tasks.board.dueField', 'Échéance')}
        </Button>
      )}
    />
  );
}

type Repeat = Omit<RepeatRule, 'nextUuid'>;

/** Without a rule, the task keeps the one that it has. */
export interface Schedule {
  showAt: string | null;
  repeat?: Repeat | null;
}

/** From when a task shows on the board, and how often it comes again. */
export function LaterField({
  value,
  repeat,
  now,
  onChange,
}: {
  value: string | null;
  repeat: Repeat | null;
  now: number;
  onChange(schedule: Schedule): void;
}) {
  const { t } = useTranslation();
  /** The time that a rule has given since the picker was opened. */
  const given = useRef<string | null>(null);
  const isLater = !!value && Date.parse(value) > now;
  return (
    <WhenPicker
      presets={laterPresets}
      defaultTime="09:00"
      clearLabel={isLater && t('tasks.board.removeSchedule', 'Montrer tout de suite')}
      value={value}
      // The rule goes along, to count from the new time: the 31st put off to the 1st comes again on the 1st.
      onChange={(showAt) => onChange({ showAt, ...(showAt && repeat && { repeat }) })}
      repeat={{
        value: repeat,
        // A rule needs a time to count from: a task without one first shows at the rule's next time.
        onChange(rule) {
          const today = new Date();
          const isChosen = !!value && value !== given.current;
          if (!isChosen) given.current = rule && firstTimeOf(rule, today);
          const day = isChosen ? repeat?.day : today.getDate();
          onChange({ showAt: isChosen ? value : given.current, repeat: rule && { ...rule, day } });
        },
      }}
      target={(open) => (
        <Button
          variant="default"
          onClick={() => {
            given.current = null;
            open();
          }}
        >
          {[
            isLater ? relativeTime(value, now, t) : t('tasks.board.schedTitle', 'Montrer plus tard'),
            repeat && repetitionInWords(repeat, t),
          ]
            .filter(Boolean)
            .join(' · ')}
        </Button>
      )}
    />
  );
}

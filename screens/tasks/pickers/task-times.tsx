import { Button } from '@mantine/core';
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

type Repeat = Pick<RepeatRule, 'n' | 'unit'>;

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
  return (
    <WhenPicker
      presets={laterPresets}
      defaultTime="09:00"
      clearLabel={t('tasks.board.removeSchedule', 'Montrer tout de suite')}
      value={value}
      onChange={(showAt) => onChange({ showAt })}
      repeat={{
        value: repeat,
        // A rule needs a time to count from: a task without one first shows at the rule's next time.
        onChange: (rule) =>
          onChange({ showAt: value ?? (rule && firstTimeOf(rule, new Date())), repeat: rule }),
      }}
      target={(open) => (
        <Button variant="default" onClick={open}>
          {[
            value && Date.parse(value) > now
              ? relativeTime(value, now, t)
              : t('tasks.board.schedTitle', 'Montrer plus tard'),
            repeat && repetitionInWords(repeat, t),
          ]
            .filter(Boolean)
            .join(' · ')}
        </Button>
      )}
    />
  );
}

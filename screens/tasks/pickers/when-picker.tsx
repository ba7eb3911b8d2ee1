/*
 * Lets one choose a moment to come from presets or from a day and a time, and optionally how often
 * it repeats. Presets, the free time and the clearing button all end in `take`, which closes the
 * popover and reports. A click outside or on the target goes through `leave`, which first has
 * `FreeTime` hand over what was entered and stays open if that fails. A repetition is reported on
 * its own and leaves the popover open. Moments go out as ISO texts, while the fields work in local
 * time.
 */
import { Button, Group, NumberInput, Popover, Select, Stack, Text } from '@mantine/core';
import { useClickOutside } from '@mantine/hooks';
import { type ReactNode, type Ref, useImperativeHandle, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import type { RepeatRule } from '#shared/tasks/task.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { TimeField } from '../../ui/forms/time-field.tsx';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { relativeTime, repetitionInWords } from '../board/times.ts';
import type { Preset } from './when.ts';

/**
 * Only what the picker edits. A caller's rule may carry more, such as the day that `LaterField`
 * adds.
 */
type Repeat = Pick<RepeatRule, 'n' | 'unit'>;

interface Props {
  target: (open: () => void) => ReactNode;
  presets: readonly Preset[];
  /**
   * A preset is highlighted when its `toISOString()` text equals this one, so the same moment
   * written differently wouldn't match.
   */
  value: string | null;
  /** The time of day that a chosen day begins with. */
  defaultTime: string;
  /** Of the button that removes the time. False if that would change nothing. */
  clearLabel: string | false;
  onChange(at: string | null): void;
  /** For a time that may come again. */
  repeat?: { value: Repeat | null; onChange(rule: Repeat | null): void };
}

/** Chooses a moment: a usual one, or any day and time. */
export function WhenPicker({ target, presets, value, defaultTime, clearLabel, onChange, repeat }: Props) {
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  /** Closed by a click into something else, which keeps the focus. */
  const [isLeft, setIsLeft] = useState(false);
  const now = new Date();
  const take = (at: string | null) => {
    setIsOpen(false);
    onChange(at);
  };
  // Elements kept in state rather than in refs, so that their mounting renders again and the
  // outside-click hook gets them.
  const [opener, setOpener] = useState<HTMLElement | null>(null);
  const [dropdown, setDropdown] = useState<HTMLElement | null>(null);
  const freeTime = useRef<FreeTimeHandle>(null);
  const open = () => {
    setIsLeft(false);
    setIsOpen(true);
  };
  const close = () => {
    // If the click landed on something that takes focus, that keeps it. If the body is active,
    // nothing did, and focus goes back to the target.
    setIsLeft(document.activeElement !== document.body);
    setIsOpen(false);
  };
  /** Closes it with what was typed. Returns false, and stays open, if that is no time to come. */
  const leave = (): boolean => {
    const wrong = dropdown?.querySelector<HTMLElement>('[aria-invalid=true]');
    wrong?.focus();
    // An invalid field ends it before the typed time is tried. Comparing with false lets a missing
    // handle count as nothing to take.
    if (wrong || freeTime.current?.takeTyped() === false) return false;
    close();
    return true;
  };
  // The click, not the press before it: the field has taken its text by then.
  useClickOutside(
    (event) => {
      const clicked = event.target as Element;
      // It would cover the question whether to give up what was typed.
      if (clicked.closest('.mantine-Modal-close, [data-form-buttons] [type=button]')) return close();
      // `leave` comes first so that it runs on every such click. Only when the popover has to stay
      // open is the submit stopped, or the form would be sent without the time being corrected.
      if (!leave() && clicked.closest('[type=submit]')) event.preventDefault();
    },
    ['click'],
    [opener, dropdown],
    isOpen,
    true,
  );
  return (
    <Popover
      opened={isOpen}
      onChange={setIsOpen}
      closeOnClickOutside={false}
      position="bottom-start"
      trapFocus
      returnFocus={!isLeft}
      width="21rem"
    >
      <Popover.Target>
        <span ref={setOpener}>{target(() => (isOpen ? leave() : open()))}</span>
      </Popover.Target>
      <Popover.Dropdown ref={setDropdown}>
        <Stack gap="xs" onKeyDown={(event) => moveFocus(event, 'button[data-preset]')}>
          {presets.map(({ key, label, timeFrom }) => {
            // A preset that gives no time at this moment gets no button.
            const at = timeFrom(now)?.toISOString();
            return (
              at && (
                <Button
                  key={key}
                  data-preset
                  variant={at === value ? 'light' : 'subtle'}
                  color="gray"
                  justify="space-between"
                  rightSection={
                    <Text size="sm" c="dimmed">
                      {relativeTime(at, now.getTime(), t)}
                    </Text>
                  }
                  onClick={() => take(at)}
                >
                  {t(label.key, label.french)}
                </Button>
              )
            );
          })}
          <FreeTime ref={freeTime} {...{ value, defaultTime }} onApply={take} />
          {repeat && <RepeatField {...repeat} />}
          {value && clearLabel && (
            <Button variant="subtle" onClick={() => take(null)}>
              {clearLabel}
            </Button>
          )}
        </Stack>
      </Popover.Dropdown>
    </Popover>
  );
}

interface FreeTimeHandle {
  /** Chooses a time that was entered and not chosen yet. Returns false if it has passed. */
  takeTyped(): boolean;
}

interface FreeTimeProps extends Pick<Props, 'value' | 'defaultTime'> {
  ref: Ref<FreeTimeHandle>;
  onApply(at: string): void;
}

function FreeTime({ value, defaultTime, onApply, ref }: FreeTimeProps) {
  const { t } = useTranslation();
  // A moment that has passed isn't offered again: the day starts empty and the time at
  // `defaultTime`. The fields read `value` only when they mount and don't follow it later.
  const start = value && Date.parse(value) > Date.now() ? new Date(value) : null;
  const [day, setDay] = useState<string | null>(start && localDay(start));
  // `toTimeString()` starts with the local time as "14:30:00", of which five characters leave
  // "14:30".
  const [time, setTime] = useState(start?.toTimeString().slice(0, 5) ?? defaultTime);
  const [isPast, setIsPast] = useState(false);
  // Tells a changed entry from one that merely shows the current value. Without it, just leaving
  // the popover would report that value again, cut to the minute.
  const [isEntered, setIsEntered] = useState(false);
  const apply = (): boolean => {
    // Without a zone the text is read as local time: 14:30 at UTC+2 goes out as 12:30Z. An
    // unreadable day or time gives NaN, which fails the comparison below, so `toISOString()` is
    // never reached, where it would throw.
    const at = new Date(`${day}T${time}:00`);
    const isToCome = at.getTime() > Date.now();
    setIsPast(!isToCome);
    if (isToCome) onApply(at.toISOString());
    return isToCome;
  };
  // Without a day or a change there is nothing to take, which counts as success. The handle is
  // renewed on each render, so it sees the current day and time.
  useImperativeHandle(ref, () => ({ takeTyped: () => !day || !isEntered || apply() }));
  return (
    <Group gap="xs" align="end" wrap="nowrap" mb="md">
      <DateField
        isInPopover
        means="next"
        label={t('tasks.board.pre_custom', 'Un autre jour')}
        value={day}
        error={isPast && t('tasks.board.errLater', 'Ce moment est passé.')}
        onChange={(chosen) => {
          setDay(chosen);
          setIsPast(false);
          setIsEntered(true);
        }}
      />
      <TimeField
        aria-label={t('tasks.board.time', 'Heure')}
        w="5rem"
        value={time}
        onChange={(chosen) => {
          setTime(chosen);
          setIsPast(false);
          setIsEntered(true);
        }}
      />
      <Button variant="default" flex="none" disabled={!day} onClick={apply}>
        {t('tasks.board.apply', 'Choisir')}
      </Button>
    </Group>
  );
}

const usual: Repeat[] = [
  { n: 1, unit: 'day' },
  { n: 1, unit: 'week' },
  { n: 2, unit: 'week' },
  { n: 1, unit: 'month' },
  { n: 3, unit: 'month' },
  { n: 1, unit: 'year' },
];
/**
 * The select needs texts, such as "2 week". Other fields of a rule are ignored, so one that also
 * carries a day still matches its usual rule.
 */
const keyOfRule = ({ n, unit }: Repeat) => `${n} ${unit}`;
const withCapital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

function RepeatField({ value, onChange }: NonNullable<Props['repeat']>) {
  const { t } = useTranslation();
  const isUsual = !value || usual.some((rule) => keyOfRule(rule) === keyOfRule(value));
  // Kept apart from the value, because choosing "own" reports nothing yet and the old rule stays
  // until a number is given. It also keeps the fields in place when the number and unit entered
  // happen to make a usual rule.
  const [isOwn, setIsOwn] = useState(!isUsual);
  return (
    <>
      <Select
        label={t('tasks.board.repeat', 'Répéter')}
        comboboxProps={{ withinPortal: false }}
        allowDeselect={false}
        value={isOwn ? 'own' : value ? keyOfRule(value) : 'none'}
        data={[
          { value: 'none', label: t('tasks.board.repeatNone', 'Une seule fois') },
          ...usual.map((rule) => ({
            value: keyOfRule(rule),
            label: withCapital(repetitionInWords(rule, t)),
          })),
          { value: 'own', label: t('tasks.board.repeatN', 'Tous les …') },
        ]}
        onChange={(chosen) => {
          setIsOwn(chosen === 'own');
          // "none" matches no usual rule, so it falls through to null, which removes the
          // repetition.
          if (chosen !== 'own') onChange(usual.find((rule) => keyOfRule(rule) === chosen) ?? null);
        }}
      />
      {isOwn && <OwnRule start={isUsual ? '' : value.n} {...{ value, onChange }} />}
    </>
  );
}

/** Any number of any unit. Nothing is reported until both are there. */
function OwnRule({ start, value, onChange }: NonNullable<Props['repeat']> & { start: number | '' }) {
  const { t } = useTranslation();
  const [n, setN] = useState<number | string>(start);
  const [unit, setUnit] = useState(value?.unit ?? 'week');
  const units = {
    day: t('tasks.board.unitN_day', 'jours'),
    week: t('tasks.board.unitN_week', 'semaines'),
    month: t('tasks.board.unitN_month', 'mois'),
    year: t('tasks.board.unitN_year', 'ans'),
  };
  // An empty field becomes 0 and is refused, like anything outside 1 to 99. The rule that already
  // holds isn't reported again, as when Enter has reported it and the field then loses focus.
  const report = (rule: { n: number | string; unit: Repeat['unit'] }) => {
    const n = Number(rule.n);
    if (Number.isInteger(n) && n >= 1 && n <= 99 && !(value?.n === n && value.unit === rule.unit))
      onChange({ n, unit: rule.unit });
  };
  return (
    <Group gap="xs" wrap="nowrap">
      <NumberInput
        aria-label={t('tasks.board.repeatN', 'Tous les …')}
        w="5rem"
        min={1}
        max={99}
        allowDecimal={false}
        clampBehavior="strict"
        value={n}
        onChange={setN}
        onBlur={() => report({ n, unit })}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // The form around it isn't meant.
          event.preventDefault();
          report({ n, unit });
        }}
      />
      <Select
        aria-label={t('tasks.board.unit', 'Unité')}
        comboboxProps={{ withinPortal: false }}
        allowDeselect={false}
        value={unit}
        data={Object.entries(units).map(([unit, label]) => ({ value: unit, label }))}
        onChange={(chosen) => {
          setUnit(chosen as Repeat['unit']);
          // The new unit is passed along directly, since `unit` still holds the old one until the
          // next render.
          report({ n, unit: chosen as Repeat['unit'] });
        }}
      />
    </Group>
  );
}

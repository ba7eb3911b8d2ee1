import { ActionIcon, Popover, TextInput, type TextInputProps } from '@mantine/core';
import { DatePicker } from '@mantine/dates';
import { IconCalendar } from '@tabler/icons-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type DayMeaning, localDay, printedDay } from '#shared/dates.ts';
import './calendar-languages.ts';
import { useHoldBack } from '../pages/hold-back.ts';
import { typedDay } from './date-typing.ts';

interface Props extends Omit<TextInputProps, 'value' | 'onChange' | 'type'> {
  /** "2026-04-03", or null. */
  value: string | null;
  onChange(day: string | null): void;
  /** The day that is meant if its year or month isn't typed. `lifetime` and `last` refuse days to come. */
  means: DayMeaning;
  /** The start of the period of which this is the end: the day doesn't lie before it. */
  after?: string;
  /** Calls `onChange` also if the day that is typed is the present one. */
  tellsSameDay?: boolean;
  /** Keeps the calendar within a popover that closes on a click outside. */
  isInPopover?: boolean;
  /** Called when the field is left with an invalid text. `value` is then still the old one, so don't submit. */
  onUnread?(): void;
}

/** A day, typed in any usual form or picked from a calendar (Alt + arrow down). */
export function DateField(props: Props) {
  const { value, onChange, means, after, tellsSameDay, isInPopover, onUnread, error, ...input } = props;
  const { t, i18n } = useTranslation();
  const [typed, setTyped] = useState<string | null>(null);
  const [wrong, setWrong] = useState<'unread' | 'toCome' | null>(null);
  const [open, setOpen] = useState(false);
  const field = useRef<HTMLInputElement>(null);

  // Select a day that another field has set while this one has the focus, so that typing replaces it.
  useEffect(() => {
    if (value && document.activeElement === field.current) field.current?.select();
    if (!value || !wrong) return;
    setTyped(null);
    setWrong(null);
  }, [value]);

  const isWrong = wrong !== null && !input.readOnly && !input.disabled;
  useHoldBack(field, isWrong);

  const isPast = means === 'lifetime' || means === 'last';
  const take = () => {
    if (typed === null) return;
    const day = typedDay(typed, localDay(), means, after);
    if (typed.trim() !== '' && (!day || (isPast && day > localDay()))) {
      setWrong(day ? 'toCome' : 'unread');
      return onUnread?.();
    }
    setWrong(null);
    setTyped(null);
    if (day !== value || tellsSameDay) onChange(day);
  };
  const pick = (day: string | null) => {
    setTyped(null);
    setWrong(null);
    setOpen(false);
    onChange(day);
    field.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') take();
    if (event.key === 'ArrowDown' && event.altKey) setOpen(true);
  };

  const faults = {
    unread: t('ui.dayUnread', 'Cette date n’existe pas.'),
    toCome: t('ui.dayToCome', 'Date dans le futur.'),
  };

  return (
    <Popover
      opened={open}
      onChange={setOpen}
      withinPortal={!isInPopover}
      position="bottom-start"
      trapFocus
      returnFocus
      withRoles={false}
    >
      <Popover.Target>
        <TextInput
          placeholder={t('ui.dayPlaceholder', 'JJ/MM/AAAA')}
          autoComplete="off"
          data-expanded={open || undefined}
          {...input}
          ref={field}
          value={typed ?? printedDay(value)}
          error={isWrong ? faults[wrong] : error}
          onChange={(event) => setTyped(event.currentTarget.value)}
          onFocus={(event) => event.currentTarget.select()}
          onBlur={take}
          onKeyDown={onKeyDown}
          rightSection={
            <ActionIcon
              size="sm"
              tabIndex={-1}
              disabled={input.disabled || input.readOnly}
              aria-label={t('ui.calendar', 'Ouvrir le calendrier')}
              onClick={() => setOpen(!open)}
            >
              <IconCalendar size={16} />
            </ActionIcon>
          }
        />
      </Popover.Target>
      <Popover.Dropdown role="dialog" aria-label={t('ui.calendar', 'Ouvrir le calendrier')}>
        <DatePicker
          locale={i18n.language}
          value={value}
          defaultDate={value ?? localDay()}
          maxDate={isPast ? localDay() : undefined}
          onChange={pick}
        />
      </Popover.Dropdown>
    </Popover>
  );
}

/*
 * Shows the current period as a button and opens a popover where it can be changed. The period
 * itself isn't kept here: it comes in as a prop, and each choice goes back through onChange.
 * Presets and the calendar both end in take, which also closes the popover, while the switch
 * between invoice date and payment date calls onChange alone and leaves it open. The calendar
 * holds a range of its own until both ends are known.
 */
import { Button, CloseButton, Combobox, Group, Input, InputBase, Popover, Stack } from '@mantine/core';
import { DatePicker } from '@mantine/dates';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedShortDay } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import '../../ui/forms/calendar-languages.ts';
import { always, lastMonths, type Period, yearOf } from './history-view.ts';

interface Props {
  period: Period;
  onChange(period: Period): void;
}

/** The days on which invoices were written, or paid: a year, the last months, or any days between two. */
export function PeriodField({ period, onChange }: Props) {
  const { t, i18n } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Until the years have arrived, only the two presets that need no answer are listed.
  const years = useAnswer('get-invoices-years', {}).data ?? [];
  // One bound is enough: a period with a first day but no last one also gets the cross instead of
  // the chevron, and isn't printed as a placeholder.
  const isLimited = period.from !== null || period.to !== null;
  // Takes over the days alone. A preset's own `of` is dropped, so choosing a year while filtering
  // by payment date keeps filtering by payment date.
  const take = ({ from, to }: Period) => {
    onChange({ ...period, from, to });
    setOpen(false);
  };
  const presets = [
    { label: t('topToolbar.periodAll', 'Toutes les dates'), days: always },
    { label: t('topToolbar.periodLastMonths', 'Les 12 derniers mois'), days: lastMonths() },
    ...years.slice(0, 8).map((year) => ({ label: String(year), days: yearOf(year) })),
  ];
  // Compared by value, since the presets are built anew at each render. The buttons below can then
  // compare by identity, because known comes from the same array.
  const known = presets.find(({ days }) => days.from === period.from && days.to === period.to);
  // The Set merges equal ends, so a period of a single day is printed once and not as a range from
  // that day to itself.
  const ends = [...new Set([period.from, period.to])];
  const days = ends.map((day) => printedShortDay(day) || '…').join(' – ');
  const label = known?.label ?? days;
  const chosen =
    period.of === 'paid' ? t('invoiceHistory.paidWithin', 'Payées : {{days}}', { days: label }) : label;
  // The calendar's key changes with isOpen, so it is mounted afresh at each opening and closing,
  // and a range left after its first click is forgotten.
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-end" trapFocus returnFocus>
      <Popover.Target>
        <InputBase
          component="button"
          type="button"
          pointer
          miw="13rem"
          styles={{ input: { whiteSpace: 'nowrap' } }}
          title={t('invoiceHistory.period', 'Période')}
          rightSection={
            isLimited ? (
              <CloseButton
                size="sm"
                aria-label={t('topToolbar.periodAll', 'Toutes les dates')}
                onClick={() => onChange(always)}
              />
            ) : (
              <Combobox.Chevron />
            )
          }
          rightSectionPointerEvents={isLimited ? 'all' : 'none'}
          onClick={() => setOpen(!isOpen)}
        >
          {isLimited ? chosen : <Input.Placeholder>{label}</Input.Placeholder>}
        </InputBase>
      </Popover.Target>
      <Popover.Dropdown>
        <Stack>
          <SegmentedControl
            fullWidth
            value={period.of}
            onChange={(of) => onChange({ ...period, of: of as Period['of'] })}
            data={[
              { value: 'created', label: t('invoiceHistory.byDate', 'Date de la facture') },
              { value: 'paid', label: t('invoiceHistory.byPayment', 'Date du paiement') },
            ]}
          />
          <Group align="start" gap="lg" wrap="nowrap">
            <Stack gap={0}>
              {presets.map((preset) => (
                <Button
                  key={preset.label}
                  variant={preset === known ? 'light' : 'subtle'}
                  color={preset === known ? undefined : 'gray'}
                  justify="start"
                  onClick={() => take(preset.days)}
                >
                  {preset.label}
                </Button>
              ))}
            </Stack>
            <RangePicker key={String(isOpen)} locale={i18n.language} period={period} onTake={take} />
          </Group>
        </Stack>
      </Popover.Dropdown>
    </Popover>
  );
}

/** Two clicks, or two times Enter, make a range; the first alone changes nothing yet. */
function RangePicker(props: { locale: string; period: Period; onTake(period: Period): void }) {
  const { locale, period, onTake } = props;
  const { from, to } = period;
  // An open range would take the first click for its end.
  const [days, setDays] = useState<[string | null, string | null]>(from && to ? [from, to] : [null, null]);
  // With a last day set, the calendar opens at its month. Clicking the same day twice is allowed
  // and gives a range of one day.
  return (
    <DatePicker
      type="range"
      allowSingleDateInRange
      locale={locale}
      value={days}
      defaultDate={to ?? undefined}
      onChange={([from, to]) => {
        // Kept even when incomplete: the picker is controlled, so without this the first click
        // would be lost and there could be no second end.
        setDays([from, to]);
        // After a first click on 5 March the pair is ['2026-03-05', null] and nothing is sent; a
        // second click on 9 March fills the end and hands over both days.
        if (from && to) onTake({ ...period, from, to });
      }}
    />
  );
}

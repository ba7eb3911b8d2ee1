/*
 * Edits and prints a practice's opening hours, a list of days that each hold a list of slots. The
 * editor keeps no state: each change builds a new week from the current one and hands it to
 * onChange, and the new hours come back as a prop. The table shows the same week as text. Both use
 * timeText and slotText, so a time reads alike in each.
 */
import { ActionIcon, Group, Stack, Table, Text } from '@mantine/core';
import { IconPlus, IconTrash } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import {
  noOpeningHours,
  type PracticeOpeningSlot,
  type PracticeWorkingHours,
} from '#shared/agenda/practice.ts';
import { TimeField } from '../../ui/forms/time-field.tsx';
import { weekdayText } from '../day-texts.ts';

/**
 * One object can serve every added slot, because an edit replaces a slot by a copy and never
 * writes into it.
 */
const newSlot: PracticeOpeningSlot = { start_hour: 8, start_minute: 0, end_hour: 18, end_minute: 0 };

/** When patients find the practice open. */
export function PracticeWorkingHoursEditor(props: {
  hours: PracticeWorkingHours | null;
  onChange(hours: PracticeWorkingHours): void;
}) {
  const { t } = useTranslation();
  // Null, for hours that were never set, is edited as a week without openings. It is only stored
  // once something changes, since onChange isn't called before.
  const hours = props.hours ?? noOpeningHours();
  // `with` copies the week and replaces one day, so the caller gets all days in a new object and
  // the old one stays intact.
  const change = (day: number, slots: PracticeOpeningSlot[]) => props.onChange(hours.with(day, slots));
  // A day without slots reads as closed, so removing its last slot closes it. Slots have no id and
  // are keyed by their index, which is also how they are changed and removed.
  return (
    <Table>
      <Table.Tbody>
        {hours.map((slots, day) => {
          // The list counts days from 0 and weekdayText from 1, so index 0 asks for day 1.
          const name = weekdayText(day + 1, 'long');
          return (
            <Table.Tr key={name}>
              <Table.Th w="8rem">{name}</Table.Th>
              <Table.Td>
                {slots.length === 0 && <Text c="dimmed">{t('practiceSettings.closed', 'Fermé')}</Text>}
                <Stack gap="xs">
                  {slots.map((slot, index) => (
                    <Group key={index} gap="xs">
                      {(['start', 'end'] as const).map((end) => (
                        <TimeField
                          key={end}
                          w="5rem"
                          aria-label={`${name} ${
                            end === 'start'
                              ? t('calendar.editor.startLabel', 'Début')
                              : t('calendar.editor.endLabel', 'Fin')
                          }`}
                          value={timeText(slot, end)}
                          onChange={(time) => {
                            // "08:30" gives 8 and 30. A text without a colon has no second part,
                            // and its minute becomes 0.
                            const [hour = 0, minute = 0] = time.split(':').map(Number);
                            // `end` builds the names of the fields: "start" writes start_hour and
                            // start_minute and leaves the slot's end as it was.
                            const changed = { ...slot, [`${end}_hour`]: hour, [`${end}_minute`]: minute };
                            change(day, slots.with(index, changed));
                          }}
                        />
                      ))}
                      <ActionIcon
                        color="red"
                        aria-label={`${t('commonButtons.delete', 'Supprimer')} ${name} ${slotText(slot)}`}
                        onClick={() => change(day, slots.toSpliced(index, 1))}
                      >
                        <IconTrash size={16} />
                      </ActionIcon>
                    </Group>
                  ))}
                </Stack>
              </Table.Td>
              <Table.Td w="3rem">
                <ActionIcon
                  aria-label={`${t('calendarPersonSettings.actions.add', 'Ajouter')} ${name}`}
                  onClick={() => change(day, [...slots, newSlot])}
                >
                  <IconPlus size={16} />
                </ActionIcon>
              </Table.Td>
            </Table.Tr>
          );
        })}
      </Table.Tbody>
    </Table>
  );
}

/**
 * Joins the slots of a day with commas, as in "08:00 – 12:00, 14:00 – 18:00". A day without slots
 * gives an empty text, which is replaced by the word for closed and dimmed.
 */
export function PracticeWorkingHoursTable({ hours }: { hours: PracticeWorkingHours }) {
  const { t } = useTranslation();
  return (
    <Table w="fit-content">
      <Table.Tbody>
        {hours.map((slots, day) => (
          <Table.Tr key={weekdayText(day + 1, 'long')}>
            <Table.Th>{weekdayText(day + 1, 'long')}</Table.Th>
            <Table.Td c={slots.length ? undefined : 'dimmed'}>
              {slots.map(slotText).join(', ') || t('practiceSettings.closed', 'Fermé')}
            </Table.Td>
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}

/**
 * Pads both parts to two digits: hour 8 and minute 5 give "08:05".
 */
const timeText = (slot: PracticeOpeningSlot, end: 'start' | 'end') =>
  [slot[`${end}_hour`], slot[`${end}_minute`]].map((part) => String(part).padStart(2, '0')).join(':');
/**
 * Also names the slot in the label of its delete button, which tells several slots of a day apart.
 */
const slotText = (slot: PracticeOpeningSlot) => `${timeText(slot, 'start')} – ${timeText(slot, 'end')}`;

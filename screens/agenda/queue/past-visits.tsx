/*
 * Shows the visits given in `entries` as an ordered list in a wide dialog titled with the printed
 * day. It keeps no state and neither filters nor sorts, so the caller decides which visits count
 * as past and in what order they stand. The texts of each visit come from `appointmentFacts`, and
 * an empty array gives a sentence in place of the list.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { NamedEntry } from '../../ui/lists/named-entry.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import classes from './queue.module.css';
import { StatusBadge } from './queue-entry.tsx';

interface Props {
  day: string;
  entries: readonly Appointment[];
  /**
   * Without it, no visit gets an edit button. A click calls `onClose` first and `onEdit` second,
   * so the dialog has been told to close before the caller is asked to edit.
   */
  onEdit?(entry: Appointment): void;
  onClose(): void;
}

/** The visits that have left the day's queue. */
export function PastVisits({ day, entries, onEdit, onClose }: Props) {
  const { t } = useTranslation();
  const title = t('calendar.queue.pastVisitsTitle', 'Visites passées du {{date}}', { date: printedDay(day) });
  return (
    <Dialog title={title} size="wide" onClose={onClose} closeOnClickOutside>
      {entries.length ? (
        <ol className={classes.list}>
          {entries.map((entry) => {
            // The title read here serves twice, as the accessible name given to the entry and as
            // its visible text.
            const facts = appointmentFacts(entry);
            return (
              <NamedEntry key={entry.id} name={facts.title} className={classes.entry}>
                <Text fw={600}>{timeRangeOf(entry)}</Text>
                <div>
                  <Group gap="xs">
                    <Text fw={600}>{facts.title}</Text>
                    <StatusBadge status={facts.status} />
                  </Group>
                  <Text c="dimmed">{joined(' · ', facts.reason, facts.doctorNote)}</Text>
                </div>
                {onEdit && (
                  <Button variant="default" onClick={() => [onClose(), onEdit(entry)]}>
                    {t('calendar.queue.actionEdit', 'Modifier')}
                  </Button>
                )}
              </NamedEntry>
            );
          })}
        </ol>
      ) : (
        <Empty>{t('calendar.queue.noPastEntries', 'Aucune visite n’est encore terminée.')}</Empty>
      )}
    </Dialog>
  );
}

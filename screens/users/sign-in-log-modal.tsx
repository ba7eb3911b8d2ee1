/*
 * Shows one day of a doctor's sign-in log, starting with today. Changing the day changes the
 * query, and its entries are reversed, collapsed by withoutRepeats and drawn as lines of time,
 * person and action. Action then finds the words for each entry.
 */
import { Stack, Table, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { dateInWords } from '../data/date-words.ts';
import { type AnswerOf, useAnswer } from '../data/operations.ts';
import { DateField } from '../ui/forms/date-field.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import type { PracticeDoctor } from './practice.ts';
import { personDisplayName, wordOfAction } from './words.ts';

type Entry = AnswerOf<'get-sign-in-log'>[0];

/** Who did what in a doctor's account on a day, the latest first. */
export function SignInLogModal({ doctor, onClose }: { doctor: PracticeDoctor; onClose(): void }) {
  const { t } = useTranslation();
  const [date, setDate] = useState(localDay());
  // With a stale time of 0 an earlier answer counts as outdated at once, so opening the log again
  // asks for the entries anew.
  const log = useAnswer('get-sign-in-log', { doctor: doctor.code, date }, { staleTime: 0 });
  const timeOf = ({ timestamp }: Entry) => dateInWords(new Date(timestamp), { timeStyle: 'short' });
  return (
    <Dialog
      onClose={onClose}
      isChanged={false}
      closeOnClickOutside
      size="form"
      title={`${t('userManagement.logsTitle', 'Journal')} · ${doctor.shortName}`}
    >
      <Stack mih="20rem">
        <DateField
          means="last"
          data-autofocus
          w="10rem"
          label={t('userManagement.logsDateLabel', 'Jour')}
          value={date}
          onChange={(day) => day && setDate(day)}
        />
        <Answered by={log} empty={<Empty>{t('userManagement.logsEmpty', 'Rien ce jour-là.')}</Empty>}>
          {(entries) => (
            <Table>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th w="4rem">{t('userManagement.logsColTime', 'Heure')}</Table.Th>
                  <Table.Th w="12rem">{t('userManagement.person', 'Personne')}</Table.Th>
                  <Table.Th>{t('userManagement.logsColAction', 'Action')}</Table.Th>
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {withoutRepeats(entries.toReversed(), timeOf).map(({ entry, time, times }, index) => (
                  <Table.Tr key={index}>
                    <Table.Td>{time}</Table.Td>
                    <Table.Td>
                      {entry.userId === null
                        ? t('userManagement.logsUnknownUser', 'Inconnu')
                        : personDisplayName(t, { name: entry.userName, number: entry.userId })}
                    </Table.Td>
                    <Table.Td>
                      <Action entry={entry} times={times} />
                    </Table.Td>
                  </Table.Tr>
                ))}
              </Table.Tbody>
            </Table>
          )}
        </Answered>
      </Stack>
    </Dialog>
  );
}

/**
 * Falls back to the raw action name where wordOfAction has no wording. The details are printed as
 * small text except in the 'users' category, and the tooltip repeats them one per line under the
 * action name.
 */
function Action({ entry, times }: { entry: Entry; times: number }) {
  const { t } = useTranslation();
  const { category, action } = entry;
  const details = entry.details ?? {};
  const word = wordOfAction(entry);
  // Entries about a person carry the name or number in their details. The defaults keep both null
  // for entries without them.
  const { person = null, number = null } = details as { person?: string | null; number?: number | null };
  const facts = Object.entries(details).map(([name, value]) => `${name} ${JSON.stringify(value)}`);
  return (
    <>
      {word ? t(word.key, word.french, { p: personDisplayName(t, { name: person, number }) }) : action}
      {times > 1 && ` (${times})`}
      {category !== 'users' && facts.length > 0 && (
        <Text size="xs" c="dimmed" truncate maw="20rem" title={[action, ...facts].join('\n')}>
          {facts.join(', ')}
        </Text>
      )}
    </>
  );
}

/** Collapses repeats: ten parallel requests with an old password are one refusal to the reader. */
function withoutRepeats(entries: readonly Entry[], timeOf: (entry: Entry) => string) {
  // Compares each entry only with the line before it, so the order matters and a different action
  // in between starts a new line. Ten equal refusals of one user at 09:14 become one line with
  // times 10, while an eleventh at 09:15 gets its own, because the displayed time is compared. The
  // line keeps the first entry it met, which is the latest one here.
  const lines: { entry: Entry; time: string; times: number }[] = [];
  for (const entry of entries) {
    const last = lines.at(-1);
    const time = timeOf(entry);
    const isRepeat =
      last?.time === time && last.entry.action === entry.action && last.entry.userId === entry.userId;
    // Changes to users are never merged: two of them in the same minute may concern different
    // people, which the comparison does not look at.
    if (isRepeat && entry.category !== 'users') last.times++;
    else lines.push({ entry, time, times: 1 });
  }
  return lines;
}

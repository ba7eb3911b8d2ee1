import { Modal, Stack, Table, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { type AnswerOf, useAnswer } from '../ui/data.ts';
import { DateField } from '../ui/date-field.tsx';
import { Answered, Empty } from '../ui/states.tsx';
import { type PracticeDoctor, usePracticeDoctor } from './practice.ts';
import { actionWords, personDisplayName } from './words.ts';

type Entry = AnswerOf<'get-sign-in-log'>[0];

/** Who did what in a doctor's account on a day, the latest first. */
export function SignInLogModal({ doctor, onClose }: { doctor: PracticeDoctor; onClose(): void }) {
  const { t, i18n } = useTranslation();
  const [date, setDate] = useState(localDay());
  const log = useAnswer('get-sign-in-log', { doctor: doctor.code, date }, { doctor: usePracticeDoctor() });
  const time = new Intl.DateTimeFormat(i18n.language, { timeStyle: 'short' });
  return (
    <Modal
      opened
      onClose={onClose}
      size="lg"
      title={`${t('userManagement.logsTitle', 'Journal')} · ${doctor.shortName}`}
    >
      <Stack mih="20rem">
        <DateField
          data-autofocus
          w="10rem"
          past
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
                {entries.map((entry, index) => (
                  <Table.Tr key={index}>
                    <Table.Td>{time.format(new Date(entry.timestamp))}</Table.Td>
                    <Table.Td>
                      {entry.userId === null
                        ? t('userManagement.logsUnknownUser', 'Inconnu')
                        : personDisplayName(t, { name: entry.userName, number: entry.userId })}
                    </Table.Td>
                    <Table.Td>
                      <Action entry={entry} />
                    </Table.Td>
                  </Table.Tr>
                ))}
              </Table.Tbody>
            </Table>
          )}
        </Answered>
      </Stack>
    </Modal>
  );
}

function Action({ entry: { category, action, details } }: { entry: Entry }) {
  const { t } = useTranslation();
  const word = category === 'users' ? actionWords[action] : undefined;
  if (word) {
    const { person, number } = (details ?? {}) as { person?: string | null; number?: number };
    return t(word.key, word.french, {
      p: personDisplayName(t, { name: person ?? null, number: number ?? null }),
    });
  }
  return (
    <>
      {action}
      {details && (
        <Text size="xs" c="dimmed" lineClamp={2} style={{ overflowWrap: 'anywhere' }}>
          {JSON.stringify(details)}
        </Text>
      )}
    </>
  );
}

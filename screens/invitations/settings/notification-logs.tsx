/*
 * Shows the messages sent through one channel as a table, a page at a time. The page number kept
 * here sets the offset of the query; the answer brings the rows and the overall total, and the
 * total decides between the empty notice, the table alone and the table with a pager. A second
 * state holds the text of one message for the dialog, so opening it needs no further query.
 */
import { ActionIcon, Badge, Group, Pagination, Table, Text, Tooltip } from '@mantine/core';
import { IconMessage2 } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NotificationChannel } from '#shared/invitations/notifications.ts';
import { dateInWords } from '../../data/date-words.ts';
import { useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { reminderTypes } from './notification-texts.ts';
import classes from './settings.module.css';

/**
 * Serves as the limit, the step of the offset and the divisor for the pager, which must agree or
 * rows would be skipped or repeated. A total of 45 gives Math.ceil(45 / 20) = 3 pages; 20 or fewer
 * give no pager.
 */
const PAGE = 20;

export function NotificationLogsTable({ channel }: { channel: NotificationChannel }) {
  const { t } = useTranslation();
  // Counts from 1 as the pager does, so page 1 asks for offset 0 and page 3 for offset 40.
  const [page, setPage] = useState(1);
  // Holds the message text itself, not the id of its row. Null means closed; an empty text can't
  // get here, because such a row has a dash instead of the button.
  const [shown, setShown] = useState<string | null>(null);
  // The previous rows and total stand in while another page loads. Without them there would be no
  // data in between, and the pager is drawn from that data.
  const answer = useAnswer(
    'get-notification-logs',
    { channel, limit: PAGE, offset: (page - 1) * PAGE },
    { placeholderData: keepPreviousData },
  );
  const typeOf = (type: string) => {
    // Only the table's own keys count. A plain lookup of a type such as 'constructor' would find
    // what every object inherits and take it for a text.
    const known = Object.hasOwn(reminderTypes, type) && reminderTypes[type];
    // '1d' gives « 1 jour avant » in French, while a type without an entry appears just as it was
    // received.
    return known ? t(known.key, known.french) : type;
  };
  // Any status other than 'sent' is shown in red as failed. Number serves only to test the price:
  // null, an empty price, zero or something that isn't a number gives a dash, while '0.0075' is
  // printed unchanged as $0.0075.
  return (
    <Answered by={answer}>
      {({ logs, total }) =>
        total === 0 ? (
          <Empty>{t('notificationSettings.noLogs', 'Rien n’a encore été envoyé.')}</Empty>
        ) : (
          <>
            <Text c="dimmed">{t('notificationSettings.totalLogs', 'Total : {{total}}', { total })}</Text>
            <Table striped layout="fixed" className={classes.table}>
              <Table.Thead>
                <Table.Tr>
                  <Table.Th w="8.75rem">{t('notificationSettings.date', 'Date')}</Table.Th>
                  <Table.Th>{t('notificationSettings.patient', 'Patient')}</Table.Th>
                  <Table.Th>{t('notificationSettings.recipient', 'Destinataire')}</Table.Th>
                  <Table.Th w="9.5rem">{t('notificationSettings.reminderType', 'Type')}</Table.Th>
                  <Table.Th w="5.5rem">{t('notificationSettings.status', 'Statut')}</Table.Th>
                  <Table.Th w="4.5rem" ta="end">
                    {t('notificationSettings.cost', 'Coût')}
                  </Table.Th>
                  <Table.Th w="3.5rem">{t('notificationSettings.message', 'Texte')}</Table.Th>
                  <Table.Th>{t('notificationSettings.error', 'Erreur')}</Table.Th>
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {logs.map((entry) => (
                  <Table.Tr key={entry.id}>
                    <Table.Td>
                      {dateInWords(new Date(entry.sent_at), { dateStyle: 'short', timeStyle: 'short' })}
                    </Table.Td>
                    <Table.Td>{entry.patient_name || '—'}</Table.Td>
                    <Table.Td>{entry.recipient || '—'}</Table.Td>
                    <Table.Td>{typeOf(entry.reminder_type)}</Table.Td>
                    <Table.Td>
                      <Badge variant="light" color={entry.status === 'sent' ? 'green' : 'red'}>
                        {entry.status === 'sent'
                          ? t('inviteWave.sent', 'Envoyé')
                          : t('inviteWave.failed', 'Échec')}
                      </Badge>
                    </Table.Td>
                    <Table.Td ta="end">{Number(entry.price) ? `$${entry.price}` : '—'}</Table.Td>
                    <Table.Td>
                      {entry.message_body ? (
                        <Tooltip label={t('notificationSettings.viewMessage', 'Voir le texte')}>
                          <ActionIcon
                            size="sm"
                            variant="subtle"
                            aria-label={t('notificationSettings.viewMessage', 'Voir le texte')}
                            onClick={() => setShown(entry.message_body)}
                          >
                            <IconMessage2 size={16} />
                          </ActionIcon>
                        </Tooltip>
                      ) : (
                        '—'
                      )}
                    </Table.Td>
                    <Table.Td>
                      {entry.error_message ? (
                        <Tooltip multiline maw="30rem" label={entry.error_message}>
                          <Text c="var(--mantine-color-error)" truncate tabIndex={0}>
                            {entry.error_message}
                          </Text>
                        </Tooltip>
                      ) : (
                        '—'
                      )}
                    </Table.Td>
                  </Table.Tr>
                ))}
              </Table.Tbody>
            </Table>
            {total > PAGE && (
              <Group justify="center">
                <Pagination
                  withControls={false}
                  total={Math.ceil(total / PAGE)}
                  value={page}
                  onChange={setPage}
                />
              </Group>
            )}
            {shown && (
              <Dialog
                size="form"
                title={t('notificationSettings.sentMessage', 'Message envoyé')}
                onClose={() => setShown(null)}
              >
                <Text className={classes.message}>{shown}</Text>
              </Dialog>
            )}
          </>
        )
      }
    </Answered>
  );
}

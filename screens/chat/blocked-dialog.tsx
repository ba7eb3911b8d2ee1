/*
 * Lists the patients who are blocked from the chat and lets each one be unblocked. The list comes
 * from one query, whose loading and empty states `Answered` handles, and all rows share a single
 * action for unblocking.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';

export function BlockedPatientsDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  // `gcTime: 0` drops the answer once the dialog is gone, so reopening it doesn't start from an
  // old list.
  const blocked = useAnswer('get-blocked-chat-patients', {}, { gcTime: 0 });
  // One mutation serves every row: while it runs all the buttons are disabled, and its `variables`
  // tell which row shows the spinner.
  const block = useAction('block-chat-patient');
  // `data` is narrowed to the array because the children take the patients themselves. A patient
  // without any name part shows a dash, and `slice(0, 10)` cuts `blocked_at` down to its day.
  return (
    <Dialog size="form" title={t('chat.blockedPatients', 'Patients bloqués')} onClose={onClose}>
      <Stack>
        <Text c="dimmed">{t('chat.blockedPatientsHint', 'Ils ne peuvent pas écrire à ce médecin.')}</Text>
        <Answered
          by={{ ...blocked, data: blocked.data?.patients }}
          empty={<Empty>{t('chat.blockedPatientsEmpty', 'Aucun patient n’est bloqué.')}</Empty>}
        >
          {(patients) =>
            patients.map((patient) => (
              <Group key={patient.patient_id} justify="space-between" wrap="nowrap">
                <div>
                  <Text>
                    {joined(' ', patient.last_name, patient.maiden_name, patient.first_name) || '—'}
                  </Text>
                  <Text size="xs" c="dimmed">
                    {joined(
                      ' · ',
                      patient.birth_date && printedDay(patient.birth_date),
                      patient.blocked_at &&
                        t('chat.blockedSince', 'depuis le {{date}}', {
                          date: printedDay(patient.blocked_at.slice(0, 10)),
                        }),
                    )}
                  </Text>
                </div>
                <Button
                  variant="default"
                  disabled={block.isPending}
                  loading={block.isPending && block.variables.backendPatientId === patient.patient_id}
                  onClick={() => block.mutate({ backendPatientId: patient.patient_id, blocked: false })}
                >
                  {t('chat.unblock', 'Débloquer')}
                </Button>
              </Group>
            ))
          }
        </Answered>
      </Stack>
    </Dialog>
  );
}

import { ActionIcon, Button, Group, Paper, Stack, Text, Tooltip } from '@mantine/core';
import { IconCalendarUser } from '@tabler/icons-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { dayOf } from '#shared/agenda/grid/wall-clock.ts';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { notifyError, notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, fetchAnswer, useAction, useAnswer, WindowDoctor } from '../data/operations.ts';
import { PatientPicker } from '../patients/patient-picker.tsx';
import { confirm } from '../ui/confirm.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { Answered, Empty } from '../ui/states.tsx';

type Link = AnswerOf<'agenda-card-links'>[number];

export function AgendaLinksButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const title = t('calendarLinks.title', 'Liens avec l’agenda');
  return (
    <>
      <Tooltip label={title}>
        <ActionIcon aria-label={title} onClick={() => setOpen(true)}>
          <IconCalendarUser size={18} />
        </ActionIcon>
      </Tooltip>
      {isOpen && (
        <Dialog title={title} size="xl" onClose={() => setOpen(false)}>
          <AgendaLinks patientId={patientId} />
        </Dialog>
      )}
    </>
  );
}

/** The agenda's patients who are linked to a card. A wrong link can be removed, or moved to another card. */
function AgendaLinks({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const links = useAnswer('agenda-card-links', { patientId });
  const unlink = useAction('unlink-temp-patient', {
    done: t('calendarLinks.unlinkSuccess', 'Le lien est retiré.'),
  });
  const relink = useAction('link-temp-patient');
  const [movingId, setMovingId] = useState<number | null>(null);
  const isBusy = unlink.isPending || relink.isPending;

  async function remove({ id, displayName: name }: Link) {
    const isSure = await confirm({
      title: t('calendarLinks.unlinkConfirmTitle', 'Retirer ce lien ?'),
      message: t(
        'calendarLinks.unlinkConfirmText',
        'Les rendez-vous de {{name}} resteront dans l’agenda, sans fiche.',
        { name },
      ),
      yes: t('calendarLinks.unlink', 'Retirer le lien'),
    });
    if (isSure) unlink.mutate({ id });
  }

  async function move({ id, displayName: name }: Link, targetId: number) {
    if (targetId === patientId)
      return notifyWarning(t('calendarLinks.sameDossier', 'C’est déjà cette fiche.'));
    const card = fullName((await fetchAnswer('get-patient', { id: targetId }, doctor)) ?? {});
    const isSure = await confirm({
      title: t('calendarLinks.relinkConfirmTitle', 'Déplacer ce lien ?'),
      message: t(
        'calendarLinks.relinkConfirmText',
        'Les rendez-vous de {{name}} mèneront à la fiche de {{card}}.',
        { name, card },
      ),
      yes: t('calendarLinks.relinkConfirmButton', 'Déplacer le lien'),
    });
    if (!isSure) return;
    relink.mutate(
      { id, externalPatientId: targetId, options: { verified: true } },
      {
        onSuccess: () =>
          notifySuccess(t('calendarLinks.relinkSuccess', 'Le lien mène à la fiche de {{card}}.', { card })),
      },
    );
  }

  return (
    <Stack gap="sm">
      <Text c="dimmed">
        {t('calendarLinks.description', 'Les rendez-vous de ces patients de l’agenda mènent à cette fiche.')}
      </Text>
      <Answered
        by={links}
        empty={
          <Empty>{t('calendarLinks.empty', 'Aucun patient de l’agenda n’est lié à cette fiche.')}</Empty>
        }
      >
        {(found) =>
          found.map((link) => (
            <Paper key={link.id} withBorder p="sm">
              <Group gap="xs" wrap="nowrap" align="start">
                <Stack gap={0} flex={1}>
                  <Text fw={600}>{link.displayName}</Text>
                  <Text c="dimmed">{joined(' · ', printedDay(link.birthDate), link.phone, link.email)}</Text>
                  <Text lineClamp={3}>
                    {link.appointments.length
                      ? t('calendarLinks.appointments', 'Rendez-vous : {{dates}}', {
                          dates: link.appointments
                            .map(({ startAt }) => printedDay(dayOf(startAt)))
                            .join(', '),
                        })
                      : t('calendarLinks.noAppointments', 'Aucun rendez-vous')}
                  </Text>
                </Stack>
                <Button variant="subtle" color="red" disabled={isBusy} onClick={() => remove(link)}>
                  {t('calendarLinks.unlink', 'Retirer le lien')}
                </Button>
                <Button variant="default" disabled={isBusy} onClick={() => setMovingId(link.id)}>
                  {t('calendarLinks.relink', 'Lier à une autre fiche')}
                </Button>
              </Group>
              {movingId === link.id && (
                <PatientPicker
                  autoFocus
                  mt="sm"
                  aria-label={t('calendarLinks.relink', 'Lier à une autre fiche')}
                  value={null}
                  onChange={(id) => id && move(link, id).catch(notifyError)}
                />
              )}
            </Paper>
          ))
        }
      </Answered>
    </Stack>
  );
}

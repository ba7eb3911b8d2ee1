/*
 * Leads a doctor who has no agenda yet to one of two: the practice's own or the online one. The
 * permission is checked first, then the state of the activation decides between a comparison table
 * and the registration form. Choosing the online agenda only flips local state to show the form,
 * whereas choosing the practice's agenda sends an action at once, preceded by turning this
 * computer into a server where that is needed.
 */
import { Button, Stack, Table, Text, VisuallyHidden } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { useInstallation, usePermission } from '../../shell/context.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { DoctorRegistrationForm } from './registration-form.tsx';

/** For a doctor without an agenda: the choice between the two, if there is one, and the online agenda's form. */
export function AgendaSetup({ canChoose }: { canChoose: boolean }) {
  // The hooks stand before the early return for a missing permission, since React needs the same
  // hooks in the same order on each render.
  const { t } = useTranslation();
  const state = useAnswer('agenda-activation-state', {});
  // Records only a choice made in this table. It isn't saved, so after a remount the table comes
  // back unless the activation state leads to the form.
  const [isOnline, setIsOnline] = useState(false);
  if (!usePermission('settings.access'))
    return (
      <Empty>
        {t(
          'agendaModeChoice.notAllowed',
          'L’agenda n’est pas encore ouvert. Un administrateur du cabinet peut le faire.',
        )}
      </Empty>
    );
  // The form shows without the table when there is no choice to make, or when an activation is
  // already under way (`pending` or `documentsSigned`). `onBack` is passed only after a click in
  // the table: someone who came straight to the form has nothing to go back to.
  return (
    <Answered by={state}>
      {(state) =>
        !canChoose || isOnline || state.pending || state.documentsSigned ? (
          <DoctorRegistrationForm state={state} onBack={isOnline ? () => setIsOnline(false) : undefined} />
        ) : (
          <AgendaModeChoice onChooseOnline={() => setIsOnline(true)} />
        )
      }
    </Answered>
  );
}

/**
 * The texts are pairs of key and French default, translated only when the table renders; a
 * translation made here would be fixed when the module loads. `isOnlineOnly` dims the offline cell
 * and turns the online one green.
 */
const rows = [
  {
    id: 'stored',
    label: text('agendaModeChoice.rows.stored.label', 'Données'),
    offline: text('agendaModeChoice.rows.stored.offline', 'Sur le serveur du cabinet'),
    online: text('agendaModeChoice.rows.stored.online', 'Chez l’éditeur'),
  },
  {
    id: 'withoutInternet',
    label: text('agendaModeChoice.rows.withoutInternet.label', 'Sans Internet'),
    offline: text('agendaModeChoice.rows.withoutInternet.offline', 'Tout fonctionne'),
    online: text('agendaModeChoice.rows.withoutInternet.online', 'Une copie, à consulter'),
  },
  {
    id: 'appBooking',
    label: text('agendaModeChoice.rows.appBooking.label', 'Rendez-vous pris par les patients'),
    offline: text('agendaModeChoice.rows.appBooking.offline', 'Non'),
    online: text('agendaModeChoice.rows.appBooking.online', 'Dans leur application'),
    isOnlineOnly: true,
  },
  {
    id: 'reminders',
    label: text('agendaModeChoice.rows.reminders.label', 'Rappels avant le rendez-vous'),
    offline: text('agendaModeChoice.rows.reminders.offline', 'Non'),
    online: text('agendaModeChoice.rows.reminders.online', 'Envoyés aux patients'),
    isOnlineOnly: true,
  },
];

/**
 * The two buttons differ in weight: the online one calls back to the parent and sends nothing, the
 * offline one changes the installation.
 */
function AgendaModeChoice({ onChooseOnline }: { onChooseOnline(): void }) {
  const { t } = useTranslation();
  const { isClient, isServer } = useInstallation();
  const choose = useAction('choose-offline-agenda');
  // The choice is sent only once the computer has become a server. If that first step fails,
  // `onSuccess` doesn't run and no agenda is chosen, so the user can click again.
  const enable = useAction('set-is-server', { onSuccess: () => choose.mutate({}) });
  // True only for a computer that is neither client nor server. A client or a server skips the
  // first action and sends the choice directly; the button's label follows the same distinction.
  const needsServer = !isClient && !isServer;
  // Covers both actions of the chain, so that the offline button keeps loading and the online one
  // stays disabled through either of them.
  const isBusy = choose.isPending || enable.isPending;
  return (
    <Stack maw="46rem" mx="auto" py="lg" w="100%">
      <div>
        <Text component="h2" fz="lg" fw={600}>
          {t('agendaModeChoice.title', 'Quel agenda voulez-vous ?')}
        </Text>
        <Text c="dimmed">
          {t('agendaModeChoice.subtitle', 'Les deux se partagent entre tous les postes du cabinet.')}
        </Text>
      </div>
      <Table verticalSpacing="sm" layout="fixed">
        <Table.Thead>
          <Table.Tr>
            <Table.Th>
              <VisuallyHidden>{t('agendaModeChoice.criterion', 'Critère')}</VisuallyHidden>
            </Table.Th>
            <Table.Th>{t('agendaModeChoice.offline', 'Agenda du cabinet')}</Table.Th>
            <Table.Th>{t('agendaModeChoice.online', 'Agenda en ligne')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {rows.map(({ id, label, offline, online, isOnlineOnly }) => (
            <Table.Tr key={id}>
              <Table.Th fw={400}>{t(label.key, label.french)}</Table.Th>
              <Table.Td c={isOnlineOnly ? 'dimmed' : undefined}>{t(offline.key, offline.french)}</Table.Td>
              <Table.Td c={isOnlineOnly ? 'var(--mantine-color-green-light-color)' : undefined}>
                {t(online.key, online.french)}
              </Table.Td>
            </Table.Tr>
          ))}
          <Table.Tr style={{ verticalAlign: 'top' }}>
            <Table.Td />
            <Table.Td>
              <Stack gap="xs" align="start">
                <Button
                  variant="default"
                  data-testid={needsServer ? 'offline-agenda-enable-server' : undefined}
                  loading={isBusy}
                  onClick={() => (needsServer ? enable.mutate({ value: true }) : choose.mutate({}))}
                >
                  {needsServer
                    ? t('systemPage.keepAgendaHere', 'Tenir l’agenda sur cet ordinateur')
                    : t('agendaModeChoice.chooseOffline', 'Choisir l’agenda du cabinet')}
                </Button>
                <Text c="dimmed" size="sm">
                  {t('agendaModeChoice.onlineLater', 'Vous pourrez le passer en ligne plus tard.')}
                </Text>
              </Stack>
            </Table.Td>
            <Table.Td>
              <Button variant="default" disabled={isBusy} onClick={onChooseOnline}>
                {t('agendaModeChoice.chooseOnline', 'Choisir l’agenda en ligne')}
              </Button>
            </Table.Td>
          </Table.Tr>
        </Table.Tbody>
      </Table>
    </Stack>
  );
}

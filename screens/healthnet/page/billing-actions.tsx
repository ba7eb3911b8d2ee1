/*
 * Offers the two manual steps of the exchange: fetching answers and sending the month's billing
 * file. The config and today's date give the month that is named in the texts, and the alerts
 * decide whether sending is possible and whether a warning about unbilled sessions appears.
 * Sending goes through a confirmation first, while fetching starts at once.
 */
import { Alert, Button, Group } from '@mantine/core';
import { IconRefresh, IconSend } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { billingPeriod } from '#shared/healthnet/billing-month.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { useToday } from '../../ui/today.ts';
import { exchangeProblemText } from '../connection/exchange-problems.ts';
import { monthName } from '../names.ts';
import { SampleNotice } from '../sample-notice.tsx';

/** Sends the month's billing file, and fetches what the CNS has answered. */
export function BillingActions() {
  const { t } = useTranslation();
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  const alerts = useAnswer('get-healthnet-alerts', {}).data;
  // Sending has a fixed message, as the file may leave later than the click.
  const send = useAction('send-healthnet-billing', {
    done: t('healthNet.files.leaving', 'Le décompte est parti, ou partira dès que la CNS répond.'),
  });
  // A request that succeeds can still carry an error from the exchange itself, so the answer is
  // looked at before success is announced.
  const exchange = useAction('run-healthnet-exchange', {
    onSuccess({ error, sent, received }) {
      // Returns here so that the counts aren't announced along with a warning.
      if (error) return void notifyWarning(exchangeProblemText(error));
      notifySuccess(
        t('healthNet.files.exchanged', 'Échange terminé : {{sent}} envoyés, {{received}} reçus.', {
          sent,
          received,
        }),
      );
    },
  });
  // Without the config there is no month to name, and without the alerts no way to tell if the
  // send button should be enabled, so nothing is drawn until both are there.
  if (!config || !alerts) return null;
  const month = monthName(billingPeriod(today, config));
  // Nothing is sent unless the question is answered with yes; the dialog names the month so that
  // the user can check it.
  const askToSend = async () => {
    const title = t('healthNet.files.sendTitle', 'Envoyer le décompte de {{month}} à la CNS ?', { month });
    const yes = t('healthNet.ordonnance.send', 'Envoyer à la CNS');
    if (await confirm({ title, message: <SampleNotice />, yes, isHarmless: true })) send.mutate({});
  };
  return (
    <>
      <MainAction>
        <Group gap="sm" wrap="nowrap">
          <Button
            variant="default"
            leftSection={<IconRefresh size={16} />}
            loading={exchange.isPending}
            onClick={() => exchange.mutate({})}
          >
            {t('healthNet.files.exchange', 'Récupérer les réponses')}
          </Button>
          <Button
            leftSection={<IconSend size={16} />}
            disabled={!alerts.sendAlert}
            loading={send.isPending}
            onClick={askToSend}
          >
            {t('healthNet.files.send', 'Envoyer le décompte')}
          </Button>
        </Group>
      </MainAction>
      {alerts.billAlert && (
        <Alert color="yellow" mb="sm" flex="none">
          {t(
            'healthNet.files.billFirst',
            'Des séances de {{month}} n’ont pas encore de mémoire : facturez-les pour les joindre au décompte.',
            { month },
          )}
        </Alert>
      )}
    </>
  );
}

import { Alert, Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { lacksAccount } from '#shared/documents/invoice-texts.ts';
import { usePermission } from '../../shell/context.ts';

/** Warns when the previewed pages ask for a transfer to no account, and leads to the field that prints. */
export function MissingAccount({ html }: { html: string | undefined }) {
  const { t } = useTranslation();
  const mayEnter = usePermission('settings.access');
  if (!html || !lacksAccount(html)) return null;
  return (
    <Alert color="orange" role="alert" title={t('missingAccount.title', 'Il manque votre compte bancaire')}>
      <Text>{t('missingAccount.text', 'Le mémoire demande un virement sans dire sur quel compte.')}</Text>
      {mayEnter ? (
        <Anchor component={Link} to="/misc/bank-accounts" state={{ focus: 'printedAccount' }}>
          {t('missingAccount.enter', 'Saisir le compte à imprimer')}
        </Anchor>
      ) : (
        <Text>{t('missingAccount.ask', 'Un administrateur peut le saisir dans « Comptes bancaires ».')}</Text>
      )}
    </Alert>
  );
}

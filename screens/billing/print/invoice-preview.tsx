import { Alert, Anchor, Stack, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { lacksAccount } from '#shared/documents/invoice-texts.ts';
import { usePermission } from '../../shell/context.ts';
import { SheetPreview } from '../../ui/print/sheet-preview.tsx';

/** Previews invoices. A missing bank account is said above them, where the late notice moves no button. */
export function InvoicePreview({ html }: { html: string | undefined }) {
  return (
    <Stack gap="md" mih={0}>
      {html && lacksAccount(html) && <MissingAccount />}
      <SheetPreview html={html} />
    </Stack>
  );
}

/** Warns that the pages ask for a transfer to no account, and leads to where it is missing. */
export function MissingAccount({ mend }: { mend?: ReactNode }) {
  const { t } = useTranslation();
  const mayEnter = usePermission('settings.access');
  return (
    <Alert color="orange" role="alert" title={t('missingAccount.title', 'Il manque votre compte bancaire')}>
      <Text>{t('missingAccount.text', 'Le mémoire demande un virement sans dire sur quel compte.')}</Text>
      {mend ??
        (mayEnter ? (
          <Anchor component={Link} to="/misc/bank-accounts" state={{ focus: 'printedAccount' }}>
            {t('missingAccount.enter', 'Saisir le compte à imprimer')}
          </Anchor>
        ) : (
          <Text>
            {t('missingAccount.ask', 'Un administrateur peut le saisir dans « Comptes bancaires ».')}
          </Text>
        ))}
    </Alert>
  );
}

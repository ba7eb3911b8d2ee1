/*
 * Tells the user what is known of an invoice whose saving was left in doubt. It holds no state:
 * the values and both handlers come from useClassicWrite. The order of the tests decides what
 * shows: a write under way hides the notice, then an invoice that was found, then the doubt
 * itself.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { useClassicWrite } from './classic-write.ts';

type Writing = Pick<
  ReturnType<typeof useClassicWrite>,
  'isWriting' | 'isUnconfirmed' | 'written' | 'takeWritten' | 'startAnew'
>;

/** Says whether the invoice is there already: after an answer that never came, or when the user has come back. */
export function WriteNotice({ isWriting, isUnconfirmed, written, takeWritten, startAnew }: Writing) {
  const { t } = useTranslation();
  if (isWriting) return null;
  // Tested before `isUnconfirmed`, so a found invoice takes the place of the red alert even if the
  // write is still unconfirmed.
  if (written.data) {
    return (
      <Alert color="yellow" role="alert">
        <Text fw={600}>{t('invoiceClassicStep2.isWritten', 'Cette facture est déjà enregistrée.')}</Text>
        <Text>
          {t(
            'invoiceClassicStep2.corrects',
            'Si vous choisissez un paiement, ses actes et son paiement seront corrigés.',
          )}
        </Text>
        <Group gap="sm" mt="sm">
          <Button variant="default" onClick={takeWritten}>
            {t('invoiceClassicStep2.printWritten', 'L’imprimer telle quelle')}
          </Button>
          <Button variant="subtle" onClick={startAnew}>
            {t('invoiceClassicStep2.another', 'C’est une autre facture')}
          </Button>
        </Group>
      </Alert>
    );
  }
  if (!isUnconfirmed) return null;
  // "Rien n'est enregistré" is said only once the lookup has succeeded without finding an invoice
  // and isn't fetching again. During a refetch or after a failed lookup the text leaves the matter
  // open.
  return (
    <Alert color="red" role="alert">
      <Text fw={600}>
        {t('invoiceClassicStep2.writeNotConfirmed', 'Il n’est pas sûr que la facture soit enregistrée.')}
      </Text>
      <Text>
        {written.isSuccess && !written.isFetching
          ? t('invoiceClassicStep2.notWritten', 'Rien n’est enregistré. Choisissez à nouveau le paiement.')
          : t(
              'invoiceClassicStep2.writtenOnce',
              'Choisissez à nouveau le paiement : la facture ne sera enregistrée qu’une fois.',
            )}
      </Text>
    </Alert>
  );
}

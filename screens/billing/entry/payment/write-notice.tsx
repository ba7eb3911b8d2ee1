/*
 * Turns the state of a classic write into at most one alert above the user's next choice.
 * WriteNotice picks the case: nothing while writing, a yellow alert for an invoice or acts that
 * were settled already, or a red one when the answer is in doubt. The yellow alert hands the
 * decision back through the callbacks of the same write state, and neither component keeps state
 * of its own.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { useClassicWrite } from './classic-write.ts';
import { InvoiceLine } from './invoice-line.tsx';

/**
 * Taken from the hook's return value, because the payment step spreads that whole value into
 * WriteNotice.
 */
type Writing = ReturnType<typeof useClassicWrite>;

/** Warns that the invoice exists already: after a lost answer, or when the user has come back. */
export function WriteNotice(writing: Writing) {
  const { isWriting, isUnconfirmed, written, invoiceId, elsewhere } = writing;
  const { t } = useTranslation();
  // Comes first, so an earlier warning is hidden during a new attempt and returns afterwards if
  // its state still holds.
  if (isWriting) return null;
  // Comes before the test for doubt: a known invoice says more than an unconfirmed one.
  // `elsewhere` can also be set without an invoice id, when the acts are gone rather than billed.
  if (invoiceId || elsewhere) return <Written {...writing} />;
  if (!isUnconfirmed) return null;
  // The second sentence says that nothing is stored only when the `written` query has succeeded
  // and isn't fetching. While it runs, or after it failed, the text merely promises that choosing
  // again stores the invoice once.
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

/**
 * `elsewhere` and `invoiceId` together choose the text and the buttons. For example, a source
 * starting with "healthnetSession" without an invoice id says that the session is gone, shows no
 * invoice line and no print button, and the last button reads "Facturer quand même".
 */
function Written({ invoiceId, isUndecided, elsewhere, takeWritten, correct, startAnew }: Writing) {
  const { t } = useTranslation();
  // The notice takes the focus, so that a habitual Enter decides nothing.
  const notice = useRef<HTMLDivElement>(null);
  // Works together with the payment step, which disables its payment buttons and doesn't focus
  // them while `isUndecided` holds. Once that ends, its own effect moves the focus to them.
  useEffect(() => {
    if (isUndecided) notice.current?.focus();
  }, [isUndecided]);
  // A div takes focus from a script only with a tabIndex, and -1 keeps it out of the Tab order.
  return (
    <Alert ref={notice} tabIndex={-1} data-autofocus color="yellow" role="alert">
      <Text fw={600}>
        {!elsewhere
          ? t('invoiceClassicStep2.isWritten', 'Une facture est déjà enregistrée.')
          : invoiceId
            ? elsewhere.source?.startsWith('estimate')
              ? t(
                  'invoiceClassicStep2.estimateBilled',
                  'Ce devis vient d’être facturé dans une autre fenêtre.',
                )
              : t(
                  'invoiceClassicStep2.visitBilled',
                  'Ce patient a été facturé entre-temps, dans une autre fenêtre ou à un autre poste.',
                )
            : elsewhere.source?.startsWith('healthnetSession')
              ? t(
                  'invoiceClassicStep2.sessionGone',
                  'Cette séance n’est plus à facturer au patient : un autre poste l’a facturée à la CNS ou supprimée.',
                )
              : t(
                  'invoiceClassicStep2.deletedElsewhere',
                  'La préfacture ou le devis de ces actes n’existe plus : un autre poste l’a supprimé.',
                )}
      </Text>
      {invoiceId && <InvoiceLine invoiceId={invoiceId} />}
      {!isUndecided && (
        <Text>
          {t(
            'invoiceClassicStep2.corrects',
            'Si vous choisissez un paiement, ses actes et son paiement seront corrigés.',
          )}
        </Text>
      )}
      <Group gap="sm" mt="sm" justify="center">
        {invoiceId && (
          <Button variant="default" onClick={takeWritten}>
            {t('invoiceClassicStep2.printWritten', 'L’imprimer telle quelle')}
          </Button>
        )}
        {isUndecided && !elsewhere && (
          <Button variant="default" onClick={correct}>
            {t('invoiceClassicStep2.correct', 'La corriger')}
          </Button>
        )}
        <Button variant="default" onClick={startAnew}>
          {invoiceId
            ? t('invoiceClassicStep2.another', 'C’est une autre facture')
            : t('invoiceClassicStep2.billAnyway', 'Facturer quand même')}
        </Button>
      </Group>
    </Alert>
  );
}

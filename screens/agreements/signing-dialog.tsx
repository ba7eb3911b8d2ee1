/*
 * Leads one document from address check to signature. `useSigning` carries the requests and their
 * state, `useReading` measures the reading, and this component joins them. Verification comes
 * first: it replaces the text with the rendered one and enables the boxes. Signing then needs a
 * verified address, a document read far enough and the required confirmations. The callbacks let
 * each caller decide what postponing and acceptance lead to.
 */
import { Alert, Badge, Button, Group, Progress, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  areAllConfirmed,
  type Checked,
  checkboxesOf,
  isAgendaAgreement,
  MIN_SCROLL_PERCENTAGE,
} from '#shared/agreements/agreements.ts';
import { WindowDoctor } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { AddressStep } from './address-step.tsx';
import classes from './reader.module.css';
import { AgreementReader, ConfirmationBoxes, useReading } from './reader.tsx';
import { type Agreement, useSigning } from './use-signing.ts';

interface Props {
  /**
   * Supplies the text shown before verification, as well as the version, the type and the
   * configuration of the checkboxes.
   */
  agreement: Agreement;
  title: string;
  /** The documents left to sign, this one included. */
  remaining?: number;
  /** The default is the window's doctor. */
  doctor?: string;
  /**
   * A button of the caller's choosing, such as postponing or cancelling. Without it the button is
   * left out, and while the signature is being sent it is disabled.
   */
  secondary?: { label: string; onClick(): void };
  /** Offered once a code was sent or a step has failed, so that nobody is ever locked out of work. */
  onLater?(): void;
  onAccepted(): void;
}

/** Shows a pending document and leads through its signature. Give it the document's id as its key. */
export function AgreementSigningDialog({
  agreement,
  title,
  remaining = 1,
  doctor,
  secondary,
  onLater,
  onAccepted,
}: Props) {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { doctors } = installation;
  // `use` may be called conditionally, unlike `useContext`, so the context is read only when no
  // doctor was passed.
  const signatory = doctor ?? use(WindowDoctor);
  // Looked up for the signatory rather than the window's doctor, as the two can differ. It decides
  // whether the code form reveals the demo code.
  const isDemo = doctors.some((each) => each.codePrestataire === signatory && each.isDemo);
  // `onAccepted` goes to the hook and isn't called in this component.
  const signing = useSigning(agreement, signatory, onAccepted);
  const reading = useReading();
  const { verified, failure, hasFailed } = signing;
  // Ticks belong to one verification: they were given for its exact text.
  const [ticks, setTicks] = useState<{ of: unknown; checked: Checked }>();
  // Compared by identity. A new verification object makes the old ticks count as none without an
  // effect to reset them. Before the first tick `ticks` is undefined, which also gives an empty
  // set.
  const checked = ticks?.of === verified ? ticks.checked : {};
  const checkboxes = checkboxesOf(agreement.document_config);
  // Chooses the wording about where the signer's identity comes from. It also fixes the address
  // field, but only on an installation that doesn't hold the data.
  const isOfRegister = isAgendaAgreement(agreement.type);
  // While this is true the signing button shows its loader and both ways out are disabled, so the
  // dialog isn't left in the middle of a signature.
  const isSigning = signing.running === 'sign';

  // Names the next obstacle in order: the code first, then the reading. Someone who has scrolled
  // to the end without verifying is still told to verify. The same text labels the progress bar
  // for screen readers.
  function readingHint() {
    if (!verified)
      return t(
        'agreements.verifyFirst',
        'Vérifiez le code envoyé à votre adresse professionnelle pour ouvrir la signature',
      );
    if (reading.isRead) return t('agreements.read', 'Document parcouru en entier');
    // Counts down to the required minimum, not to 100. If the minimum were 90 and 40% had been
    // read, it would say 50. The result stays above zero because this is reached only below the
    // minimum.
    return t(
      'agreements.scroll',
      'Faites défiler le document jusqu’à la fin pour pouvoir le signer ({{left}}% restants)',
      { left: MIN_SCROLL_PERCENTAGE - reading.percentage },
    );
  }

  // The reader switches to `renderedText` once verified and takes the focus, so that the signer
  // starts on the exact text to be signed. The red alert leaves out failures of the 'verify' step,
  // which the code field already shows. The signing button sends the reading evidence together
  // with the ticks, collected at the moment of the click.
  return (
    <Dialog
      centered
      isChanged={false}
      size="wide"
      zIndex={300}
      classNames={{ content: classes.dialog, body: classes.body }}
      title={
        <Group gap="sm" component="span">
          {title}
          <Badge component="span" variant="light">
            {t('agreements.version', 'Version {{version}}', { version: agreement.version })}
          </Badge>
          {remaining > 1 && (
            <Text span c="dimmed" size="sm">
              {t('agreements.remaining', '1 document sur {{remaining}} restant à signer', { remaining })}
            </Text>
          )}
        </Group>
      }
    >
      {verified && (
        <Alert color="green" p="xs" flex="none">
          {isOfRegister
            ? t(
                'agreements.renderedRegister',
                'Voici le document à signer : votre identité professionnelle y a été reprise du registre de l’éditeur. Si elle y est inexacte, contactez l’éditeur avant de signer.',
              )
            : t(
                'agreements.rendered',
                'Voici le document à signer, tel que le serveur l’archivera. Votre nom et votre code médecin y sont repris de votre fiche.',
              )}
        </Alert>
      )}
      <AgreementReader
        html={verified?.renderedText ?? agreement.text}
        onProgress={reading.onProgress}
        takesFocus={verified !== null}
      />
      <div>
        <Group justify="space-between" c="dimmed" fz="sm" mb={4} wrap="nowrap">
          <span>{readingHint()}</span>
          <span>{reading.percentage}%</span>
        </Group>
        <Progress
          size="sm"
          value={reading.percentage}
          color={reading.isRead ? 'green' : undefined}
          aria-label={readingHint()}
        />
      </div>
      <div className={classes.steps}>
        <AddressStep signing={signing} isFixed={isOfRegister && !holdsData(installation)} isDemo={isDemo} />
        <ConfirmationBoxes
          checkboxes={checkboxes}
          checked={checked}
          onChange={(checked) => setTicks({ of: verified, checked })}
          isRead={reading.isRead}
          disabled={!verified}
        />
        <Text c="dimmed" size="xs">
          {isOfRegister
            ? t(
                'agreements.basisRegister',
                'La validation est liée au profil professionnel et à l’adresse confirmée par code. Le serveur archive le texte exact, ses empreintes SHA-256 et l’heure de réception dans une quittance.',
              )
            : t(
                'agreements.basis',
                'La validation est liée au nom et au code médecin de votre fiche et à l’adresse confirmée par code. Le serveur archive le texte exact, ses empreintes SHA-256 et l’heure de réception dans une quittance.',
              )}
        </Text>
      </div>
      {failure && failure.step !== 'verify' && (
        <Alert color="red" p="xs" flex="none" role="alert">
          {failure.message}{' '}
          {onLater &&
            t(
              'agreements.workOn',
              'Vous pouvez continuer à travailler : le document vous sera reproposé au prochain démarrage.',
            )}
        </Alert>
      )}
      <Group justify="end" gap="xs">
        {secondary && (
          <Button variant="default" disabled={isSigning} onClick={secondary.onClick}>
            {secondary.label}
          </Button>
        )}
        {onLater && (hasFailed || signing.isSent) && (
          <Button variant="default" disabled={isSigning} onClick={onLater}>
            {t('agreements.later', 'Plus tard')}
          </Button>
        )}
        <Button
          loading={isSigning}
          disabled={!verified || !reading.isRead || !areAllConfirmed(checkboxes, checked)}
          onClick={() => signing.sign({ ...reading.evidence(), confirmations: checked })}
        >
          {remaining > 1
            ? t('agreements.signAndNext', 'Signer et ouvrir le document suivant')
            : t('agreements.sign', 'Signer')}
        </Button>
      </Group>
    </Dialog>
  );
}

/*
 * Holds the messages of the direct payment steps: why nothing was paid, what the CNS objects to,
 * and that an answer is awaited. A failure arrives either as a plain `CnsFailure` or wrapped in
 * the detail of a `Refusal`; both are reduced to one failure, whose kind selects the words in a
 * table. Errors without such a failure fall back to the general error text. The simulation's
 * notice builds on the same alert and adds the buttons that fit the error.
 */
import { Alert, Button, Group, Loader, Stack, Text } from '@mantine/core';
import { type ReactNode, use, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { CnsAnomaly } from '#shared/billing/direct-payment.ts';
import type { CnsFailure, CnsFailureKind } from '#shared/cns/failure.ts';
import { Refusal } from '../../data/bridge.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { EHealthIdForm } from '../../doctors/health-id-form.tsx';
import { useImpatientEnter } from '../../ui/pages/impatient-enter.ts';

/** What happened, and what to do about it. */
const failureTexts: Record<CnsFailureKind, Words> = {
  'certificate-expired': text(
    'cnsFailure.certificateExpired',
    'Le certificat du médecin a expiré. Installez son nouveau certificat dans les réglages.',
  ),
  'code-not-activated': text(
    'invoicePIDStep2.codeNotActive',
    'Le code prestataire {{code}} n’est pas activé pour le paiement direct. Demandez son activation à la CNS.',
  ),
  unavailable: text(
    'cnsFailure.unavailable',
    'Le service de la CNS ne répond pas. Réessayez dans un moment, ou faites une facture classique.',
  ),
  'code-refused': text(
    'cnsFailure.codeRefused',
    'La CNS refuse le code prestataire {{code}}. Vérifiez auprès d’elle qu’il va avec ce certificat.',
  ),
  'invoice-refused': text(
    'cnsFailure.invoiceRefused',
    'La CNS refuse ce mémoire. Vérifiez le matricule et les actes, ou faites une facture classique.',
  ),
  'esante-refused': text(
    'cnsFailure.esanteRefused',
    'eSanté refuse la connexion. Vérifiez l’identifiant eSanté et le certificat du médecin.',
  ),
  unknown: text(
    'cnsFailure.unknown',
    'L’échange avec la CNS n’a pas abouti. Réessayez ; si cela se répète, envoyez un rapport d’erreur.',
  ),
};

/** A failure after which no money has moved. */
export function NotPaid({ reason, children }: { reason: CnsFailure | Error | null; children: ReactNode }) {
  const { t } = useTranslation();
  const code = use(WindowDoctor);
  // A null `reason` stays null: the alert then shows its title and children only, as the finalize
  // step does for anomalies.
  const failure = reason instanceof Error ? failureOf(reason) : reason;
  const words = failure && failureTexts[failure.kind];
  // These name an earlier payment: "nothing was paid" would invite another one.
  const isRepeat =
    reason instanceof Refusal &&
    ['direct_payment_made', 'direct_payment_open', 'source_gone', 'visit_billed'].includes(reason.code);
  // For a repeat the title is false, so the alert shows none, and its colour turns from red to
  // yellow.
  return (
    <Alert
      color={isRepeat ? 'yellow' : 'red'}
      role="alert"
      title={!isRepeat && t('invoicePIDStep2.errorTitle', 'Rien n’a été payé')}
    >
      <Stack gap="sm">
        {reason && <Text>{words ? t(words.key, words.french, { code }) : errorText(reason)}</Text>}
        <FailureDetail failure={failure} />
        <Group gap="sm">{children}</Group>
      </Stack>
    </Alert>
  );
}

/**
 * The cast isn't checked at run time. A refusal without `pidFailure` gives undefined and another
 * error gives null; callers treat both as no failure.
 */
const failureOf = (error: Error) =>
  error instanceof Refusal ? (error.detail.pidFailure as CnsFailure | undefined) : null;

/**
 * Renders nothing without a detail, so callers can pass any failure unchecked. The detail may hold
 * long strings without spaces, which `overflowWrap` breaks to keep them inside the alert.
 */
export function FailureDetail({ failure }: { failure?: CnsFailure | null }) {
  const { t } = useTranslation();
  if (!failure?.detail) return null;
  return (
    <Text size="sm" style={{ overflowWrap: 'anywhere' }}>
      {t('cnsFailure.detail', 'Pour l’assistance : {{detail}}', { detail: failure.detail })}
    </Text>
  );
}

export function SimulationFailure({ error, retry }: { error: Error; retry(): void }) {
  const { t } = useTranslation();
  // False for errors that aren't refusals, so that none of the comparisons below match and only
  // the retry button is left.
  const code = error instanceof Refusal && error.code;
  // This one can be cured on the spot: saving the identifier calls `retry` at once, without a
  // detour through the settings.
  if (code === 'cns_health_id_missing')
    return (
      <EHealthIdForm
        reason={t('eHealthIdModal.title', 'La CNS demande l’identifiant eSanté du médecin.')}
        submit={t('eHealthIdModal.save', 'Enregistrer et simuler')}
        onSaved={retry}
      />
    );
  // The additions overlap. A missing key gets both the link to install one and the hint about
  // other invoices, an expired certificate only the link, and a service that isn't set up only the
  // hint.
  return (
    <NotPaid reason={error}>
      <Button variant="default" autoFocus onClick={retry}>
        {t('ui.retry', 'Réessayer')}
      </Button>
      {(code === 'cns_key_missing' || failureOf(error)?.kind === 'certificate-expired') && (
        <Button variant="default" component={Link} to="/settings/add-doctor-key">
          {t('invoicePIDStep2.installKey', 'Installer le certificat')}
        </Button>
      )}
      {(code === 'cns_key_missing' || code === 'service_not_set_up') && (
        <Text w="100%">
          {t(
            'invoicePIDStep2.otherKind',
            'Pour ne plus préparer de paiement direct, choisissez une autre facture : dans le dossier, à côté des actes ; dans la file d’attente, sous « Réglages du paiement ».',
          )}
        </Text>
      )}
    </NotPaid>
  );
}

/**
 * Kept as text because it is compared strictly with the anomaly's `code`; a number would never
 * match.
 */
const CODE_NOT_ACTIVE = '320';

/** `withId` adds the id by which the CNS finds the anomaly again. */
export function AnomalyText({ anomaly, withId }: { anomaly: CnsAnomaly; withId?: boolean }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // Borrows the words of the failure table, so the advice reads the same whether the inactive code
  // comes as a failure or as an anomaly. The doctor's code fills the placeholder.
  const { key, french } = failureTexts['code-not-activated'];
  const { type, code, motif, id } = anomaly;
  return (
    <div>
      <b>{type}</b> {code && `(${code})`} {motif}
      {code === CODE_NOT_ACTIVE && <div>{t(key, french, { code: doctor })}</div>}
      {withId && id && <Text size="sm">ID : {id}</Text>}
    </div>
  );
}

export function Waiting({ children }: { children: ReactNode }) {
  // The element takes the focus from script, which a div accepts only with a `tabIndex`; -1 keeps
  // it out of the Tab order.
  const status = useRef<HTMLDivElement>(null);
  useImpatientEnter();
  // Otherwise, Enter would press the dialog's button to close.
  useEffect(() => status.current?.focus(), []);
  return (
    <Stack ref={status} tabIndex={-1} align="center" role="status" pt="xl" style={{ outline: 'none' }}>
      <Loader />
      <Text c="dimmed">{children}</Text>
    </Stack>
  );
}

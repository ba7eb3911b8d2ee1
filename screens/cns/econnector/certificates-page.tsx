/*
 * Shows how long the stored certificates are valid, in two places. The settings page lists them
 * all and offers the form for new ones; the alert lists only those to renew and links to that
 * page. Both read the same operation, the alert through `useExpiringCertificates`, and both draw
 * one `Validity` line per certificate, keyed by its kind.
 */
import { Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { localDay, printedDay } from '#shared/dates.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { certificateKinds, useExpiringCertificates } from './certificate-kinds.ts';
import { EconnectorSaasP12Form } from './certificates-form.tsx';

/**
 * The heading line tells only whether anything is stored: one certificate or more makes it green,
 * none makes it orange. Expiry is left to the lines below it, so a green heading can stand above
 * an expired certificate. The form gets no callbacks here and therefore appears as part of the
 * page, without a cancel action.
 */
export function EconnectorCertificatesPage() {
  const { t } = useTranslation();
  const stored = useAnswer('econnector-saas-p12-certificates', {});
  return (
    <SettingsPage>
      <Section title={t('econnectorSaasP12Modal.stored', 'Certificats enregistrés')}>
        <Answered by={stored}>
          {({ certificates }) => (
            <div>
              <Text
                fw={600}
                c={`var(--mantine-color-${certificates.length ? 'green' : 'orange'}-light-color)`}
              >
                {certificates.length
                  ? t('econnectorSaasP12Modal.statusConfigured', 'L’eConnector a ses certificats.')
                  : t(
                      'econnectorSaasP12Modal.statusNotConfigured',
                      'Aucun certificat n’est encore enregistré.',
                    )}
              </Text>
              {certificates.map((certificate) => (
                <Validity key={certificate.kind} {...certificate} />
              ))}
            </div>
          )}
        </Answered>
      </Section>
      <Section title={t('econnectorSaasP12Modal.title', 'Nouveaux certificats')}>
        <EconnectorSaasP12Form />
      </Section>
    </SettingsPage>
  );
}

/**
 * Title and link are drawn even if the list is empty. Whether there is something to show is
 * counted in the manifest, with the same hook.
 */
export function ExpiringCertificatesAlert() {
  const { t } = useTranslation();
  return (
    <Section title={t('alerts.certificateExpiringTitle', 'Certificats à renouveler')}>
      <div>
        {useExpiringCertificates().map((certificate) => (
          <Validity key={certificate.kind} {...certificate} />
        ))}
      </div>
      <Anchor component={Link} to="/settings/econnector-certificates">
        {t('alerts.certificateRenewHint', 'Enregistrer de nouveaux certificats')}
      </Anchor>
    </Section>
  );
}

/**
 * Derived from the operation's answer, so a change of its fields shows up as a type error in
 * `Validity`.
 */
type Certificate = AnswerOf<'econnector-saas-p12-certificates'>['certificates'][number];

/**
 * Expired comes first, then expiring soon, then plainly valid. With `expired` false,
 * `expiringSoon` true and `daysLeft` 12 the line ends in "(dans 12 j)" in the error colour; with
 * `expired` true it names the past date, whatever `expiringSoon` says.
 */
function Validity({ kind, notAfter, expired, expiringSoon, daysLeft: days }: Certificate) {
  const { t } = useTranslation();
  const { key, french } = certificateKinds[kind];
  // One set of values fills all three sentences; `days` is used by the expiring one alone.
  const values = { name: t(key, french), date: printedDay(localDay(new Date(notAfter))), days };
  const valid = expiringSoon
    ? t('alerts.certificateExpiring', '{{name}} : expire le {{date}} (dans {{days}} j).', values)
    : t('econnectorSaasP12Modal.certificateValidUntil', '{{name}} : valable jusqu’au {{date}}.', values);
  return (
    <Text c={expired || expiringSoon ? 'var(--mantine-color-error)' : undefined}>
      {expired
        ? t('econnectorSaasP12Modal.certificateExpiredOn', '{{name}} : a expiré le {{date}}.', values)
        : valid}
    </Text>
  );
}

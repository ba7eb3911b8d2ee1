/*
 * Tells how many summaries are overdue and links to the summaries page. The button passes
 * filterExpired in the router's location state, from which page.tsx derives its initial end date
 * with the same OVERDUE_MONTHS, so the count and the opened list share one limit.
 */
import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Section } from '../../ui/pages/section.tsx';
import { useOverdueSummaries } from './overdue.ts';

/** Among the alerts: the summaries that should be renewed. */
export function OverdueSummariesSection() {
  const { t } = useTranslation();
  // Also 0 while the answer is pending or the query is disabled, so a 0 here does not prove that
  // nothing is overdue.
  const count = useOverdueSummaries();
  return (
    <Section title={t('alerts.rpaTitle', 'Résumés patient à renouveler')}>
      <Text>
        {t('alerts.rpaPatients', {
          defaultValue_one: '{{count}} résumé a été envoyé il y a plus de six mois.',
          defaultValue_many: '{{count}} résumés ont été envoyés il y a plus de six mois.',
          defaultValue_other: '{{count}} résumés ont été envoyés il y a plus de six mois.',
          count,
        })}
      </Text>
      <div>
        <Button
          variant="default"
          component={Link}
          to="/misc/adult-patient-summary"
          state={{ filterExpired: true }}
        >
          {t('alerts.rpaOpen', 'Voir ces résumés')}
        </Button>
      </div>
    </Section>
  );
}

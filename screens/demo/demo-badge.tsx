import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useInstallation } from '../shell/context.ts';
import { openDoctorOf } from '../shell/page.ts';

/** Stands above every page of a demo account, so that nobody enters real patients there. */
export function DemoBadge() {
  const { t } = useTranslation();
  if (!openDoctorOf(useInstallation())?.isDemo) return null;
  return (
    <Badge
      component={Link}
      to="/demo"
      color="yellow"
      c="var(--mantine-color-text)"
      size="lg"
      mx="md"
      flex="none"
      style={{ cursor: 'pointer' }}
    >
      {t('demo.badge', 'Démonstration')}
    </Badge>
  );
}

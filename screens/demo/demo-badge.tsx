import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';

/** Stands above every page of a demo account, so that nobody enters real patients there. */
export function DemoBadge() {
  const { t } = useTranslation();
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

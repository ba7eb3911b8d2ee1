/*
 * Tells the user that the address leads to no page, and links to "/", which sends him on to the
 * main page.
 */
import { Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Empty } from '../../ui/pages/states.tsx';

export function MissingPage() {
  const { t } = useTranslation();
  return (
    <Empty
      action={
        <Anchor component={Link} to="/">
          {t('frame.toMainPage', 'Aller à la page principale')}
        </Anchor>
      }
    >
      {t('frame.missingPage', 'Cette page n’existe pas.')}
    </Empty>
  );
}

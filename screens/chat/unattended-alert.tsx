import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Section } from '../ui/pages/section.tsx';

/** The chat is open to named people only. Without any, a patient's call for help would go unread. */
export function UnattendedChatAlert() {
  const { t } = useTranslation();
  return (
    <Section title={t('chat.unattended', 'Des patients vous ont écrit')}>
      <Text>
        {t(
          'chat.unattendedAbout',
          'Leurs messages s’ouvrent avec un mot de passe personnel, et personne n’en a encore.',
        )}
      </Text>
      <Button component={Link} to="/practice/users" w="fit-content">
        {t('frame.firstPassword', 'Créer le premier mot de passe')}
      </Button>
    </Section>
  );
}

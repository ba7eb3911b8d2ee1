import { Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Section } from '../../ui/pages/section.tsx';

/** The way to the images of a dental program, which come without its records. */
export function ImagesSection() {
  const { t } = useTranslation();
  return (
    <Section title={t('dbswinImport.section', 'Seulement des images')}>
      <Text>
        {t(
          'dbswinImport.about',
          'Les radiographies et les photos dentaires vont aux patients qui sont déjà dans Vuzo.',
        )}
      </Text>
      <Anchor component={Link} to="/settings/data-dbswin-import" underline="always">
        {t('dbswinImport.title', 'Images de DS-Win')}
      </Anchor>
    </Section>
  );
}

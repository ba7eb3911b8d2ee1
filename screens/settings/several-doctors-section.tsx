/*
 * Explains the switch to several doctors and starts it with one button. It doesn't check by itself
 * whether the switch still applies; SystemPage mounts it only while useIsSingleDoctor holds.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';

/** Offers a single-doctor installation the switch to several doctors. */
export function SeveralDoctorsSection() {
  const { t } = useTranslation();
  // Its isPending drives the button's loading state, in which Mantine disables the button, so a
  // second click can't start another conversion meanwhile.
  const convert = useAction('convert-to-several-doctors', {
    done: t('systemPage.switchedToMultiMode', 'Le cabinet peut accueillir d’autres médecins.'),
  });
  return (
    <Section title={t('systemPage.severalDoctors', 'Plusieurs médecins')}>
      <Text>
        {t(
          'systemPage.severalDoctorsHint',
          'Cette installation garde les données d’un seul médecin. Elle peut en accueillir d’autres, chacun avec ses propres données.',
        )}
      </Text>
      <Group>
        <Button variant="default" loading={convert.isPending} onClick={() => convert.mutate({})}>
          {t('systemPage.switchToMultiMode', 'Permettre plusieurs médecins')}
        </Button>
      </Group>
    </Section>
  );
}

/*
 * Offers a button that lets the practice's other workstations through the Windows firewall, and
 * explains why that may be needed. The answer can be a refusal rather than an error, and then its
 * reason is worded by the same resultText as the service step and shown above the button.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { resultText } from './result-text.ts';

/** Lets the other workstations through Windows' firewall. */
export function FirewallAlert() {
  const { t } = useTranslation();
  const allow = useAction('allow-workstations');
  // Stays falsy before the first answer and after a success, so the red alert appears only for an
  // answer with success false. A request that fails outright leaves no data and thus no alert
  // here.
  const refused = allow.data && !allow.data.success && resultText(t, allow.data, { isServer: true });
  return (
    <Section title={t('firewall.title', 'Autres postes du cabinet')}>
      <Text>
        {t(
          'firewall.message',
          'Le pare-feu de Windows peut les empêcher de joindre cet ordinateur, surtout après une mise à jour. Un administrateur doit les autoriser une fois.',
        )}
      </Text>
      {refused && <Alert color="red">{refused}</Alert>}
      <Group>
        <Button variant="default" loading={allow.isPending} onClick={() => allow.mutate({})}>
          {t('firewall.allow', 'Autoriser les autres postes')}
        </Button>
      </Group>
    </Section>
  );
}

/*
 * Puts the update panel under a titled section; the title stays when the panel is empty.
 */
import { useTranslation } from 'react-i18next';
import { Section } from '../ui/pages/section.tsx';
import { UpdatePanel } from './update-panel.tsx';

export function UpdateAlert() {
  const { t } = useTranslation();
  return (
    <Section title={t('alerts.updateTitle', 'Mise à jour')}>
      <UpdatePanel />
    </Section>
  );
}

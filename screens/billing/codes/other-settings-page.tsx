/*
 * Offers a single billing setting as a switch that is saved as soon as it is flipped, without a
 * form or a save button.
 */
import { Switch } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../../data/operations.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';

export function CnsOtherSettingsPage() {
  const { t } = useTranslation();
  const settings = useAnswer('get-billing-settings', {});
  // The switch keeps no state of its own. It shows the fetched answer, so its position follows
  // `settings` and not the click itself.
  const change = useAction('change-billing-settings');
  return (
    <SettingsPage>
      <Answered by={settings}>
        {({ nonCnsInsuranceSurcharge }) => (
          <Switch
            label={t('settingsInvoice.surcharge', 'Majorer de 15 % les actes des assurés RCAM')}
            checked={nonCnsInsuranceSurcharge}
            onChange={(event) => change.mutate({ nonCnsInsuranceSurcharge: event.currentTarget.checked })}
          />
        )}
      </Answered>
    </SettingsPage>
  );
}

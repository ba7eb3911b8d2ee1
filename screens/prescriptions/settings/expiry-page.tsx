/*
 * Lets the user choose, for each kind of document, whether an expiry is proposed and after how
 * many months. The kinds come from an extension point, while their settings sit together in one
 * stored value, under the key of each kind. Every change sends that whole value again.
 */
import { Group, Switch } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { expirationMonthChoices, readDocumentExpirationSetting } from '#shared/prescriptions/settings.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { documentExpirationTypes } from '../extension-points.ts';

export function ExpirySettingsPage() {
  const { t } = useTranslation();
  const stored = useAnswer('get-document-expiration-defaults', {});
  const save = useAction('set-document-expiration-defaults', {
    done: t('documentExpirationDefaults.saved', 'La validité est enregistrée.'),
  });
  const kinds = useExtensions(documentExpirationTypes);
  return (
    <SettingsPage>
      <Section title={t('documentExpirationDefaults.title', 'Expiration proposée, en mois')}>
        <Answered by={stored}>
          {(defaults) =>
            kinds.map(({ key, label }) => {
              // The result is used without a check for null, so the reader has to return a setting
              // even for a kind that has none stored yet.
              const setting = readDocumentExpirationSetting(defaults, key);
              // Both spreads matter: the outer one keeps the other kinds, the inner one the other
              // half of this setting. Switching off a kind with 3 months sends `enabled: false`
              // with `offsetMonths: 3`, so the months are still there when it is switched on
              // again.
              const set = (changes: Partial<typeof setting>) =>
                save.mutate({ value: { ...defaults, [key]: { ...setting, ...changes } } });
              // Names both controls, since the choice of months has no visible label of its own.
              const name = t(label.key, label.french);
              return (
                <Group key={key} justify="space-between">
                  <Switch
                    label={name}
                    checked={setting.enabled}
                    onChange={({ currentTarget }) => set({ enabled: currentTarget.checked })}
                  />
                  <SegmentedControl
                    aria-label={name}
                    disabled={!setting.enabled}
                    value={String(setting.offsetMonths)}
                    data={expirationMonthChoices.map((months) => ({
                      value: String(months),
                      label: `+${months}`,
                    }))}
                    onChange={(months) => set({ offsetMonths: Number(months) })}
                  />
                </Group>
              );
            })
          }
        </Answered>
      </Section>
    </SettingsPage>
  );
}

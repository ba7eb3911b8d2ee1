/*
 * Lets the user set how strictly medicines, analyses and templates are searched. While a slider
 * moves, its value lives in `moved` and is drawn in place of the stored one; letting go saves all
 * thresholds together. If that fails, the sliders return to what is stored.
 */
import { Input, Slider, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SearchThresholds } from '#shared/prescriptions/settings.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';

export function SearchSettingsPage() {
  const { t } = useTranslation();
  const stored = useAnswer('get-search-thresholds', {});
  // Has entries only for sliders that were moved. They stay after a successful save, so a slider
  // doesn't jump back while the stored answer is still the former one.
  const [moved, setMoved] = useState<Partial<SearchThresholds>>({});
  const save = useAction('set-search-thresholds', { onSettled: (_, error) => error && setMoved({}) });
  const searches = [
    ['medications', t('interfacePage.searchThresholdMedications', 'Médicaments')],
    ['analyses', t('interfacePage.searchThresholdAnalyses', 'Analyses')],
    ['templates', t('interfacePage.searchThresholdTemplates', 'Modèles')],
  ] as const;
  // Only labels along the track: the slider still stops at every 0.05 between them.
  const marks = [
    { value: 0, label: t('interfacePage.loose', 'Souple') },
    { value: 0.5, label: '0.5' },
    { value: 1, label: t('interfacePage.strict', 'Stricte') },
  ];
  // Saving waits for the end of a drag, or each step would send a request. `to` is spread last, so
  // it wins over an older entry in `moved`: stored 0.3, moved 0.5 and released at 0.55 saves 0.55.
  return (
    <SettingsPage>
      <Section title={t('interfacePage.searchTolerance', 'Tolérance')}>
        <Text c="dimmed">
          {t(
            'interfacePage.searchSettingsDescription',
            'Une valeur basse propose aussi les noms qui ressemblent ; une valeur haute, seulement les noms exacts.',
          )}
        </Text>
        <Answered by={stored}>
          {(thresholds) =>
            searches.map(([search, label]) => {
              // Zero is a valid threshold, so only a missing entry may fall back: with `||`, a
              // slider moved to 0 would show the stored value.
              const value = moved[search] ?? thresholds[search];
              return (
                <Input.Wrapper
                  key={search}
                  label={`${label} (${value.toFixed(2)})`}
                  labelElement="div"
                  mb="lg"
                >
                  <Slider
                    mx="lg"
                    max={1}
                    step={0.05}
                    marks={marks}
                    label={null}
                    thumbLabel={label}
                    value={value}
                    onChange={(to) => setMoved({ ...moved, [search]: to })}
                    onChangeEnd={(to) => save.mutate({ value: { ...thresholds, ...moved, [search]: to } })}
                  />
                </Input.Wrapper>
              );
            })
          }
        </Answered>
      </Section>
    </SettingsPage>
  );
}

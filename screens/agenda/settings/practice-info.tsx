/*
 * Shows a practice read-only, as a column of captions with their values. Missing values get a dash
 * so that the reader sees what is still to be filled in, except for the name and the map, which
 * are left out altogether. The map is loaded separately, on demand, so the rest of the text
 * doesn't wait for it.
 */
import { Anchor, Stack, Text } from '@mantine/core';
import { IconExternalLink } from '@tabler/icons-react';
import { lazy, type ReactNode, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { type AgendaPractice, addressLine } from '#shared/agenda/practice.ts';
import { Loading } from '../../ui/pages/states.tsx';
import { Dash, TextOrDash, TranslatedTextTabs } from '../fields/translated-text-tabs.tsx';
import { PracticeAccessibilityIcons } from './accessibility.tsx';
import { PracticeWorkingHoursTable } from './opening-hours.tsx';

/**
 * Wraps the named export as the default one that `lazy` requires. The `Suspense` below shows a
 * placeholder of height 200 until the module has arrived.
 */
const PracticeLocationMapView = lazy(async () => ({
  default: (await import('./location-map.tsx')).PracticeLocationMapView,
}));

/** A practice as its patients see it. */
export function PracticeInfoView({ practice }: { practice: AgendaPractice }) {
  const { t } = useTranslation();
  const { latitude, longitude, website, accessibility, workingHours } = practice;
  // The position is compared with null because 0 is a valid latitude or longitude and a plain
  // truth test would hide it. Both halves are needed before a map is drawn. Accessibility is
  // tested by its length, since an empty array is truthy and would leave a caption with nothing
  // under it.
  return (
    <Stack gap="md">
      {practice.practiceName && (
        <Text fw={600} size="lg">
          {practice.practiceName}
        </Text>
      )}
      <Labelled label={t('doctorSettings.address', 'Adresse')}>
        <TextOrDash text={addressLine(practice)} />
      </Labelled>
      <Labelled label={t('practiceSettings.addressDetails', 'Accès')}>
        <TranslatedTextTabs texts={practice.addressDetails} />
      </Labelled>
      {latitude !== null && longitude !== null && (
        <Labelled label={t('practiceSettings.location', 'Emplacement')}>
          <Suspense fallback={<Loading height={200} />}>
            <PracticeLocationMapView latitude={latitude} longitude={longitude} />
          </Suspense>
        </Labelled>
      )}
      <Labelled label={t('doctorSettings.phone', 'Téléphone')}>
        <TextOrDash text={practice.phoneNumber} />
      </Labelled>
      <Labelled label={t('doctorSettings.website', 'Site web')}>
        {website ? (
          <Anchor href={website} target="_blank">
            {website} <IconExternalLink size={14} />
          </Anchor>
        ) : (
          <Dash />
        )}
      </Labelled>
      <Labelled label={t('doctorSettings.description', 'Description')}>
        <TranslatedTextTabs texts={practice.description} />
      </Labelled>
      <Labelled label={t('practiceSettings.accessibility', 'Accessibilité')}>
        {accessibility.length ? <PracticeAccessibilityIcons keys={accessibility} /> : <Dash />}
      </Labelled>
      <Labelled label={t('practiceSettings.workingHours', 'Heures d’ouverture')}>
        {workingHours ? <PracticeWorkingHoursTable hours={workingHours} /> : <Dash />}
      </Labelled>
    </Stack>
  );
}

/**
 * Caption and value share one `div`, so the gap of the surrounding `Stack` falls between pairs and
 * not between a caption and its value.
 */
export const Labelled = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <Text c="dimmed" size="xs">
      {label}
    </Text>
    {children}
  </div>
);

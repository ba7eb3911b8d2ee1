/*
 * Shows each piece of fixed data that differs, with the current text against the one from the
 * file, and lets the user keep, replace or merge. The component has no state of its own: the
 * answers come from the parent, and a choice goes back to it as a new object. A conflict not yet
 * touched has no entry and appears as keeping the current text.
 */
import { Radio, SimpleGrid, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { linesOf, TextDiff } from '../record/fixed-data/text-diff.tsx';
import { Section } from '../ui/pages/section.tsx';
import type { ImportChoices, ImportPreview } from './import-steps.tsx';

/**
 * Taken from the type of the import's choices, so it follows them. The values of the radios below
 * are plain strings behind a cast and must be kept in step by hand.
 */
type Choice = ImportChoices['fixedDataChoices'][string]['choice'];

/** Fixed data, of this doctor or kept by a colleague, that the package has otherwise. */
export function FixedDataConflicts({
  conflicts,
  answers,
  onChange,
}: {
  conflicts: ImportPreview['fixedDataConflicts'];
  /**
   * Keyed by rid. An entry stores, besides the choice, the current text that was on screen when it
   * was made.
   */
  answers: ImportChoices['fixedDataChoices'];
  /**
   * Gets the whole set: the other answers are copied over, and an earlier one for the same rid is
   * replaced.
   */
  onChange(answers: ImportChoices['fixedDataChoices']): void;
}) {
  const { t } = useTranslation();
  if (!conflicts.length) return null;
  return (
    <Section wide title={t('dataExchange.conflicts', 'Données fixes qui diffèrent')}>
      <Text c="dimmed">
        {t(
          'dataExchange.conflictsHint',
          'À gauche le texte actuel, à droite celui du fichier. Choisissez ce qui doit rester.',
        )}
      </Text>
      {conflicts.map(({ rid, patientName, fixedDataTypeName, doctorName, doctorCode, ...texts }) => (
        <Radio.Group
          key={rid}
          label={`${patientName}, ${fixedDataTypeName} (${doctorName ?? doctorCode})`}
          value={answers[rid]?.choice ?? 'colleague'}
          onChange={(choice) =>
            onChange({
              ...answers,
              [rid]: { choice: choice as Choice, colleagueText: texts.colleagueText },
            })
          }
        >
          <TextDiff before={linesOf(texts.colleagueText)} after={linesOf(texts.packageText)} />
          <SimpleGrid cols={3} mt="sm" mb="md">
            <Radio value="colleague" label={t('dataExchange.keepColleague', 'Garder le texte actuel')} />
            <Radio value="package" label={t('dataExchange.takePackage', 'Prendre celui du fichier')} />
            <Radio value="both" label={t('fixedDataConflicts.merge', 'Fusionner les deux')} />
          </SimpleGrid>
        </Radio.Group>
      ))}
    </Section>
  );
}

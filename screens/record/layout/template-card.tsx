/*
 * Draws one layout template as a card: a button with the preview, name and description, then the
 * patient header's switches below it. The card keeps no state: `switches` feeds both the preview
 * and the fields, and a change goes out through `onSwitch`. The parent has to merge it and pass
 * the result back down, or neither of them moves.
 */
import { SimpleGrid, Stack, Text, UnstyledButton } from '@mantine/core';
import type { HeaderSwitches, LayoutTemplate } from '#shared/records/layout/templates.ts';
import { HeaderSwitchFields } from './header-switches.tsx';
import classes from './preview.module.css';
import { PatientLayoutPreview } from './preview.tsx';
import type { LayoutVocabulary } from './vocabulary.ts';

interface Props {
  template: LayoutTemplate;
  switches: HeaderSwitches;
  vocabulary: LayoutVocabulary;
  /**
   * Blocks the choosing button alone; the switches below it still react.
   */
  isBusy: boolean;
  /**
   * Carries just the changed switches, not the full set.
   */
  onSwitch(change: Partial<HeaderSwitches>): void;
  onChoose(): void;
}

/** A template's preview and name, which choose it, above the header switches. */
export function TemplateCard({ template, switches, vocabulary, isBusy, onSwitch, onChoose }: Props) {
  const { t } = vocabulary;
  return (
    <Stack gap="md" role="group" aria-label={template.name}>
      <UnstyledButton className={classes.choice} disabled={isBusy} onClick={onChoose}>
        <PatientLayoutPreview
          columns={template.layout.columns}
          width={480}
          height={300}
          headerConfig={switches}
          vocabulary={vocabulary}
        />
        <Text size="lg" fw={600}>
          {template.name}
        </Text>
        <Text c="dimmed">{template.description}</Text>
      </UnstyledButton>
      <Text fw={500}>{t('patientLayoutBuilder.templates.headerOptions', 'En-tête du patient')}</Text>
      <SimpleGrid cols={2} spacing="sm">
        <HeaderSwitchFields value={switches} onChange={onSwitch} />
      </SimpleGrid>
    </Stack>
  );
}

/*
 * Draws the switches for the label button and, while that button is shown, its place and the
 * label's print options. The two groups are stored differently: the switches report to the parent
 * through `onChange`, whereas the font and "print at once" fields save themselves through the
 * label options hook.
 */
import { Switch } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { PatientHeaderDisplay } from '#shared/records/header-display.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { LabelFontFields, PrintImmediatelyField, useLabelOptions } from './label-options.tsx';

interface Props {
  display: PatientHeaderDisplay;
  /**
   * Receives just the changed member, so the parent has to merge it into the rest.
   */
  onChange(change: Partial<PatientHeaderDisplay>): void;
}

/** The labels' section of the record's options. It is also the way back from "print at once", which skips the dialog. */
export function LabelSettings({ display, onChange }: Props) {
  const { t } = useTranslation();
  // One call serves both field components. It stands outside the condition below, so choices made
  // here survive hiding and showing the button again.
  const options = useLabelOptions();
  return (
    <Section title={t('interfaceOptions.labels', 'Étiquettes')}>
      <Switch
        label={t('interfaceOptions.showPrintButton', 'Bouton d’étiquette dans le dossier')}
        description={t(
          'interfaceOptions.labelText',
          'L’étiquette porte le texte copié ; sans lui, le nom, le matricule et l’adresse.',
        )}
        checked={display.showPrintButton}
        onChange={(event) => onChange({ showPrintButton: event.currentTarget.checked })}
      />
      {display.showPrintButton && (
        <>
          <Switch
            label={t('interfaceOptions.showPrintButtonInHeader', 'Dans l’en-tête plutôt qu’en bas de page')}
            checked={display.showPrintButtonInHeader}
            onChange={(event) => onChange({ showPrintButtonInHeader: event.currentTarget.checked })}
          />
          <FormRow>
            <LabelFontFields options={options} />
          </FormRow>
          <PrintImmediatelyField options={options} />
        </>
      )}
    </Section>
  );
}

/*
 * Shows the settings of the printer and of the scanner. The printer's fields wait for their stored
 * values and have no save button: each choice is sent at once, as the complete `regular` block
 * with one value replaced. The scanner's part gives way to an explanation where scanning isn't
 * supported.
 */
import { Select, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { FormRow } from '../ui/forms/form-row.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { ScannerSettingsFields } from './scanner-settings.tsx';

type Regular = AnswerOf<'get-printers-config'>['settings']['regular'];

/**
 * From '0.95' to '1.05' in steps of 0.01. `toFixed` makes the entries equal to the text that the
 * stored factor is turned into below; a plain sum could end in stray decimals and match none.
 */
const scales = Array.from({ length: 11 }, (_, step) => (0.95 + step / 100).toFixed(2));
const resolutions = [72, 150, 200, 300, 360, 600, 720, 1200, 1440, 2400].map(String);

export function PrinterScannerSettingsPage() {
  const { t } = useTranslation();
  // Undefined until the answer is there. Only an explicit `false` hides the fields below.
  const scanner = useAnswer('get-scanner-config', {}).data;
  return (
    <SettingsPage>
      <Section title={t('printers.selectPrinter', 'Imprimante')}>
        <Answered by={useAnswer('get-printers-config', {})}>
          {({ settings }) => <PrinterFields stored={settings.regular} />}
        </Answered>
      </Section>
      <Section title={t('scannerModal.device', 'Scanner')}>
        {scanner?.isSupported === false ? (
          <Text c="dimmed">{refusalText('scanner_unsupported')}</Text>
        ) : (
          <ScannerSettingsFields />
        )}
      </Section>
    </SettingsPage>
  );
}

function PrinterFields({ stored }: { stored: Regular }) {
  const { t } = useTranslation();
  const save = useAction('set-printers-config');
  // Starts from the stored block, so the values that aren't being changed are sent along
  // unchanged.
  const change = (changes: Partial<Regular>) =>
    save.mutate({ settings: { regular: { ...stored, ...changes } } });
  // The empty string stands for no value. `Number('')` is 0, which the handlers below turn into
  // `undefined` for a resolution and `null` for the scale. Deselecting the scale gives `null`,
  // which ends the same way.
  const byDefault = { value: '', label: t('printerScanner.default', 'Par défaut') };
  // Spreads the stored `dpi` first, so that a change of one axis keeps the other.
  const resolution = (axis: keyof Regular['dpi'], label: string) => (
    <Select
      label={label}
      allowDeselect={false}
      data={[byDefault, ...resolutions]}
      value={String(stored.dpi[axis] ?? '')}
      onChange={(value) => change({ dpi: { ...stored.dpi, [axis]: Number(value) || undefined } })}
    />
  );
  return (
    <>
      <Select
        label={t('printerScanner.scale', 'Échelle d’impression')}
        data={[byDefault, ...scales]}
        value={stored.scaleFactor?.toFixed(2) ?? ''}
        onChange={(value) => change({ scaleFactor: Number(value) || null })}
      />
      <FormRow>
        {resolution('horizontal', t('printerScanner.dpiHorizontal', 'Résolution horizontale (dpi)'))}
        {resolution('vertical', t('printerScanner.dpiVertical', 'Résolution verticale (dpi)'))}
      </FormRow>
    </>
  );
}

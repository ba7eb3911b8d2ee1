/*
 * Renders the scan options as select fields fed by one stored configuration. The answer to
 * `get-scanner-config` supplies the device and the settings, and a choice goes back through
 * `set-scanner-config` as just the part that changed, so there is no form state and no save
 * button. The device field asks for the list of scanners itself and reports its choice upwards,
 * while the capabilities of the device shown are asked for on a click.
 */
import { Badge, Button, ColorSwatch, Group, Select, Text } from '@mantine/core';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { ScanSettings } from '#shared/files/scanner.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { Answered } from '../ui/pages/states.tsx';

const resolutions = [100, 150, 200, 300, 600];
/**
 * Keep these in ascending order: `Swatch` takes the first and last as the ends of its scale.
 */
const thresholds = [64, 96, 128, 160, 192];
/**
 * The current setting is passed in beside the presets, so a stored value outside the list can
 * still be shown. Object keys remove the duplicate and whole-number keys are listed in ascending
 * order: presets plus 240 give 100, 150, 200, 240, 300, 600, and presets plus 300 stay five.
 */
const asOptions = (numbers: number[]) => Object.fromEntries(numbers.map((each) => [each, String(each)]));

/** The scanner of this computer and its options. Each choice is stored at once. */
export function ScannerSettingsFields({ autoSelectDevice = true }: { autoSelectDevice?: boolean }) {
  const { t } = useTranslation();
  const config = useAnswer('get-scanner-config', {});
  const save = useAction('set-scanner-config');
  return (
    <Answered by={config}>
      {({ deviceId, settings }) => {
        // Builds the props that the option fields share. Select works with strings, so the stored
        // value is converted here and converted back on a change.
        const field = (key: keyof ScanSettings, label: string, options: Record<string, string>) => ({
          label,
          allowDeselect: false,
          comboboxProps: { withinPortal: false },
          value: String(settings[key]),
          data: Object.entries(options).map(([value, label]) => ({ value, label })),
          // The type of the stored setting decides the type sent: choosing "300" for `dpi` sends
          // the number 300, while "feeder" for `source` stays a string. A null value sends
          // nothing.
          onChange: (value: string | null) =>
            value &&
            save.mutate({ settings: { [key]: typeof settings[key] === 'number' ? Number(value) : value } }),
        });
        // Two fields depend on another choice: `feederMode` appears with the feeder as source,
        // `threshold` with the mode `Text`. Hiding them sends no change.
        return (
          <>
            <ScannerDeviceSelect
              deviceId={deviceId}
              autoSelect={autoSelectDevice}
              onChange={(deviceId) => save.mutate({ deviceId })}
            />
            <Select
              {...field('source', t('scannerModal.source', 'Source'), {
                flatbed: t('scannerModal.capabilityFlatbed', 'Vitre'),
                feeder: t('scannerModal.capabilityFeeder', 'Chargeur'),
              })}
            />
            {settings.source === 'feeder' && (
              <Select
                {...field('feederMode', t('scannerModal.feederMode', 'Feuilles'), {
                  single: t('scannerModal.single', 'Une seule'),
                  multi: t('scannerModal.multi', 'Toutes, recto'),
                  duplex: t('scannerModal.duplex', 'Toutes, recto verso'),
                })}
              />
            )}
            <Select
              {...field('mode', t('scannerModal.colorMode', 'Couleurs'), {
                Color: t('scannerModal.color', 'Couleur'),
                Gray: t('scannerModal.gray', 'Niveaux de gris'),
                Text: t('scannerModal.text', 'Noir et blanc'),
              })}
            />
            <Select
              {...field(
                'dpi',
                t('scannerModal.dpi', 'Résolution (dpi)'),
                asOptions([...resolutions, settings.dpi]),
              )}
            />
            {settings.mode === 'Text' && (
              <Select
                {...field(
                  'threshold',
                  t('scannerModal.threshold', 'Seuil du noir'),
                  asOptions([...thresholds, settings.threshold]),
                )}
                leftSection={<Swatch threshold={settings.threshold} />}
                renderOption={({ option }) => (
                  <Group gap="xs">
                    <Swatch threshold={Number(option.value)} />
                    {option.label}
                  </Group>
                )}
              />
            )}
          </>
        );
      }}
    </Answered>
  );
}

/** From white at the lowest threshold to black at the highest. */
function Swatch({ threshold }: { threshold: number }) {
  const [least, most] = [thresholds[0]!, thresholds.at(-1)!];
  // The share of the way from 64 to 192 is turned round, so 64 gives 255, 96 gives 191, 128 gives
  // 128 and 192 gives 0. Clamping keeps a stored threshold outside the presets within the valid
  // colour range.
  const grey = Math.round(255 * (1 - Math.min(1, Math.max(0, (threshold - least) / (most - least)))));
  return <ColorSwatch size={14} radius="xs" color={`rgb(${grey}, ${grey}, ${grey})`} />;
}

interface DeviceProps {
  deviceId?: string;
  autoSelect: boolean;
  onChange(deviceId: string): void;
}

function ScannerDeviceSelect({ deviceId, autoSelect, onChange }: DeviceProps) {
  const { t } = useTranslation();
  // A stale time of 0 keeps an earlier list from counting as fresh, since scanners come and go.
  const scanners = useAnswer('get-scanners', {}, { staleTime: 0 });
  const first = scanners.data?.[0]?.deviceId;
  // A stored device takes precedence even if it isn't in the list of scanners found.
  const shown = deviceId ?? first;
  // Stores the first scanner found when none is stored yet. The effect depends on `first` alone
  // because the parent passes a new `onChange` at each render. Without `autoSelect` the first
  // scanner is merely displayed.
  useEffect(() => {
    if (autoSelect && !deviceId && first) onChange(first);
  }, [first]);
  // The key remounts `Capabilities` for another device, so the answer about the previous scanner
  // isn't shown for the new one.
  return (
    <>
      <Select
        label={t('scannerModal.device', 'Scanner')}
        placeholder={scanners.isPending ? '' : t('scannerModal.notDetected', 'Aucun scanner détecté')}
        allowDeselect={false}
        comboboxProps={{ withinPortal: false }}
        value={shown ?? null}
        data={scanners.data?.map(({ deviceId, name }) => ({ value: deviceId, label: name || deviceId }))}
        onChange={(chosen) => chosen && onChange(chosen)}
      />
      {shown && first && <Capabilities key={shown} deviceId={shown} />}
    </>
  );
}

function Capabilities({ deviceId }: { deviceId: string }) {
  const { t } = useTranslation();
  // The question is run as an action so that it waits for the click. After a failure `isSuccess`
  // stays false and the button is back for another try.
  const { data, mutate, isPending, isSuccess } = useAction('get-scanner-capabilities');
  if (!isSuccess) {
    return (
      <Button
        size="xs"
        variant="subtle"
        w="fit-content"
        loading={isPending}
        onClick={() => mutate({ deviceId })}
      >
        {t('scannerModal.showCapabilities', 'Voir ses fonctions')}
      </Button>
    );
  }
  // Missing capabilities leave false or undefined, which the filter drops: a feeder and a flatbed
  // without duplex give two badges.
  const names = [
    data?.feeder && t('scannerModal.capabilityFeeder', 'Chargeur'),
    data?.duplex && t('scannerModal.capabilityDuplex', 'Recto verso'),
    data?.flatbed && t('scannerModal.capabilityFlatbed', 'Vitre'),
  ].filter((name) => typeof name === 'string');
  if (!names.length)
    return <Text c="dimmed">{t('scannerModal.capabilityUnknown', 'Fonctions inconnues')}</Text>;
  return (
    <Group gap="xs">
      {names.map((name) => (
        <Badge key={name} variant="default">
          {name}
        </Badge>
      ))}
    </Group>
  );
}

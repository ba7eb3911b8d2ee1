/*
 * Switches the start of Regibox with the app on or off, and sets the program's path by typing or
 * through a chooser. All controls write through one save action, each sending only the field it
 * changes.
 */
import { Button, Checkbox, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { Section } from '../ui/pages/section.tsx';

/** Shown on Windows only. */
export function RegiboxLaunchSettings({ readOnly }: { readOnly: boolean }) {
  const { t } = useTranslation();
  const { data: launch } = useAnswer('get-regibox-launch', {});
  // Its failureCount is the key of the path input below. When the count changes, the input is
  // mounted anew and starts from launch.exePath, not from the text that failed to save.
  const save = useAction('set-regibox-launch');
  const browse = useAction('choose-program', {
    // A chooser that yields no path saves nothing.
    onSuccess: (exePath) => exePath && save.mutate({ exePath }),
  });
  // This also covers the time before the answer arrives, when launch is undefined.
  if (!launch?.isAvailable) return null;
  return (
    <Section title={t('regiboxPage.program', 'Programme Regibox')}>
      <Checkbox
        label={t('regiboxPage.startWithApp', 'Démarrer Regibox avec Vuzo')}
        disabled={readOnly}
        checked={launch.enabled}
        onChange={() => save.mutate({ enabled: !launch.enabled })}
      />
      {launch.enabled && (
        <AutosaveInput
          key={save.failureCount}
          aria-label={t('regiboxPage.path', 'Chemin')}
          disabled={readOnly}
          value={launch.exePath}
          error={!launch.exeExists && t('regiboxPage.fileNotFound', 'Ce programme est introuvable.')}
          onSave={(exePath) => save.mutate({ exePath })}
        />
      )}
      {launch.enabled && !readOnly && (
        <Group justify="end">
          <Button
            variant="default"
            loading={browse.isPending}
            onClick={() => browse.mutate({ title: 'Regibox' })}
          >
            {t('regiboxPage.browse', 'Parcourir…')}
          </Button>
        </Group>
      )}
    </Section>
  );
}

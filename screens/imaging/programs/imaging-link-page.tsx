/*
 * Sets up, for each dental program, whether its icon appears beside the patient's name, how the
 * icon looks and where the program lies. The stored settings and a probe of this computer are
 * fetched separately; the settings decide whether the program sections appear, while the probe
 * only adds to them. Each section saves its own changes at once. The registration for DS-Win's own
 * button follows below the programs and loads its status by itself.
 */
import { Alert, Anchor, Button, Checkbox, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { type ImagingProgram, imagingProgramKeys, imagingPrograms } from '#shared/imaging/programs.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { IconPicker } from '../../ui/forms/icon-picker.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { DswinButton } from './dswin-button.tsx';
import { useProgramTexts, useStatus } from './status.ts';

/**
 * Taken from the operation's answer, so the settings of a program are typed by what the backend
 * sends.
 */
type Config = AnswerOf<'get-imaging-programs'>;
export type Probe = AnswerOf<'probe-imaging-programs'>;

/** Which dental programs of this computer get an icon beside the patient's name, and what the computer offers. */
export function ImagingLinkSettingsPage() {
  const { t } = useTranslation();
  const config = useAnswer('get-imaging-programs', {});
  // Only the data is taken, without a loading or error state. It is undefined until the probe has
  // answered, and the sections are usable meanwhile.
  const probe = useAnswer('probe-imaging-programs', {}).data;
  return (
    <SettingsPage>
      <Text c="dimmed">
        {t(
          'imagingLink.pageHint',
          'Des icônes dans l’en-tête du patient l’ouvrent dans les logiciels dentaires installés sur ce poste. Ils le reconnaissent à son nom, à sa date de naissance et à son numéro dans Vuzo. DBSWIN et VistaSoft sont joints par l’interface VDDS-media, Sidexis par sa boîte d’échange SLIDA ; pour DS-Win, le nom du patient va dans le presse-papiers. Ces réglages ne valent que pour ce poste.',
        )}
      </Text>
      <Answered by={config}>
        {(view) => (
          <>
            {!view.isWindows && (
              <Alert color="orange">
                {t(
                  'imagingLink.windowsOnly',
                  'DBSWIN, Sidexis, VistaSoft et DS-Win fonctionnent sous Windows : sur ce poste, les icônes n’apparaissent pas.',
                )}
              </Alert>
            )}
            {imagingProgramKeys.map((key) => (
              <Program key={key} program={key} settings={view.programs[key]} probe={probe} />
            ))}
          </>
        )}
      </Answered>
      <DswinButton />
      {probe?.vdds.error && <Alert color="red">{probe.vdds.error}</Alert>}
    </SettingsPage>
  );
}

/**
 * The probe may be undefined, but the prop must still be passed, so a caller can't forget it
 * unnoticed.
 */
interface Props {
  program: ImagingProgram;
  settings: Config['programs'][ImagingProgram];
  probe: Probe | undefined;
}

/**
 * One section for one program, the same for all of them. What differs comes from the texts and the
 * status: the path field is left out for a program without a label for it, and the status line is
 * left out when there is no status.
 */
function Program({ program, settings, probe }: Props) {
  const { t } = useTranslation();
  const save = useAction('set-imaging-program');
  // Sends the program's key and the changed fields alone. Ticking the box sends just `enabled`, so
  // the icon and path are not sent back from a view that may be out of date.
  const change = (changes: Partial<typeof settings>) => save.mutate({ program, ...changes });
  // The path is saved as soon as a file is chosen. An empty answer means there is no path to
  // store, and the present one is kept.
  const browse = useAction('choose-program', {
    onSuccess: (exePath) => exePath && change({ exePath }),
  });
  const show = useAction('show-imaging-file');
  const { label } = imagingPrograms[program];
  const { versions, flow, exeLabel, exeExample } = useProgramTexts()[program];
  // Combines the stored settings with the probe's findings, so the line can change when either of
  // them does. Its `isFine` flag picks the colour, and a path, if there is one, adds the link that
  // opens the folder.
  const status = useStatus(program, settings, probe);
  return (
    <Section title={label}>
      <Checkbox
        label={t('imagingLink.enableProgram', '{{program}} : afficher l’icône dans l’en-tête du patient', {
          program: label,
        })}
        checked={settings.enabled}
        onChange={() => change({ enabled: !settings.enabled })}
      />
      <Group gap="sm">
        <Text>{t('imagingLink.icon', 'Icône')}</Text>
        <IconPicker
          value={settings.icon}
          color={settings.iconColor}
          onChange={(icon, iconColor) => change({ icon, iconColor })}
        />
      </Group>
      <Text size="sm" c="dimmed" component="div">
        {versions}
        <details>
          <summary>{t('imagingLink.details', 'Ce que Vuzo y fait')}</summary>
          {flow}
        </details>
      </Text>
      {exeLabel && (
        <Group align="end" gap="sm">
          <AutosaveInput
            label={exeLabel}
            placeholder={exeExample}
            value={settings.exePath}
            onSave={(exePath) => change({ exePath })}
          />
          <Button
            variant="default"
            loading={browse.isPending}
            onClick={() => browse.mutate({ title: label })}
          >
            {t('regiboxPage.browse', 'Parcourir…')}
          </Button>
        </Group>
      )}
      {status && (
        <Text
          c={status.isFine ? 'teal' : 'var(--mantine-color-orange-text)'}
          style={{ overflowWrap: 'anywhere' }}
        >
          {status.text}{' '}
          {status.path && (
            <Anchor component="button" type="button" onClick={() => show.mutate({ path: status.path! })}>
              {t('imagingLink.openFolder', 'Ouvrir le dossier')}
            </Anchor>
          )}
        </Text>
      )}
    </Section>
  );
}

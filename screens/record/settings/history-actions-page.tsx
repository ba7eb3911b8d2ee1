/*
 * Edits which actions and composer tabs the history column offers, starting from the stored
 * configuration. The registered actions are split in two: those that are composer tabs get a
 * switch and an order of their own, the others go to the three zones. Every change passes through
 * one handler, which updates the local configuration and schedules an autosave. The OK button
 * saves the same configuration at once and leaves the page when that succeeds.
 */
import { Button, ColorSwatch, Divider, Group, Paper, SimpleGrid, Stack, Switch, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { swapped } from '#shared/records/layout/draft.ts';
import {
  resetHistoryActions,
  withComposerTabs,
  withIconColor,
} from '#shared/records/layout/history-action-changes.ts';
import {
  composerTabKeys,
  type HistoryActionsConfig,
  normalizeHistoryActions,
  shownComposerTabs,
} from '#shared/records/layout/history-actions.ts';
import { useAction } from '../../data/operations.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { useAutosave } from '../../ui/forms/autosave.ts';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';
import { type HistoryAction, historyActions } from '../extension-points.ts';
import { useRecordSettings } from '../layout/record-layout.ts';
import { ActionRow, type ActionsProps, ActionZones } from './history-action-zones.tsx';

/** Decides which actions and composer tabs the history column offers. It lists those that features registered. */
export function PrescriptionActionsSettingsPage() {
  return (
    <WorkspacePage>
      <Answered by={useRecordSettings()}>
        {(settings) => <Editor stored={settings.historyActions} />}
      </Answered>
    </WorkspacePage>
  );
}

function Editor({ stored }: { stored: HistoryActionsConfig }) {
  const { t } = useTranslation();
  const registered = useExtensions(historyActions);
  // Starts from the stored configuration and then lives on its own; a later answer doesn't
  // overwrite what is being edited.
  const [config, setConfig] = useState(stored);
  const save = useEdit('set-patient-history-actions', {
    loaded: { value: stored },
    describe: useDescription(registered),
    // Brings the settled value into the normal form before it is shown. If nothing usable comes
    // out, the stored configuration is shown.
    onChosen: ({ value }) => setConfig(normalizeHistoryActions(value) ?? stored),
  });
  const autosave = useAutosave((value: HistoryActionsConfig) => save({ value }));
  // Receives the complete configuration, since both the state and the scheduled save replace the
  // former one as a whole.
  const onChange = (changed: HistoryActionsConfig) => {
    setConfig(changed);
    autosave.schedule(changed);
  };
  const navigate = useNavigate();
  // Shares the save function with the autosave, so both treat the loaded configuration alike. A
  // failed save stays on this page.
  const finish = useAction('set-patient-history-actions', {
    mutationFn: save,
    onSuccess: () => navigate('/patients/patient'),
  });
  // The zones get the registered actions that are not in this list, so each action is shown in one
  // of the two places.
  const tabs = registered.filter(({ key }) => composerTabKeys.includes(key));
  return (
    <Stack gap="lg">
      <MainAction>
        <Button loading={finish.isPending} onClick={() => finish.mutate({ value: config })}>
          {t('common.ok', 'OK')}
        </Button>
      </MainAction>
      {autosave.failure && <Failed {...autosave.failure} />}
      {tabs.length > 0 && <ComposerTabs actions={tabs} config={config} onChange={onChange} />}
      <Group justify="space-between" wrap="nowrap">
        <Text c="dimmed">
          {t(
            'patientLayoutBuilder.historyActions.intro',
            'Pour chaque action, choisissez si elle figure dans le menu, comme icône, ou reste masquée.',
          )}
        </Text>
        <Button variant="subtle" onClick={() => onChange(resetHistoryActions(config))}>
          {t('patientLayoutBuilder.actions.resetHistoryActions', 'Rétablir les valeurs par défaut')}
        </Button>
      </Group>
      <ActionZones
        actions={registered.filter((action) => !tabs.includes(action))}
        config={config}
        onChange={onChange}
      />
    </Stack>
  );
}

/** Names the lists and colours that somebody else may have changed at the same time. */
function useDescription(actions: readonly HistoryAction[]) {
  const { t } = useTranslation();
  // Gives an empty string for a key that no registered action has, so that callers can drop it.
  const nameOf = (key: unknown) => {
    const label = actions.find((action) => action.key === key)?.label;
    return label ? t(label.key, label.french) : '';
  };
  const names: Record<string, string> = {
    'value.showInMenu': t('patientLayoutBuilder.historyActions.mode.menu', 'Dans le menu'),
    'value.showInPanel': t('patientLayoutBuilder.historyActions.mode.icons', 'En icônes'),
  };
  // The two lists have names of their own. Other fields are named by the last part of their path:
  // "value.iconColors.x" takes the label of the action with key x.
  return (field: string) => ({
    name: names[field] ?? nameOf(field.split('.').at(-1)),
    // Shows a list as the labels of its actions, without unknown keys, and another value as a
    // colour swatch. A missing colour shows nothing.
    show: (value: unknown) =>
      Array.isArray(value)
        ? value.map(nameOf).filter(Boolean).join(', ')
        : !!value && <ColorSwatch size={16} color={String(value)} />,
  });
}

/** The shown tabs in their order, then the hidden ones. */
function ComposerTabs({ actions, config, onChange }: ActionsProps) {
  const { t } = useTranslation();
  // May hold keys of tabs that no feature registered. Changes are made to this list and not to the
  // visible one, so such keys are not lost.
  const keys = shownComposerTabs(config);
  // The visible tabs, in stored order. They also come first in the grid, so a shown tab has the
  // same index in both, and an arrow finds its neighbour at index + step. With keys a, x, b and x
  // unregistered, moving b up swaps it with a. The Set drops the second copy of each shown tab:
  // shown b, a with registered a, b, c gives b, a, c.
  const shown = keys.flatMap((key) => actions.find((tab) => tab.key === key) ?? []);
  // Switching a tab on appends its key at the end, and switching it off removes the key, so a tab
  // that is switched off and on again loses its former place.
  const setKeys = (changed: string[]) => onChange(withComposerTabs(config, changed));
  return (
    <>
      <Divider
        labelPosition="left"
        label={t('patientLayoutBuilder.section.historyComposer', 'Onglets de saisie')}
      />
      <SimpleGrid cols={3}>
        {[...new Set([...shown, ...actions])].map((tab, index) => (
          <Paper key={tab.key} bg="var(--surface)">
            <ActionRow
              action={tab}
              color={config.iconColors?.[tab.key]}
              place={shown.includes(tab) ? { index, count: shown.length } : undefined}
              onColor={(color) => onChange(withIconColor(config, tab.key, color))}
              onMove={(step) => setKeys(swapped(keys, tab.key, shown[index + step]?.key))}
            >
              <Switch
                aria-label={t(tab.label.key, tab.label.french)}
                checked={shown.includes(tab)}
                onChange={(event) =>
                  setKeys(
                    event.currentTarget.checked ? [...keys, tab.key] : keys.filter((key) => key !== tab.key),
                  )
                }
              />
            </ActionRow>
          </Paper>
        ))}
      </SimpleGrid>
    </>
  );
}

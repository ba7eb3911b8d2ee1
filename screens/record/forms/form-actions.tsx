/*
 * Offers the actions of a patient's history as icons and as entries of a menu, which a button or
 * F3 opens. The registered actions are matched by key with two lists in the settings, which decide
 * what appears where and in which order. Choosing an action opens its form, if it has one, and
 * then runs its own code, which can put a dialog into this component's state. Failures end up as
 * notifications.
 */
import { ActionIcon, Button, Kbd, Menu, Tooltip } from '@mantine/core';
import { useHotkeys } from '@mantine/hooks';
import { IconFilePlus } from '@tabler/icons-react';
import { type KeyboardEvent, memo, type ReactNode, use, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { notifyError } from '../../data/notifications.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { isDialogOpen } from '../../ui/pages/awaited-page.ts';
import { type HistoryAction, historyActions } from '../extension-points.ts';
import { useRecordSettings } from '../layout/record-layout.ts';
import classes from './forms.module.css';
import { useOpenForm } from './use-forms.ts';

/** In milliseconds. */
const LONGEST_PAUSE = 1000;

/** The history's actions, as icons or in the menu, as the doctor has arranged them. */
export const FormActions = memo(function FormActions({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // An action with neither a form nor code would do nothing when chosen, so it is left out.
  const actions = useExtensions(historyActions).filter(({ opens, run }) => opens || run);
  const config = useRecordSettings().data?.historyActions;
  const canArrange = usePermission('settings.access');
  const openForm = useOpenForm(patientId);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const [dialog, setDialog] = useState<ReactNode>(null);
  const doctor = use(WindowDoctor);
  // F3 opens the menu but doesn't close it again, and does nothing while a dialog is open. The
  // empty list lifts the hook's default of ignoring keys typed in input fields.
  useHotkeys([['F3', () => setMenuOpen(!isDialogOpen())]], []);
  // Minus infinity stands for no recent letter: the time since then is infinite, so a space acts
  // normally.
  const lastLetter = useRef(-Infinity);
  // Until the settings arrive there is nothing to arrange. This return must stay below the hooks,
  // which React needs in the same order at each render.
  if (!config || actions.length === 0) return null;

  // The form is awaited first, so if opening it fails, `run` is not called.
  async function perform({ opens, run }: HistoryAction) {
    if (opens) await openForm(opens.form, { formType: opens.formType }, opens.isToggle);
    // The action's render function receives the callback that closes its dialog. There is one
    // place for a dialog, so a second one replaces the first.
    await run?.({ patientId, doctor, openDialog: (render) => setDialog(render(() => setDialog(null))) });
  }
  /** A space within a form's name would choose the first form with this word. */
  function keepTypedSpace(event: KeyboardEvent): void {
    // Only printable keys have a name of one character, so an arrow key clears the time and a
    // following space chooses the entry as usual. With a letter at 5000 ms, a space at 5400 is
    // held back and one at 6200 is not. A space doesn't renew the time.
    if (event.key !== ' ') lastLetter.current = event.key.length === 1 ? event.timeStamp : -Infinity;
    else if (event.timeStamp - lastLetter.current < LONGEST_PAUSE) event.preventDefault();
  }
  // Keeps the order of the given keys and skips those without a registered action, or whose needed
  // tab isn't shown in the panel. The result is a new array, so the sort below leaves the settings
  // alone; that sort is stable and keeps the chosen order within each group.
  const shown = (keys: string[]) =>
    keys.flatMap((key) => {
      const action = actions.find((each) => each.key === key);
      if (!action || (action.needsTab && !config.showInPanel.includes(action.needsTab))) return [];
      return {
        key,
        label: t(action.label.key, action.label.french),
        icon: <action.icon size={18} color={config.iconColors?.[key]} />,
        isDocument: !action.run && !action.opens?.isToggle,
        // Without this catch a failure would be an unhandled rejection. An action with `types`
        // doesn't use `open`: each type opens its form directly, and `run` is not called.
        open: () => perform(action).catch(notifyError),
        types: action.opens?.types?.map(({ formType, title }) => (
          <Menu.Item
            key={formType}
            onClick={() => openForm(action.opens!.form, { formType }).catch(notifyError)}
          >
            {title}
          </Menu.Item>
        )),
      };
    });
  // The menu is opened for a new document far more often than for the composer's tools.
  const inMenu = shown(config.showInMenu).sort(
    (one, other) => Number(other.isDocument) - Number(one.isDocument),
  );
  // The menu remains even without entries for whoever may arrange it, because it holds the link to
  // the settings.
  return (
    <div className={classes.actions}>
      {shown(config.showInPanel).map(({ key, label, icon, open, types }) =>
        types ? (
          <Menu key={key} position="top-start">
            <Menu.Target>
              <Tooltip label={label}>
                <ActionIcon aria-label={label}>{icon}</ActionIcon>
              </Tooltip>
            </Menu.Target>
            <Menu.Dropdown>
              <Menu.Label>{label}</Menu.Label>
              {types}
            </Menu.Dropdown>
          </Menu>
        ) : (
          <Tooltip key={key} label={label}>
            <ActionIcon aria-label={label} onClick={open}>
              {icon}
            </ActionIcon>
          </Tooltip>
        ),
      )}
      {(inMenu.length > 0 || canArrange) && (
        <Menu
          opened={isMenuOpen}
          onChange={setMenuOpen}
          position="top-end"
          // By default the key that opens the menu would count as a click outside.
          clickOutsideEvents={['mousedown', 'touchstart']}
          withInitialFocusPlaceholder={false}
          transitionProps={{ duration: 0 }}
        >
          <Menu.Target>
            <Button
              aria-keyshortcuts="F3"
              data-demo="new-document"
              rightSection={
                <Kbd size="xs" aria-hidden>
                  F3
                </Kbd>
              }
              variant="default"
              ml="auto"
              leftSection={<IconFilePlus size={16} />}
            >
              {t('patientForms.newDocument', 'Nouveau document')}
            </Button>
          </Menu.Target>
          <Menu.Dropdown className={classes.menu}>
            <div role="presentation" onKeyDownCapture={keepTypedSpace}>
              {inMenu.map(({ key, label, icon, open, types }) =>
                types ? (
                  <Menu.Sub key={key} floatingStrategy="fixed">
                    <Menu.Sub.Target>
                      <Menu.Sub.Item leftSection={icon}>{label}</Menu.Sub.Item>
                    </Menu.Sub.Target>
                    <Menu.Sub.Dropdown>{types}</Menu.Sub.Dropdown>
                  </Menu.Sub>
                ) : (
                  <Menu.Item key={key} leftSection={icon} onClick={open}>
                    {label}
                  </Menu.Item>
                ),
              )}
              {inMenu.length > 0 && canArrange && <Menu.Divider />}
              {canArrange && (
                <Menu.Item component={Link} to="/settings/patient-layout/prescription-actions">
                  {t('historyColumn.moreActions', 'Autres actions…')}
                </Menu.Item>
              )}
            </div>
          </Menu.Dropdown>
        </Menu>
      )}
      {dialog}
    </div>
  );
});
